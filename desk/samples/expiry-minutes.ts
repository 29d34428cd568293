/*
 * Writes three files of minute bars over the same 92 days from one generator, a block of text per
 * day. The files differ in two things: which contract supplies each day, and how many points are
 * added to its prices.
 */
import { calendarDay, globexBounds, minute } from '../../src/market-time/time/clock';
import { nyInputTime } from '../../src/market-time/time/wall-time';
import type { Contracts } from '../market/contracts';
import type { Tape } from '../market/tape';
import { leadAt } from './nq-ticks';
import type { SampleFile } from './samples';

const days = 92;
/** Points by which the adjusted series lies above the prices that were traded, in the newest expiry. */
const adjustment = 250;

/** Three months of NQ minutes up to the last close: of the leading expiry, and of the two continuous series. */
export function expiryMinuteFiles(tape: Tape, contracts: Contracts, time: number): SampleFile[] {
  const end = globexBounds(time).start;
  // Asked one day before the end, so the contract is the one that led during the last day in the
  // file.
  const lead = leadAt(end - calendarDay);

  function* lines(codeAt: (time: number) => string, shift = 0): Generator<string> {
    for (let from = end - days * calendarDay; from < end; from += calendarDay) {
      // Asked twelve hours in, well away from the edges of the day, where one contract may give
      // way to the next.
      const code = codeAt(from + calendarDay / 2);
      // The code 2026H is turned round into H26.
      const instrument = contracts.instrument(`CON.F.US.ENQ.${code[4]}${code.slice(2, 4)}`)!;
      yield tape
        .bars(instrument, { ms: minute }, from, from + calendarDay, 1440)
        .map(({ time, o, h, l, c, v }) => {
          // The shift moves the four prices and not the volume: with 250, a price of 21000.25
          // becomes 21250.25. The array prints with commas between its items.
          const prices = [o, h, l, c].map(price => price + shift);
          return `${nyInputTime(time, true).replace('T', ' ')},${prices},${v}\n`;
        })
        .join('');
    }
  }

  const use = 'for "Backtesting", also beside Rithmic';
  // Ignores the time, so one contract fills all the days, and no change of contract can cause a
  // jump.
  const leading = () => lead;
  return [
    {
      name: `NQ${lead[4]}${lead.slice(2, 4)}_simule_1min.txt`,
      about: `Three months of minutes of the leading NQ expiry: ${use}.`,
      content: () => lines(leading),
    },
    {
      name: 'NQ_continuous_UNADJUSTED_1min_simule.txt',
      about: `The same months, each day in the expiry that led then: ${use}.`,
      content: () => lines(leadAt),
    },
    {
      name: 'NQ_continuous_absolute_adjusted_1min_simule.txt',
      about: `The same months without a jump at the roll, ${adjustment} points above the leading expiry: ${use}.`,
      content: () => lines(leading, adjustment),
    },
  ];
}
