import { FORMS } from '../../output/forms/form.ts';
import { advanceForm } from './printed-advance.ts';
import { leaveForm } from './printed-leave.ts';
import { letterForm } from './printed-letter.ts';
import { settlementForm } from './printed-settlement.ts';

/** Registers the printed forms that only screens of human resources offer. */
export function install(): void {
  FORMS.add({
    settlement: settlementForm,
    leave: leaveForm,
    loan: advanceForm,
    letter: letterForm,
  });
}
