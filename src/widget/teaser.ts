/*
 * Builds the greeting bubble. Its text is chosen once, when it is created, from the section then
 * in sight, and the same text goes to `accept` when the visitor takes up the offer. The caller
 * puts the returned element into the page.
 */
import { cross, element } from './elements.ts';
import { L } from './page.ts';

/** The bubble with which the assistant greets visitors of the website. */

type Text = readonly [ar: string, en: string];

/** What it says beside the sections with these ids; the first one that is in sight decides. */
const BY_SECTION: readonly (readonly [ids: readonly string[], text: Text])[] = [
  [
    ['zerik'],
    [
      'أنا زرك. اسألني عن أي شيء في النظام، أو قولّي عن شركتك وأرشّحلك الباقة.',
      'I am Zerik. Ask me anything about the system, or tell me about your company and I will suggest a plan.',
    ],
  ],
  [
    ['plans', 'pricing'],
    [
      'محتار بين الباقات؟ قولّي عدد موظفينك وأنا أرشّحلك الأنسب.',
      'Not sure which plan? Tell me your headcount and I will suggest the right one.',
    ],
  ],
  [
    ['gulf', 'saudi'],
    [
      'شركتك في أنهي دولة؟ أقولك ترقل بيطبّق قوانينها إزاي.',
      'Which country is your company in? I will show you how Tarqel applies its rules.',
    ],
  ],
  [['ai'], ['تحب تشوف إزاي ترقل بيقرأ فاتورة المورد لوحده؟', 'Want to see how Tarqel reads a supplier invoice by itself?']],
  [['careers'], ['بتدوّر على شغل معانا؟ اسألني عن فريق ترقل.', 'Looking to join us? Ask me about the Tarqel team.']],
];

const OTHERWISE: Text = [
  'أهلاً! أنا زرك. عندك دقيقة؟ أقولك ترقل هيوفّر على شركتك إيه.',
  'Hi! I am Zerik. Got a minute? Let me show you what Tarqel saves your company.',
];

/**
 * A section counts when it reaches into the band from 20% to 70% of the window height. At a height
 * of 1000, its top must be above 700 and its bottom below 200. An id the page lacks is not in
 * sight.
 */
function isInSight(id: string): boolean {
  const box = document.getElementById(id)?.getBoundingClientRect();
  return !!box && box.top < innerHeight * 0.7 && box.bottom > innerHeight * 0.2;
}

export function createTeaser(accept: (text: string) => void): HTMLElement {
  // With two sections in sight, the order of the list decides, not their place on the page.
  const text = L(...(BY_SECTION.find(([ids]) => ids.some(isInSight))?.[1] ?? OTHERWISE));
  const dismiss = element('button', { type: 'button', 'aria-label': L('إخفاء', 'Dismiss') }, cross());
  const teaser = element('div', { class: 'tqc-t', role: 'status' }, dismiss, element('b', {}, L('زرك', 'Zerik')), text);
  teaser.addEventListener('click', ({ target }) => {
    teaser.remove();
    // The click may land on the cross inside the button, so `contains` is used rather than a
    // comparison.
    if (!dismiss.contains(target as Node)) accept(text);
  });
  return teaser;
}
