/*
 * Checks the French real-time announcements built from fixture passes: their order by priority,
 * ids that hold while figures move, and silence when data or price levels don't fit. Cases about
 * the whole reading go through readUnit, which puts a row and its entry readings into the trade of
 * a pass. The trade part, the past statistics and the entry references are called directly with
 * small hand-made inputs. The fixture pass is shared, so a case that needs another row spreads a
 * copy instead of changing it.
 */
import { expect, test } from 'vitest';
import { testJournal, testMarket } from '../../pass/market.fixture';
import type { JournalPass } from '../../pass/record';
import type { EntryOrder, EntryReadings, ReadyProjection, RealtimeTrade } from '../../trade/types';
import type { JournalRow } from '../../types';
import { morning, testCall, testPass, withTrade } from '../report/pass.fixture';
import { realtimeEntryReferences } from './entry-references';
import { realtimeTradeStatistics } from './history';
import { realtimeTechnicalReading } from './technical-reading';
import { realtimeTradePart } from './trade-part';

const pass = testPass();

/**
 * The default row comes from the pass given as `of`, so a later pass brings its own row. Supports
 * and resistances stay empty here.
 */
function readUnit(
  key: string,
  of: JournalPass = pass,
  row = of.units.chartRow(key),
  entry: EntryReadings = {},
) {
  const realtime: RealtimeTrade = {
    row,
    volumes: of.market.sources.volumeLevels(key),
    supports: [],
    resistances: [],
  };
  // Two sentences on purpose of the wait signal: it keeps only the first, which is what the
  // morning case looks for at the end of its text.
  const message = 'Rien à signaler. Attendre.';
  return realtimeTechnicalReading(withTrade(of, { realtime, message, entry }));
}

