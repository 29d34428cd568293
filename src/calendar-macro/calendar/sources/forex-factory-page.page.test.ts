/*
 * Checks the parsing of calendar pages built as small HTML tables, and the reading of a saved page
 * as a whole month. `cells` and `page` write only the columns that a row names, plus defaults for
 * currency, event and impact, so a row can leave out its date or time as the real table does.
 * Faulty pages must throw instead of giving an empty or partial list.
 */
import { expect, test } from 'vitest';
import { readForexFactoryCalendarFile } from './forex-factory';
import { parseForexFactoryPage } from './forex-factory-page';

const cells = (values: Record<string, string>) =>
  Object.entries(values)
    .map(([name, text]) => `<td class="calendar__${name}">${text}</td>`)
    .join('');
/**
 * The space after the zone keeps its name apart from the first cell in the page's joined text. A
 * row's own values override the defaults.
 */
const page = (rows: Record<string, string>[], zone = 'Calendar Time Zone: America/New_York ') =>
  new DOMParser().parseFromString(
    `<p>${zone}</p><table>${rows.map(row => `<tr class="calendar__row">${cells({ currency: 'USD', event: 'CPI', impact: '<i title="High Impact Expected"></i>', ...row })}</tr>`).join('')}</table>`,
    'text/html',
  );
/**
 * The rows name no year; this week settles it, so Dec 30 falls in 2024 and Jan 2 in 2025.
 */
const week = Date.parse('2024-12-29T00:00:00Z');

test('a page tells its dates and times once for all rows that share them', () => {
  const rows = parseForexFactoryPage(
    page([
      { date: 'Mon <span class="date">Dec 30</span>', time: '8:30am', actual: ' 0.2% ' },
      { event: 'PPI', impact: '<i class="icon impact-ora"></i>' },
      { time: 'Tentative', event: 'Vote' },
      { event: 'After the vote' },
      { date: 'Jan 2', event: 'Before any time' },
      { time: '12:30pm', event: 'Claims' },
      { time: 'All Day', event: 'Holiday', impact: '<i title="Non-Economic"></i>' },
      { currency: 'All', event: 'Everywhere' },
      { impact: '<i title="Huge"></i>', event: 'Unknown' },
    ]),
    week,
  );
  // 08:30 in New York is 13:30 UTC in winter, and PPI inherits it. "Tentative" ends the shared
  // time, so the row after the vote is dropped too, as is the one on Jan 2 before a time is given.
  // All-day rows stand at noon UTC; the currency "All" and an unknown impact are left out.
  expect(rows.map(({ date, title, impact, allDay }) => [date, title, impact, allDay])).toEqual([
    ['2024-12-30T13:30:00.000Z', 'CPI', 'High', false],
    ['2024-12-30T13:30:00.000Z', 'PPI', 'Medium', false],
    ['2025-01-02T17:30:00.000Z', 'Claims', 'High', false],
    ['2025-01-02T12:00:00.000Z', 'Holiday', 'Non-Economic', true],
  ]);
  expect(rows[0].actual).toBe('0.2%');
});

test('a page without a time zone or without a usable row fails in French', () => {
  const row = { date: 'Dec 30', time: '8:30am' };
  expect(() => parseForexFactoryPage(page([row], ''), week)).toThrow('Fuseau horaire');
  expect(() => parseForexFactoryPage(page([row], 'Calendar Time Zone: Mars/Base '), week)).toThrow(
    'Fuseau horaire',
  );
  // The zone is valid here, but without a time the only row is unusable.
  expect(() => parseForexFactoryPage(page([{ ...row, time: '' }]), week)).toThrow('Aucune annonce');
});

test('a saved page counts as a month only when it holds all of it', () => {
  const read = (days: number[], more = '') => {
    const { innerHTML } = page(days.map(day => ({ date: `Mar ${day}`, time: '8:30am' }))).body;
    // The reader takes HTML text, so the built page is serialized again, with the month heading in
    // front.
    return readForexFactoryCalendarFile(`<p>Mar 2025 </p>${innerHTML}${more}`, '2025-03');
  };
  // Three days spread from the 3rd to the 31st are enough; not every day needs a row.
  expect(read([3, 17, 31])).toHaveLength(3);
  expect(() => read([23, 24, 25])).toThrow('ne couvre pas tout le mois');
  const blank = '<table><tr><td class="calendar__cell--blank"></td></tr></table>';
  // The same days passed above, so the blank cell alone makes the month incomplete.
  expect(() => read([3, 17, 31], blank)).toThrow('ne couvre pas tout le mois');
});
