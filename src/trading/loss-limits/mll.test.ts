/*
 * Checks how loss limits are read from text, chosen between sources and turned into margins. The
 * cases pass literal values straight to the functions and share no state. Input that can't be
 * settled must give undefined, an error or a reason, not a guessed number.
 */
import { expect, test } from 'vitest';
import { endpoints } from '../../shell/endpoints';
import { dashboardAccountId } from './dashboard';
import { currentZirivezMll, enteredThreshold, parseZirivezMll, zirivezLossDisplay } from './mll';
import { contractNames, nativeBook } from './native-order-book';
import { mergeAnswers } from './readings';

// A comma before three digits groups thousands and one before one or two digits marks decimals;
// 48.000,00 fits neither notation, so it is refused.
test.each([
  ['$48,000.00 USD', 48_000],
  ['MLL: 48 000', 48_000],
  ['48\u202f000,50 $ US', 48_000.5],
  ['\u2212$ 150,5', -150.5],
  ['48.000,00', undefined],
  ['48,000,00', undefined],
  ['', undefined],
])('"%s" is read as %s', (text, value) => expect(parseZirivezMll(text)).toBe(value));

// With a balance of 50,000, a 2,000 counts as the allowed loss because 50,000 >= 50,000 - 2,000,
// so the typed value wins. The bound of 48,000 is inclusive, and at 46,000 the same 2,000 is a
// real threshold.
test.each([
  [{ dashboardMll: 46_000, mll: 48_000, enteredMll: 47_800 }, 50_000, { value: 46_000, source: 'dashboard' }],
  [{ mll: 2000, enteredMll: 47_800 }, 50_000, { value: 47_800, source: 'entry' }],
  [{ mll: -2000 }, 48_000, { source: 'allowance' }],
  [{ mll: 2000 }, 46_000, { value: 2000, source: 'header' }],
  [{ mll: 0 }, 900, { value: 0, source: 'header' }],
  [{ dmll: 700 }, 50_000, {}],
])('the MLL of %j on a balance of %d', (snapshot, balance, mll) => {
  expect(currentZirivezMll(snapshot, balance)).toEqual(mll);
});

test('the margin is reckoned from a live value, else taken from the page', () => {
  const snapshot = { mll: 48_000, dmll: 1234 };
  // 49,700 - 48,000 leaves 1,700, and taking off the day's -300 gives 2,000 at its start.
  expect(zirivezLossDisplay(snapshot, 49_700, 50_000, -300)).toMatchObject({ dmll: 1700, sessionDmll: 2000 });
  expect(zirivezLossDisplay(snapshot, undefined, 50_000)).toMatchObject({
    mll: 48_000,
    dmll: 1234,
    dmllSource: 'zirivez',
  });
});

test('a typed margin becomes a threshold exact to the cent, and is never taken for one', () => {
  const money = { accountValue: 50_000.3, balance: 50_000 };
  // Reckoned in whole cents: 5,000,030 - 200,010 = 4,800,020.
  expect(enteredThreshold('distance', 'DMLL : 2 000,10', money)).toEqual({ value: 48_000.2 });
  expect(enteredThreshold('distance', '2000', {})).toEqual({ error: expect.stringMatching(/indisponible/) });
  expect(enteredThreshold('threshold', '2000', money)).toEqual({
    error: expect.stringMatching(/ressemble à une marge/),
  });
});

// The string '48000' is no amount, so it yields no figure. Each field takes its first number
// across the answers, and a dll of 0 counts.
test.each([
  [[], { reason: 'tab' }],
  [[undefined, 'junk', { mll: '48000' }], { reason: 'access' }],
  [[{ reason: 'account' }, { reason: 'ambiguous' }], { reason: 'ambiguous' }],
  [[{ mll: 48_000 }, { mll: 46_000, dll: 0 }], { snapshot: { mll: 48_000, dll: 0 }, reason: 'hidden' }],
])('the answers %j', (answers, limits) => expect(mergeAnswers(answers)).toEqual(limits));

test('only the dashboard of one account is a link', () => {
  const { url } = endpoints.zirivezDashboard;
  expect(dashboardAccountId(`${url}/dashboard/default?tab=1&accountId=705`)).toBe('705');
  for (const rest of [
    '/dashboard/default?accountId=07',
    '/dashboard/default?accountId=1&accountId=2',
    '/x?accountId=1',
    '.evil.example/dashboard/default?accountId=1',
  ])
    expect(dashboardAccountId(url + rest)).toBeUndefined();
  expect(dashboardAccountId('705')).toBeUndefined();
});

test('a page’s order book is looked for under both names, and believed only when it is alone', () => {
  expect(contractNames({ id: 'CON.F.US.MNQ.H26', name: 'MNQH6' })).toEqual(['MNQH6', 'MNQH26']);
  const rows = [{ price: 100.25, bid: 3 }, null];
  // 100.25 / 0.25 gives the key 401; the null row is dropped.
  expect(nativeBook([undefined, rows], 0.25, 5)?.rows).toEqual(new Map([[401, rows[0]]]));
  // An empty list still counts as a second book.
  expect(nativeBook([rows, []], 0.25, 5)).toBeUndefined();
});
