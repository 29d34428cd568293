/*
 * Checks the sentences, sides and keys of the argument builders in two ways. The first two tests
 * run the whole analysis on seeded random bars and assert properties that must hold for any
 * market. The others feed small handmade readings, spread over one shared base row, to a single
 * builder and compare exact words or directions. The shared fixtures are copied with changes and
 * not mutated, so the order of the tests does not matter.
 */
import { expect, test } from 'vitest';
import { randomBars } from '../../market-time/candles/random-bars.fixture';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { analyzeCommentaryFrame } from '../analysis/analyze-frame';
import type { RangeReentry } from '../readings/range-reentries';
import { marketStretch } from '../readings/stretch';
import type { SwingBreakReading } from '../readings/swing-breaks';
import type { JournalRow } from '../types';
import { perfectAverageChoices } from './average-choices';
import { biasStatements } from './bias-statements';
import { withArgumentFactors } from './factors';
import { foundationAverageCue, tradeAverages200 } from './foundation-averages';
import { journalArguments } from './journal-arguments';
import { priceLevelChoices } from './level-choices';
import { setupStatements } from './setup-statements';
import { stretchChoice } from './stretch-choice';
import { selectedSwingBreaks, swingBreakChoices } from './swing-choices';
import { vwapForVoice } from './vwap-choices';

/**
 * The month index of Date.UTC starts at zero, so 2 is March.
 */
const start = Date.UTC(2025, 2, 3, 15);
/**
 * The generated times are replaced, so that the bars follow each other at exactly one minute, as
 * the 1m unit in rowOf expects.
 */
const barsOf = (seed: number, count = 900): Bar[] =>
  randomBars(count, { seed }).map((bar, index) => ({ ...bar, time: start + index * minute }));

/**
 * Builds a row as if the last bar were still forming at the given price. Its high and low are
 * widened where needed: with a high of 104 and a price of 105, the high becomes 105, so the close
 * stays within the bar.
 */
function rowOf(bars: readonly Bar[], price: number): JournalRow {
  const closed = bars.slice(0, -1);
  const last = bars[bars.length - 1];
  const current = { ...last, h: Math.max(last.h, price), l: Math.min(last.l, price), c: price };
  // Half a minute after the last bar opens, that bar is still unfinished.
  const options = {
    time: last.time + minute / 2,
    tickSize: 0.25,
    sessionVwap: {
      price: 21_000,
      start,
      time: last.time,
      label: 'VWAP Globex',
      distance: 0.25,
      direction: 0,
    },
  };
  const row = analyzeCommentaryFrame('1m', { closed, current }, price, undefined, options);
  // The stretch is added by hand from the closed bars alone; stretchHigher is not set here.
  return { ...row, stretch: marketStretch({ closed }) };
}

test('whatever the market does, the arguments are whole sentences, each with a name of its own', () => {
  const seen = new Set<string>();
  for (let seed = 1; seed <= 60; seed++) {
    // Every sixth seed gets a short history, from 72 bars at seed 6 to 720 at seed 60, so that
    // builders also meet units with too few bars for their long averages.
    const bars = barsOf(seed, seed % 6 ? 900 : 12 * seed);
    const row = rowOf(bars, bars[bars.length - 1].c);
    const choices = journalArguments(row);
    const keys = choices.map(({ key }) => key);
    // Uniqueness is asked of the journal arguments alone. The bias statements can repeat them,
    // since both lists draw on the same setup and candlestick builders.
    expect(new Set(keys).size, keys.join()).toBe(keys.length);
    for (const { key, text, speech = '', visual, direction } of [...choices, ...biasStatements(row)]) {
      // The part before the colon is the kind of argument: perfect-averages:1 and
      // perfect-averages:-1 count as one.
      seen.add(key.split(':')[0]);
      expect(text).toBeTruthy();
      // Deferred pictures are built here too, so an error inside such a function fails the test.
      const cue = typeof visual === 'function' ? visual() : visual;
      const lines = cue?.lines?.map(({ label, price }) => `${label ?? ''} ${price}`) ?? [];
      // Joining turns a missing title into an empty string, so only a missing value that was
      // written into a sentence or a line label can match the pattern below.
      const written = [text, speech, cue?.title, ...(cue?.summary ?? []), ...lines].join('\n');
      expect(written).not.toMatch(/undefined|NaN|null|—/);
      expect(Math.abs(direction ?? 0)).toBeLessThanOrEqual(1);
    }
  }
  // Guards against an empty success: the checks above would also pass if the builders returned
  // next to nothing.
  expect(seen.size).toBeGreaterThan(30);
});

