import { DEMO_HOURS, demoDays, demoSlot, isInTime } from '../../src/platform/website/demo-slots.rules.ts';
import { byId, root } from './shared/elements.ts';
import { statusForm } from './shared/status-form.ts';

/** Lets visitors choose a free hour and book a demo. */

declare global {
  /** Marks the chosen slot as taken and draws the hours again. */
  var TQ_DEMO_REDRAW: () => void;
}

const isEnglish = root.lang === 'en';
const WEEKDAYS = isEnglish
  ? ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat']
  : ['الأحد', 'الاثنين', 'الثلاثاء', 'الأربعاء', 'الخميس', 'الجمعة', 'السبت'];
const MONTHS = isEnglish
  ? ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec']
  : ['يناير', 'فبراير', 'مارس', 'أبريل', 'مايو', 'يونيو', 'يوليو', 'أغسطس', 'سبتمبر', 'أكتوبر', 'نوفمبر', 'ديسمبر'];
const [MORNING, AFTERNOON] = isEnglish ? ['am', 'pm'] : ['ص', 'م'];

const days = demoDays(Date.now());
let day = days[0] ?? '';
let taken: string[] = [];
const slot = document.querySelector<HTMLInputElement>('#dm [name="slot"]');

/** Fills a container with buttons, of which at most one is chosen. */
function drawButtons(
  id: string,
  values: readonly string[],
  chosen: string,
  draw: (button: HTMLButtonElement, value: string) => void,
) {
  const buttons = values.map((value) => {
    const button = document.createElement('button');
    button.type = 'button';
    button.value = value;
    button.className = value === chosen ? 'on' : '';
    button.ariaPressed = String(value === chosen);
    draw(button, value);
    return button;
  });
  const container = byId(id);
  const focused = container?.contains(document.activeElement) && (document.activeElement as HTMLButtonElement).value;
  container?.replaceChildren(...buttons);
  buttons.find(({ value }) => value === focused)?.focus();
}

function drawDays(): void {
  drawButtons('days', days, day, (button, value) => {
    const date = new Date(value);
    const weekday = document.createElement('b');
    weekday.textContent = WEEKDAYS[date.getUTCDay()] ?? '';
    button.append(weekday, ` ${date.getUTCDate()} ${MONTHS[date.getUTCMonth()]}`);
  });
}

function drawHours(): void {
  const slots = DEMO_HOURS.map((hour) => demoSlot(day, hour));
  drawButtons('times', slots, slot?.value ?? '', (button, value) => {
    const hour = Number(value.slice(11, 13));
    button.textContent = `${hour > 12 ? hour - 12 : hour}:00 ${hour < 12 ? MORNING : AFTERNOON}`;
    button.disabled = taken.includes(value) || !isInTime(value, Date.now());
  });
}

function choose(value: string): void {
  if (slot) slot.value = value;
  drawHours();
}

/** Calls back with the value of a button that is clicked. */
function onChoice(id: string, chosen: (value: string) => void): void {
  byId(id)?.addEventListener('click', ({ target }) => {
    const button = (target as Element).closest('button');
    if (button) chosen(button.value);
  });
}

onChoice('days', (value) => {
  day = value;
  drawDays();
  choose('');
});
onChoice('times', choose);

globalThis.TQ_DEMO_REDRAW = () => {
  if (slot?.value) taken.push(slot.value);
  choose('');
};

/** Asks which hours are taken. One that was chosen and is taken by now has to be chosen again. */
async function updateTaken(): Promise<void> {
  try {
    const reply = await (await fetch('/api/demo/taken')).json();
    taken = [...taken, ...(reply.taken ?? [])];
    choose(taken.includes(slot?.value ?? '') ? '' : (slot?.value ?? ''));
  } catch {
    // The server checks the slot again when it is booked.
  }
}

statusForm({
  form: 'dm',
  line: 'dm-m',
  success: {
    ar: 'تم الحجز. أرسلنا تفاصيل الموعد إلى بريدك، وسنرسل رابط الاجتماع قبل الجلسة.',
    en: 'Booked. We emailed you the details and will send the meeting link before the session.',
  },
  missing: ({ slot }) => (slot ? undefined : isEnglish ? 'Pick a day and time first' : 'اختر اليوم والوقت أولاً'),
  sent: () => globalThis.TQ_DEMO_REDRAW(),
  refused: updateTaken,
});

drawDays();
drawHours();
await updateTaken();
