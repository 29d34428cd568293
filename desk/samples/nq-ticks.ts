/*
 * Writes files of single NQ trades in several text formats. The last closed session, its leading
 * contract and the last roll are worked out first. Each file then combines a source of trades, a
 * span and a line format, and hands them to `linesOf`. That generator reads the tape five minutes
 * at a time as the content is consumed, so a long file is never held whole here.
 */
import { calendarDay, globexBounds, hour, minute } from '../../src/market-time/time/clock';
import { leadIndexMonth } from '../../src/market-time/time/lead-month';
import { nyInputTime } from '../../src/market-time/time/wall-time';
import type { Span } from '../../src/market-time/types';
import { fileLeadRange } from '../../src/replay/data/replay-contract';
import type { Contracts } from '../market/contracts';
import type { Instrument, Tape, TapeTrade } from '../market/tape';
import type { SampleFile } from './samples';

const piece = 5 * minute;
const tick = 0.25;

/** The year and the letter of the contract that leads at a time: 2026H. */
export function leadAt(time: number): string {
  const month = leadIndexMonth(time);
  // Months 03, 06, 09 and 12 give places 0 to 3: 202603 becomes 2026H, and 202612 becomes 2026Z.
  return month.slice(0, 4) + 'HMUZ'[Number(month.slice(4)) / 3 - 1];
}

/** The lines of a range, a few minutes at a time. */
function* linesOf(
  tradesOf: (start: number, end: number) => TapeTrade[],
  { start, end }: Span,
  lineOf: (stamp: string, trade: TapeTrade) => string,
): Generator<string> {
  // Each piece ends where the next begins, and the last is cut at the end of the span, so no trade
  // is written twice.
  for (let from = start; from < end; from += piece)
    yield tradesOf(from, Math.min(end, from + piece))
      .map(trade => {
        // Padding matters: 7 ms must read .007, as .7 would mean 700 ms.
        const fraction = String(trade.time % 1000).padStart(3, '0');
        return lineOf(`${nyInputTime(trade.time, true).replace('T', ' ')}.${fraction}`, trade);
      })
      .join('');
}

const commaLine = (stamp: string, { price, volume }: TapeTrade) => `${stamp},${price},${volume}\n`;

/** With the quotes that stood before the trade, as data vendors export it: the size comes last. */
const quotedLine = (stamp: string, { price, volume, bought }: TapeTrade) => {
  // A buyer pays the ask, so the bid is one tick lower: bought at 21000.25, the quotes are 21000
  // and 21000.25. Sold at that price, they are 21000.25 and 21000.5.
  const bid = bought ? price - tick : price;
  return `${stamp.replace(' ', ',')},${price},${bid},${bid + tick},${volume}\n`;
};

/** The same trades, and one lot at the last price in each second that had none. */
function inEverySecond(tape: Tape, instrument: Instrument, start: number, end: number): TapeTrade[] {
  const trades: TapeTrade[] = [];
  for (let time = start; time < end; time += 1000) {
    // The tape excludes the start and includes the end, so this covers the second from `time` up
    // to, but not including, the next.
    const real = tape.trades(instrument, time - 1, time + 999);
    // The new time and volume must follow the spread, or those of the older trade would win.
    trades.push(...(real.length ? real : [{ ...tape.last(instrument, time), time, volume: 1 }]));
  }
  return trades;
}

/** Files of single NQ trades in New York time, from the last trading days that had closed at a time. */
export function nqTickFiles(tape: Tape, contracts: Contracts, time: number): SampleFile[] {
  const today = globexBounds(time);
  // A session that has already ended is used as it is. Otherwise one minute before its start leads
  // to the session before.
  const day = today.end <= time ? today : globexBounds(today.start - minute);
  const dayBefore = globexBounds(day.start - minute);
  const lead = leadAt(day.start);
  const roll = fileLeadRange(`NQ${lead}`)!.start;
  // One millisecond before the lead begins, the former contract still leads.
  const former = leadAt(roll - 1);
  const instrumentOf = (code: string) => contracts.instrument(`CON.F.US.ENQ.${code[4]}${code.slice(2, 4)}`)!;
  // Takes the start in and leaves the end out, as `linesOf` expects, by moving both bounds back 1
  // ms for the tape.
  const tradesOf = (code: string) => (start: number, end: number) =>
    tape.trades(instrumentOf(code), start - 1, end - 1);
  // 7.5 hours before a close at 17:00 is 09:30.
  const opening = day.end - 7.5 * hour;
  // Runs from the session before the roll until 23 hours after it. Both roll files use this span,
  // so they hold the same hours in two contracts.
  const aroundRoll = { start: globexBounds(roll - minute).start, end: roll + calendarDay - hour };
  const use = 'for "Replay fichiers" and "Backtesting"';
  return [
    {
      name: `ENQ_${lead}_simule_2_jours.txt`,
      about: `Every NQ trade of the last two trading days: ${use}.`,
      content: () => linesOf(tradesOf(lead), { start: dayBefore.start, end: day.end }, commaLine),
    },
    ...[former, lead].map(code => ({
      name: `ENQ_${code}_simule_rollover.txt`,
      about: `The Friday before the last roll and the Monday after it, in one of its two expiries: ${use}.`,
      content: () => linesOf(tradesOf(code), aroundRoll, commaLine),
    })),
    {
      name: 'ticks_simule_chaque_seconde.txt',
      about: `Three hours from 09:30 with a trade in every second, without a contract in its name: ${use}.`,
      content: () =>
        linesOf(
          (start, end) => inEverySecond(tape, instrumentOf(lead), start, end),
          { start: opening, end: opening + 3 * hour },
          commaLine,
        ),
    },
    {
      name: 'ticks_simule_bid_ask.csv',
      about: `One hour from 09:30 with bid and ask between price and volume: ${use}.`,
      content: () => linesOf(tradesOf(lead), { start: opening, end: opening + hour }, quotedLine),
    },
    {
      name: 'ticks_simule_utf16.csv',
      about: `One hour from 09:30 as a spreadsheet saves it (UTF-16, semicolons, decimal commas): ${use}.`,
      *content() {
        // The byte order mark goes in once, ahead of the header, and tells a reader that the text
        // is UTF-16.
        yield Buffer.from('\ufeffDate;Prix;Volume\r\n', 'utf16le');
        // The decimal comma is why semicolons separate the columns.
        const lineOf = (stamp: string, { price, volume }: TapeTrade) =>
          `${stamp};${String(price).replace('.', ',')};${volume}\r\n`;
        for (const lines of linesOf(tradesOf(lead), { start: opening, end: opening + hour }, lineOf))
          yield Buffer.from(lines, 'utf16le');
      },
    },
  ];
}