test('an argument keeps its name while the price moves', () => {
  const bars = barsOf(7);
  const price = bars[bars.length - 1].c;
  const keysAt = (at: number) => journalArguments(rowOf(bars, at)).map(({ key }) => key);
  // Moves the price by one tick of 0.25. The order of the keys is compared as well as their names,
  // so no argument may appear, vanish or change place.
  expect(keysAt(price + 0.25)).toEqual(keysAt(price));
});

const bar: Bar = { time: 10 * minute, o: 100, h: 104, l: 99, c: 101 };
const row: JournalRow = {
  key: '5m',
  label: '5 min',
  levels: [],
  reference: 100,
  biasVotes: { structure: 1 },
};
/**
 * The numbers agree with each other: the high of 104 passes the previous 103 by an extension of 1.
 */
const newHigh: SwingBreakReading = {
  side: 1,
  field: 'h',
  bar,
  end: 11 * minute,
  previous: 103,
  extreme: 104,
  extension: 1,
  ratio: 0.5,
  strength: 'moderate',
  recoveryThreshold: 1,
  oppositeEdge: 98,
  phase: 'holding',
  recovered: 0,
  reclaimed: false,
  beyondTrigger: false,
  provisional: false,
  confirmed: false,
};
/**
 * Describes the failure of the same break as newHigh: same bar, same level of 103 and same extreme
 * of 104. Side 1 is the high that was broken, direction -1 the way the price turned afterwards.
 */
const reentry: RangeReentry = {
  side: 1,
  direction: -1,
  first: bar,
  bar: { ...bar, time: 11 * minute },
  extremeBar: bar,
  toIndex: 1,
  top: 103,
  bottom: 95,
  level: 103,
  extreme: 104,
  extension: 1,
  depth: 1.5,
  reaction: 2.5,
  meanRange: 2,
  lag: 1,
  sma: 110,
  ema: 111,
  alignment: 'aligned',
  provisional: false,
};

test('a false breakout is told once and votes only when it has closed with both averages', () => {
  // Both readings concern the same high, and one choice must come out: the reentry replaces the
  // plain break.
  const told = swingBreakChoices({ ...row, swingBreaks: [newHigh], rangeReentries: [reentry] });
  expect(told).toMatchObject([{ key: 'swing-reentry-high', direction: -1, argument: { frame: '5m' } }]);
  expect(told[0].text).toContain('en 1 bougie après la cassure · Réintégration clôturée');
  // Each weakness is tried alone, since either one must be enough to remove the vote. The sentence
  // remains, with direction 0 and no argument to rank.
  for (const weaker of [{ provisional: true }, { alignment: 'mixed' as const }]) {
    const [choice] = swingBreakChoices({ ...row, rangeReentries: [{ ...reentry, ...weaker }] });
    expect(choice).toMatchObject({ direction: 0, argument: undefined });
  }
  // The same rule for a break whose bar has not closed: it is told but does not vote.
  const forming = { ...newHigh, provisional: true, phase: 'watch' as const };
  expect(swingBreakChoices({ ...row, swingBreaks: [forming] })).toMatchObject([
    { direction: 0, argument: undefined },
  ]);
});