test.each(['1m', '5m', '15m', 'last-1h', 'last-4h'])(
  'tells a morning on %s, the most important first',
  key => {
    const { bias, signals } = readUnit(key)!;
    expect(bias?.text).toMatch(/^Sur .+, biais technique (haussier|baissier|mixte)/);
    expect(signals.length).toBeGreaterThan(5);
    const priorities = signals.map(({ priority }) => priority!);
    // toSorted returns a copy, so the order that was received is compared with the sorted one and
    // not with itself.
    expect(priorities).toEqual(priorities.toSorted((a, b) => b - a));
    expect(new Set(signals.map(({ id }) => id)).size).toBe(signals.length);
    for (const { id, text, visual } of signals) {
      // A missing value put into a template string would show up as one of these words.
      expect(`${id} ${text}`).not.toMatch(/undefined|NaN|null|\[object/);
      expect(visual).toBeTypeOf('object');
    }
    const wait = signals.find(({ id }) => id?.includes(':wait:'));
    expect(wait?.text).toMatch(/Pas de nouvelle entrée validée\. Rien à signaler\.$/);
  },
);

test('says nothing twice because a sliding unit has moved by a minute', () => {
  const later = morning + 60_000;
  const state = testMarket(later, { replay: true });
  const { journal, run } = testJournal(() => state);
  run();
  const idOf = (reading: ReturnType<typeof readUnit>) =>
    reading!.signals.find(({ id }) => id?.includes(':counter:'))?.id;
  const first = idOf(readUnit('last-4h'));
  // Without this check two missing ids would be equal, and the next expectation would pass with no
  // counter signal at all.
  expect(first).toBeDefined();
  expect(idOf(readUnit('last-4h', journal.latest(state, later)!))).toBe(first);
});

test('gives the reason for waiting once, however far the price runs', () => {
  const row = { ...pass.units.chartRow('5m'), direction: 1 };
  const far = { side: 1, rsi: 80, atr: 10, band: 0, threshold: 1, mean: 1, samples: 100 } as const;
  // Only `edge` differs between the two readings. The text may follow it, while the id must rest
  // on the cause alone.
  const waits = [0, 1].map(edge => {
    const reading = readUnit('5m', pass, row, { extension: { ...far, edge } });
    return reading!.signals.find(({ text }) => text?.includes('Pas de nouvelle entrée'))!;
  });
  expect(waits[0].text).not.toBe(waits[1].text);
  expect(waits[0].id).toBe(waits[1].id);
});

test('tells only what is known of a window that lacks data', () => {
  const rollingWindow = {
    ...pass.units.chartRow('last-4h').rollingWindow!,
    partial: true,
    observedMinutes: 12,
  };
  // The row has no direction, so no bias can be told. Without a rolling window there is nothing to
  // say; with one, the text of the window stands in for the bias.
  const row: JournalRow = { key: 'last-4h', label: '4 h continu', levels: [], partial: true };
  expect(readUnit('last-4h', pass, row)).toBeUndefined();
  const reading = readUnit('last-4h', pass, { ...row, rollingWindow });
  expect(reading).toMatchObject({
    bias: { text: '4 heures en continu. Données récentes en attente pour cette fenêtre.' },
    signals: [],
  });
});

const reference = { kind: 'support', price: 19_999 } as const;
/**
 * The reference has no name and isn't the average zone, which leads to the general pullback
 * sentence. Wick anchor and ATR are both finite, so the stop sentence is told too.
 */
const call = testCall({
  entryPolicy: { reference } as EntryOrder,
  levelAnalysis: { wick: { anchor: 19_985 }, basis: {} } as ReadyProjection,
  atr: 12,
  atrFrame: '5m',
  sizing: { suggested: 1, conditional: true },
});

// The long runs from a stop at 19980 to a target at 20030. A price equal to either bound already
// silences it, since the distance left is then 0.
test.each([
  ['with the unit', 1, 20_000, true],
  ['against the unit', -1, 20_000, false],
  ['in a neutral unit with another plan', 0, 20_000, false],
  ['at the stop', 1, 19_980, false],
  ['at the target', 1, 20_030, false],
])('announces a long %s', (_, direction, price, isTold) => {
  const row = { ...pass.units.chartRow('5m'), direction };
  const part = realtimeTradePart(withTrade(pass, {}, { decision: call }), row, price);
  expect(part?.text).toBe(
    isTold
      ? 'Sur 5 minutes, Long limite 20000. Stop 19980. Objectif 20030. Entrée conditionnelle sur un niveau de repli. Revalider au contact. Stop sous la référence mèches et structure à 19985. ATR 12 points sur 5 minutes. 1 contrat à confirmer selon le compte.'
      : undefined,
  );
});

test('counts past trades only where their ends fit', () => {
  const sample = (target: number, stop: number) => ({
    count: { target, stop, ambiguous: 0, open: 0, unfilled: 0 },
    entered: 25,
    total: 30,
    duration: { count: 0 },
  });
  const textOf = (target: number, stop: number) =>
    realtimeTradeStatistics({ sample: sample(target, stop), window: '' });
  // 10 targets and 16 stops make 26 ends for 25 entries, so nothing is told. With 15 stops the sum
  // fits, and 10 / 25 gives 40,00 %.
  expect(textOf(10, 16)).toBeUndefined();
  expect(textOf(10, 15)).toMatch(/^Sur 25 entrées comparables, historique chargé, TP avant SL dans 40,00/);
});

test('puts a traded price first where another level stands beside it', () => {
  const level = { field: 'l', price: 20_999, count: 2 };
  const row = {
    key: '5m',
    label: '5 min',
    levels: [],
    priceLevels: { levels: [level, { ...level, field: 'h' }] },
    trendLines: { lines: [{ field: 'h', level: 20_990 }] },
  } as unknown as JournalRow;
  const poc = { name: 'POC Globex', price: 20_999.5 };
  const [supports, resistances] = realtimeEntryReferences(row, [poc], 21_000, 0.25);
  // Two levels share the price 20 999 but give one entry, and the POC two ticks above it comes
  // first because it is nearer to 21 000. The whole list is compared, so the line at 20 990 must
  // not appear.
  expect(supports.map(({ price, name }) => [price, name])).toEqual([
    [20_999.5, 'le POC Globex en confluence'],
    [20_999, undefined],
  ]);
  expect(resistances).toEqual([]);
});
