/*
 * Passes six rows of differing shape through `normalizeWshEvents` and checks where they end up:
 * three events, two results and two skipped rows, the dividend row giving two events by itself.
 */
import { expect, test } from 'vitest';
import { normalizeWshEvents } from './events';

test('rows become dividends, calls and results; only a zoned time of the same date is exact', () => {
  const day = { symbol: 'aapl', event_date: '20260129' };
  const { events, earnings, skipped } = normalizeWshEvents(
    [
      { conid: 7, type: 'wshe_div', ex_date: '2026-02-09', pay_date: '2026-02-12', amount: 0.26 },
      { ...day, type: 'cc', event_datetime: '2026-01-29T17:00:00' },
      { ...day, type: 'wshe_ed', datetime: '2026-01-29T16:30:00-05:00', actual_eps: '2.4' },
      { ...day, type: 'wshe_ed', datetime: '2026-01-30T01:00:00Z' },
      { conid: 8, type: 'cc', date: '2026-01-29' },
      null,
    ],
    { event_types: [{ code: 'cc', description: 'Earnings Call' }] },
    { 7: 'MSFT' },
  );
  expect(events).toMatchObject([
    {
      id: 'wsh:MSFT:ex_date:2026-02-09',
      details: expect.stringContaining('Montant : 0,26 (devise non fournie)'),
    },
    { id: 'wsh:MSFT:payment_date:2026-02-12' },
    {
      type: 'conference',
      title: 'AAPL · Earnings Call',
      dateOnly: true,
      time: Date.parse('2026-01-29T17:00Z'),
    },
  ]);
  // 16:30 at -05:00 is 21:30Z on the stated date, so it is exact. The other moment begins with 30
  // January, not the 29th, so only the date counts and the event ends at New York midnight,
  // 05:00Z.
  expect(earnings).toMatchObject([
    { dateOnly: false, actual: 2.4, time: Date.parse('2026-01-29T21:30Z') },
    { dateOnly: true, end: Date.parse('2026-01-30T05:00Z') },
  ]);
  // Contract 8 has no symbol in the third argument, and the null row has no fields.
  expect(skipped).toBe(2);
});