test('the best broken extreme of each side is chosen', () => {
  // The low is broken in two units, unheld in 1m and reversed in 15m. The reversal must win
  // although its row comes later, and the reentry must win over the high that merely holds.
  const low = { ...newHigh, side: -1 as const, phase: 'unheld' as const };
  const turned = { ...low, phase: 'reversal' as const, confirmed: true };
  const rows = [
    { ...row, rangeReentries: [reentry] },
    { ...row, key: '1m', swingBreaks: [newHigh, low] },
    { ...row, key: '15m', swingBreaks: [turned] },
  ];
  expect(selectedSwingBreaks(rows)).toMatchObject([
    { phase: 'reentry', side: 1 },
    { phase: 'reversal', side: -1, direction: 1 },
  ]);
  // A row without any broken extreme yields an empty list.
  expect(selectedSwingBreaks([row])).toEqual([]);
});

test('a sweep of the buyers is bearish, resting liquidity is neither', () => {
  // The bullish flags of the marks differ, yet the resting liquidity must come out with direction
  // 0, so its flag may not be taken as a vote.
  const mark = { time: 0, price: 101, bullish: false };
  const sweep = { ...mark, kind: 'Liquidity Sweeps' as const, end: minute, liquidity: 'BSL' as const };
  const resting = { ...mark, kind: 'BSL' as const, bullish: true };
  const zone = { time: 0, confirmed: minute, low: 98, high: 99, bullish: true };
  const reaction = { zone, side: 1 as const, state: 'forming' as const, time: minute, bar, touchTime: 0 };
  const setups = {
    structure: { 'Liquidity Sweeps': sweep, BSL: resting },
    orderBlocks: [zone],
    orderBlockReactions: [reaction],
    breakout: { direction: 1 as const, level: 100, breakIndex: 3, time: 0 },
  };
  // Destructuring fixes the order as well: retest, sweep, resting liquidity, then order blocks.
  const [retest, swept, open, ...blocks] = setupStatements({ ...row, setups });
  expect(retest).toMatchObject({ text: 'Break & Retest haussier à 100,00 · en attente du retest' });
  expect(retest.speech).toBeUndefined();
  expect(swept).toMatchObject({ direction: -1, text: 'Sweep BSL · piège acheteur · 101,00', time: minute });
  expect(open).toMatchObject({ direction: 0, speech: 'Liquidité acheteuse à 101' });
  // The zone appears both as a block and in a reaction, but must be told once, in the words of the
  // reaction.
  expect(blocks).toHaveLength(1);
  expect(blocks[0].speech).toMatch(/^Rachat à surveiller .* La bougie est encore ouverte\.$/);
});

test('a level that the price has passed is told as passed', () => {
  const level = { first: bar, last: bar, count: 3 };
  // The reference price is 100, so a support at 101 lies above it and counts as passed. A level
  // exactly at the price is not passed.
  const levels = [
    { ...level, field: 'l' as const, price: 101, distance: -1 },
    { ...level, field: 'h' as const, price: 100, distance: 0 },
  ];
  expect(priceLevelChoices({ ...row, priceLevels: { levels } }).map(({ text }) => text)).toEqual([
    'Support 101,00 · 3 tests · 1,00 pts au-dessus du prix · niveau franchi en séance',
    'Résistance 100,00 · 3 tests · au niveau du prix',
  ]);
});

test('averages are aligned only in strict order and with none missing', () => {
  // The length 100 is no part of the perfect order. Its level of 120 in the first case would break
  // the chain if it were read.
  const lengths = [10, 20, 35, 50, 100, 200];
  const stacked = (levels: readonly number[]) => {
    const distances = lengths.map((length, index) => ({ length, sma: { level: levels[index], points: 0 } }));
    const extremes = { oscillator: null, bands: null, distances };
    return perfectAverageChoices({ ...row, extremes, averageSource: { closed: [bar] } });
  };
  expect(stacked([99, 98, 97, 96, 120, 95])).toMatchObject([
    { direction: 1, text: 'Alignement parfait SMA · Prix > 10 > 20 > 35 > 50 > 200' },
  ]);
  // Two equal averages of 98 give a difference of 0, which is strict order for neither side.
  expect(stacked([99, 98, 98, 96, 95, 94])).toEqual([]);
  // Five levels for six lengths leave the 200 without one. The remaining averages do rise from the
  // price, so only the check for missing averages rejects this case.
  expect(stacked([101, 102, 103, 104, 105])).toEqual([]);
});

