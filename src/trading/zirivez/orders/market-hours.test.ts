import { afterEach, expect, test, vi } from 'vitest';
import { newYorkTime } from '../../../../desk/clock';
import { noteAnswerDate } from '../../../feeds/market-clock';
import type { Core } from '../account/state';
import { marketClosed, mayBeClosed, requireMarket } from './market-hours';

afterEach(() => void vi.useRealTimers());

const time = (clock: string) => newYorkTime(`2026-03-05T${clock}`);
const core = { services: { context: () => undefined } } as unknown as Core;
function refuses(): boolean {
  try {
    requireMarket(core);
    return false;
  } catch {
    return true;
  }
}

test.each([
  ['14:00', '14:00', { closed: false, maybe: false, refuses: false }],
  ['16:59', '16:59', { closed: false, maybe: true, refuses: false }],
  ['17:30', '17:30', { closed: true, maybe: true, refuses: true }],
  ['17:30', '14:00', { closed: false, maybe: false, refuses: false }],
  ['14:00', '17:30', { closed: true, maybe: true, refuses: true }],
  ['17:30', undefined, { closed: true, maybe: true, refuses: false }],
  ['18:00', undefined, { closed: false, maybe: true, refuses: false }],
])('at %s by this computer and %s by VevozudU the market counts as %o', (clock, answer, state) => {
  vi.useFakeTimers({ now: time(clock) });
  if (answer) noteAnswerDate(new Date(time(answer)).toUTCString());
  // What VevozudU told before is too old.
  else vi.advanceTimersByTime(90_000);
  expect({ closed: marketClosed(core), maybe: mayBeClosed(core), refuses: refuses() }).toEqual(state);
});

test.each([
  ['2026-11-27T12:57', false],
  ['2026-11-27T12:59', true],
  ['2026-11-27T16:00', true],
  ['2026-11-30T13:20', false],
  ['2026-12-25T10:00', true],
])('at %s by VevozudU an exit is tried, and leaves ahead of its cancels: %s', (date, isFirst) => {
  vi.useFakeTimers({ now: newYorkTime(date) });
  noteAnswerDate(new Date().toUTCString());
  expect([marketClosed(core), mayBeClosed(core)]).toEqual([false, isFirst]);
});
