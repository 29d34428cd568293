/*
 * Checks the parts of a pass that can be called without a whole journal: the bias readers for
 * orders and confirmed bars, the cache of the unit analysis, the step for an opening gap and the
 * quick bias list. The readers share one `analyze`, so its cache lives on from test to test.
 * Markets come from the fixture, while the last two tests hand over partial objects with only the
 * fields that the called code reads.
 */
import { expect, test, vi } from 'vitest';
import { randomBars } from '../../market-time/candles/random-bars.fixture';
import { defaultBiasWeights } from '../analysis/bias-weights';
import * as analyses from '../analysis/history-analysis';
import type { JournalPlan, JournalRow } from '../types';
import { type BiasMoment, gapStep } from './bias-chain';
import { biasQuestion, createBiasReader, createConfirmedReader } from './bias-readers';
import { testChoices, testMarket } from './market.fixture';
import { quickBiasEntries } from './quick-bias';
import type { JournalPass } from './record';
import { createUnitAnalysis } from './unit-analysis';

const now = Date.parse('2026-03-05T10:37:20-05:00');
const weights = () => defaultBiasWeights;
const analyze = createUnitAnalysis(weights);
const isNasdaq = () => true;
const needs = { analyze, isNasdaq, choices: { read: () => testChoices, weights } };

test('the bias for an order knows nothing of the future and of the forming bar', () => {
  const read = createBiasReader(needs);
  const biasAt = (future: boolean, move = 0) => {
    const market = testMarket(now, { replay: true, future });
    // Moves the close of each forming bar but not the quote, so a changed bias could only come
    // from the forming bars. The fixture makes these bars anew for each market, so the move
    // doesn't carry over.
    for (const { current } of market.series.values()) if (current) current.c += move;
    const {
      arguments: reasons,
      label,
      consensus,
    } = read(biasQuestion(market, market.last!.price, now))!('5m');
    const texts = reasons.map(({ text }) => text);
    return { texts, label, units: consensus!.units.map(({ direction }) => direction) };
  };
  const past = biasAt(false);
  // Makes sure that there is a full bias to compare, not two empty ones.
  expect(past.units.every(direction => direction !== undefined)).toBe(true);
  expect(past.texts.length).toBeGreaterThan(3);
  expect(biasAt(true)).toEqual(past);
  // Only the label and the directions must hold when the forming close moves by 3; the texts
  // aren't compared.
  expect(biasAt(false, 3)).toMatchObject({ label: past.label, units: past.units });
});

test('there is no bias for an order without a price, nor from units that are switched off', () => {
  const market = testMarket(now);
  // A price that is not a number gives no reader at all, whereas units that are switched off give
  // one whose bias has no direction.
  expect(createBiasReader(needs)(biasQuestion(market, Number.NaN, now))).toBeUndefined();
  const choices = { ...needs.choices, read: () => ({ ...testChoices, enabled: () => false }) };
  const bias = createBiasReader({ ...needs, choices })(biasQuestion(market, 21_000, now))!('5m');
  expect(bias.direction).toBeUndefined();
  const closedFor = (key: string) => market.series.get(key)?.closed ?? [];
  const question = { time: now, tickSize: 0.25, closedFor };
  // At 10:37:20 the bias is confirmed as of 10:37:00, 20 seconds earlier, when the last minute
  // closed.
  expect(createConfirmedReader(needs)(question)('5m')).toMatchObject({ confirmedAt: now - 20_000 });
  expect(createConfirmedReader({ ...needs, choices })(question)('5m')?.direction).toBeUndefined();
});

test('closed bars are analysed again only when one closed or was repaired', () => {
  const analysis = vi.spyOn(analyses, 'historyAnalysis');
  // Reversed, the newest bar comes first and is split off as the forming one; the other 199 are
  // turned back into order below.
  const [current, ...closed] = randomBars(200).reverse();
  const source = { closed: closed.reverse(), current, revision: 1 };
  const analysed = () => {
    analysis.mockClear();
    // The settings are a new object in each call, so the second call finds its result only if the
    // cache doesn't go by their identity.
    analyze('1m', source, current.c, { tickSize: 0.25 });
    return analysis.mock.calls.length;
  };
  expect([analysed(), analysed()]).toEqual([1, 0]);
  // A repair swaps a bar within the same array and leaves its length unchanged, so `revision` is
  // raised with it to tell the analysis.
  source.closed[100] = { ...source.closed[100], h: 30_000 };
  source.revision++;
  expect(analysed()).toBe(1);
});

test('a gap that is being filled takes the range from a bias, and its levels from a neutral one', () => {
  const levels = { context: 'Position', tp: { price: 2, label: '' }, sl: { price: 1, label: '' } };
  const plan: JournalPlan = { label: 'Haussier fort', direction: 1, range: { high: 2, low: 1 }, ...levels };
  const during = (inProgress: boolean) => ({ session: { gap: { inProgress } } }) as BiasMoment;
  // Without a gap in progress the very same plan comes back, not a copy.
  expect(gapStep(plan, during(false))).toBe(plan);
  const { range, ...directional } = plan;
  // A directional plan loses `range` but keeps its context, target and stop.
  expect(gapStep(plan, during(true))).toEqual({ ...directional, openingGap: { inProgress: true } });
  // A neutral plan loses these as well and gets a label of its own.
  expect(gapStep({ ...plan, direction: 0 }, during(true))).toEqual({
    label: 'Biais mixte',
    direction: 0,
    openingGap: { inProgress: true },
  });
});

test('the quick bias tells first where a neutral unit stands in its range', () => {
  const quickBias = (row: Partial<JournalRow>) => {
    const units = { chartRow: () => ({ key: '5m', label: '5 min', levels: [], ...row }) };
    // `quickBiasEntries` takes only the row and the technical weights from a pass, so the rest is
    // left out.
    const pass = { units, market: { settings: defaultBiasWeights } } as unknown as JournalPass;
    return quickBiasEntries(pass, [{ key: '5m', label: '5 min' }])[0];
  };
  const votes = { structure: 0, regression: -1 };
  const [bar] = randomBars(1);
  const rangeBounds = { high: 110, low: 100 };
  // The reference of 101 lies a tenth of the way up from 100 to 110, hence the bottom of the
  // range. The text for the range comes first because its weight is infinite.
  const neutral = { bar, direction: 0, biasVotes: votes, rangeBounds, reference: 101 };
  expect(quickBias(neutral)).toMatchObject({
    bias: 'Neutre / range',
    source: expect.stringContaining('Bas du range'),
    tone: 'neutral',
  });
  // Statements must share the direction of the row, so the regression vote of -1 now leads,
  // although the range would weigh more.
  const falling = { ...neutral, direction: -1, strength: 'forte' } as const;
  expect(quickBias(falling)).toMatchObject({
    bias: 'Baissier fort',
    source: expect.stringContaining('Régression baissière'),
    tone: 'bear-strong',
  });
  // A row without a direction is told apart from a neutral one, whose direction is 0.
  expect(quickBias({})).toMatchObject({ bias: 'Historique insuffisant', source: '', tone: 'neutral' });
});
