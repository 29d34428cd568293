/*
 * Checks the daily loader against an in-memory market of ten one-minute bars, one for each weekday
 * over two weeks. The fake reader answers from that list and logs each request, so the tests can
 * compare both the daily bars and the pages asked for. The clocks change between the two weeks,
 * which moves the page bounds by an hour in UTC.
 */
import { expect, test } from 'vitest';
import { globexSession, minute } from '../time/clock';
import type { Bar } from '../types';
import { loadDatedCmeDaily, loadRithmicDailyChart, type MinuteReader } from './cme-daily-loader';

/** A minute at 10:00 New York of every weekday from Monday 2024-03-04 on, the clocks changing on the 10th. */
const market = ['04', '05', '06', '07', '08', '11', '12', '13', '14', '15'].map((day, index): Bar => {
  const time = Date.parse(`2024-03-${day}T10:00:00-0${+day < 10 ? 5 : 4}:00`);
  return { time, o: index + 1, h: index + 1, l: index + 1, c: index + 1, v: 1 };
});
/**
 * A daily bar starts on the evening before its date, so the date comes from its session: the bar
 * that starts at 03-10T22:00Z is labelled 03-11.
 */
const closeOf = (bar: Bar) => new Date(globexSession(bar.time + minute).date).toISOString().slice(5, 10);

function reader() {
  const pages: string[] = [];
  const read: MinuteReader = async (symbol, start, end) => {
    pages.push(
      `${symbol} ${new Date(start).toISOString().slice(5, 16)} ${new Date(end).toISOString().slice(5, 16)}`,
    );
    return market.filter(({ time }) => time >= start && time < end);
  };
  return { pages, read };
}

test('pages of whole trading days go back until the contract has none', async () => {
  const { pages, read } = reader();
  const partial: number[] = [];
  const request = { symbol: 'MNQH24', before: Date.parse('2024-03-15T17:00:00-04:00'), wanted: 60 };
  const bars = await loadRithmicDailyChart(request, read, known => partial.push(known.length));
  expect(bars.map(closeOf).join(' ')).toBe('03-04 03-05 03-06 03-07 03-08 03-11 03-12 03-13 03-14 03-15');
  // Five sessions fit a page of at most six days, so two pages bring 5 and then 10 bars. With 60
  // wanted, only three empty pages in a row end the search: 2 + 3 = 5 reads.
  expect(partial).toEqual([5, 10]);
  expect(pages).toHaveLength(5);
  expect(pages.slice(0, 2)).toEqual(['MNQH4 03-10T22:00 03-15T21:00', 'MNQH4 03-03T23:00 03-08T22:00']);
});

test('the running day is left out, and a page in midweek reaches back over the weekend', async () => {
  const { pages, read } = reader();
  const bars = await loadDatedCmeDaily(
    { symbol: 'NQH4', before: Date.parse('2024-03-14T16:59:00-04:00'), wanted: 2 },
    read,
  );
  // At 16:59 Thursday's session has not ended, so the page ends with Wednesday's. Four sessions
  // fit, back to Friday the 8th, and the two oldest are cut.
  expect(bars.map(closeOf)).toEqual(['03-12', '03-13']);
  expect(pages).toEqual(['NQH4 03-07T23:00 03-13T21:00']);
});

test('what cannot be read is refused', async () => {
  const { read } = reader();
  const request = { symbol: 'NQH4', before: Date.parse('2024-03-15T17:00:00-04:00'), wanted: 5 };
  for (const symbol of ['ESH4', 'NQF4', 'NQ', 'NQH2024', undefined])
    await expect(loadRithmicDailyChart({ symbol }, read)).rejects.toThrow(
      'Choisis une échéance Rithmic NQ ou MNQ.',
    );
  for (const fault of [{ wanted: 0 }, { wanted: 1.5 }, { before: NaN }])
    await expect(loadDatedCmeDaily({ ...request, ...fault }, read)).rejects.toThrow('date Daily invalide.');
  const badReader = (async () => null) as unknown as MinuteReader;
  await expect(loadDatedCmeDaily(request, badReader)).rejects.toThrow(
    'Bougies historiques minute invalides.',
  );
  // The signal is tested before the first read, and its own reason is what gets thrown.
  const stopped = AbortSignal.abort(new Error('arrêt'));
  await expect(loadDatedCmeDaily({ ...request, signal: stopped }, read)).rejects.toThrow('arrêt');
});
