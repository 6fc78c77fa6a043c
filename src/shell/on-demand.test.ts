/*
 * Checks how announced actions load their code: the first click installs the part and then runs
 * the real action through the registry. The tests share one registry and the module's memory of
 * earlier failures, so each uses an action name of its own.
 */
import { expect, test, vi } from 'vitest';
import { merr } from './messages.ts';
import { actionsOnDemand } from './on-demand.ts';
import { ACT, ACT_PERM } from './registries.ts';

vi.mock('./messages.ts', () => ({ merr: vi.fn() }));

/**
 * Passes a new element each time, so a click is never ignored as a repeated press.
 */
const click = (name: string): unknown => ACT.get(name)?.({} as HTMLElement);

test('an action of a screen that was never opened runs at the first click, with the layers of other modules', async () => {
  const opened: string[] = [];
  const part = { install: vi.fn(() => ACT.add('hr.view', { opencard: () => opened.push('card') })) };
  actionsOnDemand('hr.view', ['opencard'], async () => part);
  ACT.wrap('opencard', 'check', (earlier) => (element) => {
    opened.push('checked');
    return earlier(element);
  });
  expect(ACT_PERM['opencard']).toBe('hr.view');

  const button = {} as HTMLElement;
  // The same button twice: the second press is dropped while the first is loading, hence one pair
  // of entries.
  await Promise.all([ACT.get('opencard')?.(button), ACT.get('opencard')?.(button)]);
  expect(opened).toEqual(['checked', 'card']);
  click('opencard');
  expect(opened).toHaveLength(4);
  expect(part.install).toHaveBeenCalledTimes(1);
});

test('an action keeps the right with which it was announced', () => {
  actionsOnDemand('hr.view', ['openfile'], async () => ({ install() {} }));
  expect(() => ACT.add(null, { openfile() {} })).toThrow('another right');
});

test('a file that cannot be loaded is reported to the user, and the next click tries again', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  vi.stubGlobal('navigator', { onLine: false });
  // After a failure, the next successful load looks for missing style sheets; here it finds none.
  vi.stubGlobal('document', { querySelectorAll: () => [] });
  let offline = true;
  const part = { install: () => ACT.add(null, { openlist: () => 'list' }) };
  actionsOnDemand(null, ['openlist'], () => (offline ? Promise.reject(new Error('offline')) : Promise.resolve(part)));
  await expect(click('openlist')).rejects.toThrow();
  expect(merr).toHaveBeenCalledWith(expect.objectContaining({ en: expect.stringContaining('when the connection is back') }));
  offline = false;
  expect(await click('openlist')).toBe('list');
});
