/*
 * Switches the panels of the tour and plays its video in a dialog. Opening and closing fall back
 * to the "open" attribute where the browser lacks the dialog methods.
 */
import { all, byId } from '../shared/elements.ts';
import { pageLanguage } from '../shared/language.ts';

/** The tabs of the tour, and its video. */
const tabs = all('.tour-tabs [role="tab"]');
for (const tab of tabs)
  tab.addEventListener('click', () => {
    for (const other of tabs) {
      const isChosen = other === tab;
      other.setAttribute('aria-selected', String(isChosen));
      const panel = byId(other.getAttribute('aria-controls') ?? '');
      if (panel) panel.hidden = !isChosen;
      panel?.classList.toggle('on', isChosen);
    }
  });

const dialog = byId('vid') as HTMLDialogElement | null;
const video = byId('vidv') as HTMLVideoElement | null;

function open(): void {
  if (!dialog || !video) return;
  if (dialog.showModal) dialog.showModal();
  else dialog.setAttribute('open', '');
  const source = video.dataset[pageLanguage()] ?? '';
  // The same video is only rewound, as setting its source again would load it anew. The attribute
  // is compared because the src property gives the full address, which would not equal a relative
  // one.
  if (video.getAttribute('src') === source) video.currentTime = 0;
  else video.src = source;
  // A browser may refuse to play; the controls are there.
  video.play().catch(() => {});
}

function close(): void {
  if (dialog?.close) dialog.close();
  else dialog?.removeAttribute('open');
  video?.pause();
}

byId('playtour')?.addEventListener('click', open);
byId('vidx')?.addEventListener('click', close);
dialog?.addEventListener('click', ({ target }) => {
  // A click on the backdrop has the dialog itself as its target; one on the content has an inner
  // element.
  if (target === dialog) close();
});
// The Escape key closes the dialog without `close`, and the video must stop then too.
dialog?.addEventListener('close', () => video?.pause());
