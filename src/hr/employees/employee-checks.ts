/*
 * Adds two steps around the employee form: further checks after its own validation, and a question
 * before saving when a changed shift would replace later ones. The bare import of the form runs it
 * first, so `MASTER.employee` exists by the time `install` wraps it.
 */
import { fail, ltr } from '../../kernel/texts.ts';
import { todayISO } from '../../ledger/dates.ts';
import { employee } from '../../ledger/lookups.ts';
import { v } from '../../shell/fields.ts';
import { MASTER } from '../../shell/master-data/master.ts';
import { ACT, idOf } from '../../shell/registries.ts';
import './employee-form.ts';
import { GV } from '../compliance/government-checks.ts';
import { mayReplace } from '../module-kit.ts';
import { replacedDays } from '../working-hours.rules.ts';

/**
 * The employee form refuses numbers with a wrong check digit, and the identity number of somebody else. It asks before another
 * shift replaces later ones.
 */
export function install(): void {
  MASTER.employee.validate.wrap('check digits', (earlier) => (entered, id) => {
    // The form's own checks come first, because they strip the spaces from a Saudi ID number that
    // is tested next.
    earlier(entered, id);
    if (GV.ksa() && entered.idNo && !GV.idOk(entered.idNo))
      fail(
        'رقم الهوية / الإقامة غير صحيح: خانة التحقق لا تطابق. راجع الرقم',
        'The ID / Iqama number fails its check digit. Please re-check it',
      );
    // An employee entered as inactive may share a number. An unchanged number passes too, so an
    // old duplicate doesn't block other edits.
    const twin = entered.active !== false && GV.sameId(entered.idNo, id, todayISO());
    if (twin && entered.idNo !== employee(id)?.idNo)
      fail(
        `رقم الهوية / الإقامة نفسه مسجل للموظف ${ltr(twin.code)} ${twin.ar}`,
        `${twin.code} ${twin.en || twin.ar} has the same ID / Iqama number`,
      );
    if (!entered.iban) return;
    // Written back to the entry, so the cleaned form is what gets saved.
    entered.iban = GV.ibanClean(entered.iban);
    if (GV.ibanOk(entered.iban)) return;
    if (GV.ksa())
      fail(
        'الآيبان غير صحيح: يجب أن يكون 24 خانة تبدأ بـ SA ويطابق رقم التحقق',
        'Invalid IBAN: 24 characters starting with SA with a valid checksum',
      );
    fail('الآيبان غير صحيح (رقم التحقق لا يطابق)', 'IBAN checksum is wrong');
  });
  ACT.wrap('msave', 'later shifts', (earlier) => (button, event) => {
    const person = employee(idOf(button));
    const shifts = [{ shift: person?.shift || null }, { shift: v('f_shift') || null }] as const;
    // Without consent the earlier action doesn't run, and nothing is saved.
    if (mayReplace(button, replacedDays(person?.formerShifts, shifts, v('f_shiftFrom')))) earlier(button, event);
  });
}
