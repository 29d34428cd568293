/*
 * Checks how the daily changes of a volatility fund and a dollar fund become bias points, and how
 * those points then act on a journal plan. The helpers build quotes that count by default, and
 * each test overrides just the fields it is about. All times carry an explicit New York offset, so
 * the results don't depend on the machine's time zone.
 */
import { expect, test } from 'vitest';
import type { JournalPlan } from '../types';
import { applyMarketIndexBias, nyCashSession, readMarketIndexBias } from './market-indices';
import type { IndexFundQuote, IndexFundSnapshot } from './types';

const at = (text: string) => Date.parse(text);
/**
 * A Wednesday within the regular session, half an hour after its opening; later cases are reckoned
 * from here.
 */
const now = at('2026-01-07T10:00-05:00');
/**
 * `more` is spread last and so wins over the defaults. The default `timeBasis` of 'received' is
 * the case with reduced weight, as the text expected in the first test shows.
 */
const fund = (symbol: string, changePct: number, more: Partial<IndexFundQuote> = {}): IndexFundQuote => ({
  symbol,
  changePct,
  instrument: 'etf',
  price: 30,
  delay: 'realtime',
  time: now,
  timeBasis: 'received',
  freshnessVerified: true,
  ...more,
});
/**
 * The same overrides go to both funds, so a case that spoils one quote spoils the other too.
 */
const snapshot = (vix: number, dollar: number, more?: Partial<IndexFundQuote>): IndexFundSnapshot => ({
  source: 'Finviz',
  fetchedAt: now,
  quotes: { VIX: fund('VIXY', vix, more), DXY: fund('UUP', dollar, more) },
});

test('rising volatility and a rising dollar weigh on the index', () => {
  const reading = readMarketIndexBias(snapshot(2.375, 0.36), now)!;
  expect(reading.items.map(({ points }) => points)).toEqual([-1, -0.5]);
  expect(reading.text).toBe('Finviz Elite · Pression baissière · -1,5 pts de biais');
  expect(reading.items[0].text).toBe(
    'Finviz Elite · VIXY (volatilité) 30,00 · +2,38 % vs clôture précédente · relevé 10 h 00 NY · heure de marché non fournie · poids réduit · -1 pt de biais',
  );
  // Volatility rises while the dollar falls, so the two pull in opposite directions and the
  // reading is marked divergent.
  const market = readMarketIndexBias(snapshot(5, -0.6, { timeBasis: 'exchange' }), now)!;
  expect(market).toMatchObject({ points: -2, divergent: true });
  // Both quotes count as available here; changes this small just give no points.
  expect(readMarketIndexBias(snapshot(0.5, 0), now)).toMatchObject({ available: 2, points: 0 });
  expect(readMarketIndexBias(snapshot(5, 0), now, { replay: true })).toBeUndefined();
  // One millisecond earlier the snapshot would come from the future, so there is no reading at
  // all.
  expect(readMarketIndexBias(snapshot(5, 0), now - 1)).toBeUndefined();
});

// Each row holds the expected note, the changed fields and the minutes that pass. 6 * 60 minutes
// lead from 10:00 to 16:00, when the session is over; 2 + 1/60 minutes are 121 seconds, by which a
// reading is too old.
test.each<[string, Partial<IndexFundQuote>, number]>([
  ['cotation indisponible', { price: 0 }, 0],
  ['hors séance régulière NY', {}, 6 * 60],
  ['délai de diffusion non vérifié', { delay: 'delayed' }, 0],
  ['fraîcheur non vérifiée', { freshnessVerified: false }, 0],
  ['fraîcheur non vérifiée', { time: now + 1, timeBasis: 'exchange' }, 0],
  ['relevé périmé', {}, 2 + 1 / 60],
  ['variation quotidienne indisponible', { changePct: Number.NaN }, 0],
])('a quote doesn’t count: %s', (note, more, minutesLater) => {
  const reading = readMarketIndexBias(snapshot(5, 1, more), now + minutesLater * 60_000)!;
  expect(reading).toMatchObject({ available: 0, points: 0 });
  expect(reading.text).toContain('Aucun relevé utilisable');
  expect(reading.items[0].details.at(-1)).toBe(note);
});

// 27 November 2026 is the day after Thanksgiving, when trading ends at 13:00; that minute itself
// is already outside. 19 January 2026 is a Monday holiday, so even noon has no session.
test('the stock session ends early on a shortened day', () => {
  expect(nyCashSession(at('2026-11-27T12:59-05:00'))).toBe('2026-11-27');
  expect(nyCashSession(at('2026-11-27T13:00-05:00'))).toBeUndefined();
  expect(nyCashSession(at('2026-01-19T12:00-05:00'))).toBeUndefined();
});

test('the funds change the strength of a bias, never its side', () => {
  const plan: JournalPlan = { direction: 1, strength: 'weak', label: 'Haussier faible' };
  const against = readMarketIndexBias(snapshot(9, 0.36), now)!;
  // The score falls from 0.21 to 0.2, and this 0.01 is reported as -1 point. The plan stays
  // bullish and weak although both funds speak against it.
  const near = applyMarketIndexBias({ ...plan, optionsScore: 0.21 }, against);
  expect(near).toMatchObject({ direction: 1, strength: 'weak' });
  expect(near.marketIndexBias!.score).toBeCloseTo(0.2, 10);
  expect(near.marketIndexBias!.points).toBeCloseTo(-1, 10);

  const support = readMarketIndexBias(snapshot(-9, -9, { timeBasis: 'market' }), now)!;
  // Here the support lifts a weak plan at 0.46 to normal, and its tone and label have to follow.
  expect(applyMarketIndexBias({ ...plan, optionsScore: 0.46 }, support)).toMatchObject({
    strength: 'normal',
    tone: 'bull-normal',
    label: 'Haussier modéré',
  });
  // The same support gives 0 points to a plan without direction: there is no side to strengthen,
  // and the funds don't create one.
  const neutral = applyMarketIndexBias({ direction: 0, label: 'Range' }, support);
  expect(neutral).toMatchObject({ label: 'Range', marketIndexBias: { points: 0 } });
  expect(neutral.marketIndexBias!.items[0].text).toMatch(
    /0 pt de biais · contexte technique insuffisant ou mixte$/,
  );
});
