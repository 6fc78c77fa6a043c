import { install as closeReview } from './close-review.ts';
import { install as explanations } from './why-dialog.ts';

export { openHelp } from './help-panel.ts';
export { explain } from './why-dialog.ts';

/** Help, explanations and the review before closing, loaded when one of them is first opened. */
export function install(): void {
  closeReview();
  explanations();
}
