/*
 * Checks which announcements still count as coming at a given time of day, and the exact lines of
 * a marker's label. The events are parsed from small CSV texts, so the tests also depend on how
 * the parser fills slots, names and amounts.
 */
import { expect, test } from 'vitest';
import { parseEarnings } from './earnings-csv';
import { chartEarningLabel, upcomingChartEarnings } from './upcoming-earnings';

const today = '2026-01-28';
const rows = (...lines: string[]) =>
  parseEarnings(['symbol,date,time,actual,currency,estimate', ...lines].join('\n'));
const at = (clock: string) => Date.parse(`${today}T${clock}-05:00`);

// AMZN drops out because it has a result, ZZZZ because it is not in the roster and PEP because its
// day is over. TSLA, with its own time, leaves at 08:00. AAPL and META stay at 16:00, since an
// event without a time that is neither BMO nor DURING counts until its end.
test('what is still to come today depends on the slot', () => {
  const events = rows(
    `AAPL,${today},amc`,
    `MSFT,${today},bmo`,
    `NVDA,${today},during`,
    `TSLA,${today},08:00`,
    `META,${today}`,
    'AMZN,2026-01-29,amc,1.2',
    'ZZZZ,2026-01-29,amc',
    'COST,2026-01-30',
    'PEP,2026-01-27',
  );
  const coming = (clock: string) =>
    upcomingChartEarnings(events, at(clock), today).map(({ symbol }) => symbol);
  expect(coming('07:59')).toEqual(['AAPL', 'MSFT', 'NVDA', 'TSLA', 'META', 'COST']);
  expect(coming('15:00')).toEqual(['AAPL', 'NVDA', 'META', 'COST']);
  expect(coming('16:00')).toEqual(['AAPL', 'META', 'COST']);
});

test('the label says what is known and what is awaited', () => {
  const [event] = rows(`AAPL,${today},amc,,USD,2.65`);
  const label = (clock: string) =>
    chartEarningLabel(event, { weight: 13.05, date: '2026-11-16' }, at(clock)).split('\n');
  expect(label('15:00')).toEqual([
    'AAPL · AAPL',
    `${today} · AMC · après clôture · Importé`,
    'Weight In Nasdaq-100 · 13,05 % · 2026-11-16',
    'Forecast (BPA) · —',
    'Consensus (BPA) · 2,65 USD',
    'Résultat (BPA) · À venir',
    'CSV',
  ]);
  // The release time itself already counts as passed, so the text changes at 16:00 sharp.
  expect(label('16:00')[5]).toBe('Résultat (BPA) · En attente de la source');
});