test('the background trend rests on 200 closed bars that are known', () => {
  // Identical bars make the averages plain numbers: 102 for the highs, 100 for the closes, 98 for
  // the lows.
  const closed = Array.from(
    { length: 200 },
    (_, i): Bar => ({ time: i * minute, o: 100, h: 102, l: 98, c: 100 }),
  );
  const directionAt = (price: number) => foundationAverageCue('1m', closed, price)?.direction;
  // A price equal to the High averages, 102, is not above them and stays neutral; a quarter point
  // more turns it bullish.
  expect([102.25, 102, 100, 97.75].map(directionAt)).toEqual([1, 0, 0, -1]);
  expect(foundationAverageCue('1m', closed.slice(1), 100)).toBeUndefined();
  const end = 200 * minute;
  // At this moment the last bar ends exactly and counts as closed. One millisecond earlier it is
  // left out, and 199 bars are too few.
  expect(tradeAverages200('1m', { closed }, 101, end)).toMatchObject({ sma: 100, ema: 100, unit: '1 min' });
  expect(tradeAverages200('1m', { closed }, 101, end - 1)).toBeUndefined();
  // A later bar changes the averages of the same list.
  closed.push({ time: end, o: 100, h: 502, l: 98, c: 100 });
  // The levels are cached by list, so this fails if the cache ignores the new bar. The simple
  // average of the highs is now (199 × 102 + 502) / 200 = 104, above the price of 102.25.
  expect(directionAt(102.25)).toBe(0);
});

test('an oversold unit says so only against 500 earlier readings', () => {
  const stretch = { samples: 500, state: 'exit' as const, score: -1, points: -4, threshold: -2, rsi: 31 };
  const falling = { ...row, key: 'last-1h', label: '1 h continu', direction: -1 };
  // The direction stays 0 even though the higher unit falls: its bias is mentioned, not voted.
  expect(stretchChoice({ ...row, stretch }, falling)).toMatchObject({
    direction: 0,
    speech: 'Sortie de survente sur 5 minutes. Écart -1 ATR. RSI 31,0. biais 1 h continu baissier.',
  });
  // One reading short of 500, the sentence shows the progress of the history and has no picture.
  const short = stretchChoice({ ...row, stretch: { samples: 499 } });
  expect(short).toMatchObject({ text: 'Survente SMA 20 · historique 499/500', visual: undefined });
});

test('the VWAP is told with the side of the price', () => {
  const say = (price?: number) => vwapForVoice(row, { name: 'VWAP', price: 100 }, price)?.text;
  expect(say(100)).toBe('VWAP sur 5 minutes, 100. Le dernier prix est sur la VWAP.');
  expect(say(99.5)).toMatch(/en dessous, de 0,5 points\.$/);
  // Without a price the side is left out, although the row has a reference of 100: the builder
  // does not fall back on it.
  expect(say()).toBe('VWAP sur 5 minutes, 100.');
});

test('a part of the report is ranked by its kind, else by its picture', () => {
  // SMA occurs twice, to show that a factor is listed once.
  const averages = (['SMA', 'EMA', 'SMA'] as const).map(family => ({ family, length: 20, price: 1 }));
  const visual = { frame: '1m', averages };
  const factorsOf = (part: object, liveKey?: string) => withArgumentFactors(part, liveKey, '5m').argument;
  expect(factorsOf({ visual })).toEqual({ factors: ['sma', 'ema'], frame: '1m' });
  expect(factorsOf({ visual, kind: 'averages' })?.factors).toEqual(['sma']);
  // The deferred picture is not called to find factors, so the list stays empty and the frame
  // comes from the unit key.
  expect(factorsOf({ visual: () => visual, key: 'unknown' })).toEqual({ factors: [], frame: '5m' });
  // A part that sums up is left unranked even when it has a picture.
  expect(factorsOf({ visual }, 'trade-call')).toBeUndefined();
  expect(factorsOf({ text: 'without a picture' })).toBeUndefined();
});
