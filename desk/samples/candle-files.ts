/*
 * Makes six small files from the same NQ candles: three that are well formed and three that are
 * broken in one way each. Candles become lines, and each form arranges those lines differently.
 * The tape is read when a file's `content` is called, not when the list is made.
 */
import { calendarDay, minute } from '../../src/market-time/time/clock';
import { nyInputTime } from '../../src/market-time/time/wall-time';
import type { Tape } from '../market/tape';
import type { SampleFile } from './samples';

const unit = 5 * minute;
const candleCount = 300;
const header = 'DateTime,Open,High,Low,Close\n';

/** Files of the last closed 5-minute candles before a time, in each form that Chart Recognition reads, and broken. */
export function candleFiles(tape: Tape, time: number): SampleFile[] {
  // At 09:28 this gives 09:25, so the candle that is still forming stays out.
  const end = Math.floor(time / unit) * unit;
  // 300 candles are 25 hours of trading, more than one session of 23 hours, so the search goes
  // back seven days to get past a weekend.
  const candles = () =>
    tape
      .bars({ offset: 0, volume: 'nq' }, { ms: unit }, end - 7 * calendarDay, end, candleCount)
      .map(({ time, o, h, l, c }) => ({ time, o, h, l, c }));
  // Each line carries its own line end, which lets the forms below be joined with nothing between
  // them. The form without line ends trims them off again.
  const lines = () =>
    candles().map(({ time, o, h, l, c }) => `${nyInputTime(time, true)},${o},${h},${l},${c}\n`);
  const file = (form: string, about: string, pieces: () => string[]): SampleFile => ({
    name: `NQ_5min_simule_${form}`,
    about: `NQ candles of 5 minutes, ${about}: for "Importer des bougies" of Chart Recognition.`,
    content: () => [pieces().join('')],
  });
  return [
    file('en-tete.csv', 'with a header', () => [header, ...lines()]),
    file('decroissant.txt', 'newest first, without a header', () => lines().reverse()),
    file('bougies.json', 'as JSON', () => [JSON.stringify({ symbol: 'NQ', bars: candles() })]),
    file('doublon.csv', 'broken by a double time stamp', () => [header, ...lines(), ...lines().slice(-1)]),
    file('guillemet.csv', 'broken by an open quote', () => [header, '"', ...lines()]),
    file('une-ligne.csv', 'broken: no line ends', () => [header, ...lines()].map(line => line.trim())),
  ];
}
