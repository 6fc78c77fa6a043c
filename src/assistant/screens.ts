import { install as explanations } from './explanations/why-dialog.ts';
import { install as closeReview } from './review/close-review.ts';

export { openHelp } from './explanations/help-panel.ts';
export { explain } from './explanations/why-dialog.ts';

/** Help, explanations and the review before closing, loaded when one of them is first opened. */
export function install(): void {
  closeReview();
  explanations();
}
