/*
 * Plays markets of a few handwritten bars to pin down how a position ends, what refuses or sizes
 * an entry, and how history, forming bars and unsound configurations are treated. The tables of
 * exits and of entries go through play, which puts a signal bar before the given rows so that the
 * entry falls on the open of the first row. Their expected prices and amounts follow from the
 * costs set there. The remaining tests call the run or the sizing directly, with bars of their
 * own.
 */
import { describe, expect, test } from 'vitest';
import { minute } from '../../market-time/time/clock';
import type { HistoryBar } from '../types';
import { configOf, ruleOf } from './config.fixture';
import { runBacktest } from './run';
import { testQuantity } from './sizing';
import type { BacktestConfig, CandleFilter } from './types';

/** 10:00 in New York. */
const ten = Date.parse('2026-03-03T15:00Z');
/**
 * Minute 0 is the entry bar, and minute -1 the bar that gives the signal.
 */
const at = (minutes: number) => ten + minutes * minute;

type Row = [o: number, h: number, l: number, c: number, more?: Partial<HistoryBar>];

/** Only a minute of 40 points is a signal. */
const wideBar = ruleOf({ type: 'bar-range', threshold: 40 });
/**
 * Reading the previous bar, it holds at the open that follows a bar whose high equals its low.
 */
const flatBar = ruleOf({ type: 'bar-range', threshold: 0, comparison: 'maximum', bar: 'previous' });
/**
 * Its range of 2 is too small for a signal, and it touches neither a stop nor a target 10 points
 * away.
 */
const quiet: Row = [100, 101, 99, 100];

/** A signal at 9:59, then the rows from 10:00 on. A short meets the same prices mirrored around 100. */
function play(rows: Row[], more: Partial<BacktestConfig> = {}) {
  // High and low trade places in the mirror: a high of 111 becomes a low of 89. One table of
  // prices can thus serve both sides.
  const mirror = (price: number) => 200 - price;
  // The first bar spans 90 to 130, exactly the 40 points that the signal needs. The rest of a row
  // is spread last, so it can override the time or add a contract or a break.
  const bars = [[110, 130, 90, 100] as Row, ...rows].map(([o, h, l, c, rest], index) => ({
    time: at(index - 1),
    ...(more.side === -1 ? { o: mirror(o), h: mirror(l), l: mirror(h), c: mirror(c) } : { o, h, l, c }),
    ...rest,
  }));
  // A long fills at 100.25, a tick above the open, so its target is 110.25 and sells at 110. That
  // is 9.75 points on 2 contracts at 2 per point, or 39, less fees of 2.54: the 36.46 of the first
  // case. The stop at 90.25 sells at 90 and gives -41 - 2.54 = -43.54.
  const costs = { quantity: 2, slippage: 1, fee: 1.27, stop: 10, target: 10 };
  return runBacktest(bars, configOf({ entry: [wideBar], ...costs, ...more }));
}

/**
 * Minute 602 is 10:02, the open of the third row.
 */
const day = { swing: false, cutoff: 602 };
const trailing = { atrFactor: 0.5, atrLength: 1, target: 0 };

describe.each([1, -1])('a position of side %i, entered a tick worse than 100', side => {
  // biome-ignore format: one case a line
  test.each<[reason: string, rows: Row[], config: Partial<BacktestConfig>, exit: number, minutes: number, net: number]>([
    ['Cible', [quiet, [100, 111, 95, 100]], {}, 110, 1, 36.46],
    ['Stop prioritaire · bougie ambiguë', [quiet, [100, 111, 90, 100]], {}, 90, 1, -43.54],
    ['Stop', [[100, 101, 90.25, 95]], {}, 90, 0, -43.54],
    ['Stop à l’ouverture', [quiet, [85, 111, 84, 100]], {}, 84.75, 1, -64.54],
    ['Cible à l’ouverture', [quiet, [115, 116, 89, 100]], {}, 114.75, 1, 55.46],
    ['Heure de fermeture', [quiet, quiet, [103, 120, 99, 100]], day, 102.75, 2, 7.46],
    ['Heure de fermeture', [[100, 103, 99, 102], [50, 51, 49, 50, { time: at(9) }]], day, 101.75, 1, 3.46],
    ['Heure de fermeture', [[100, 103, 99, 102]], day, 101.75, 1, 3.46],
    // Half a point ahead is still a loss after the fees.
    ['Durée maximale · perte', [quiet, quiet, [100.75, 101, 99, 100]], { loser: 2 * minute, winner: minute }, 100.5, 2, -1.54],
    ['Durée maximale · gain', [quiet, quiet, [101, 101, 99, 100]], { winner: minute }, 100.75, 2, -0.54],
    ['Condition de sortie', [quiet, [102, 102, 102, 102], [103, 120, 99, 100]], { exit: [flatBar] }, 102.75, 2, 7.46],
    ['Rollover du contrat', [quiet, [100, 103, 99, 102], [150, 151, 149, 150, { contractCode: 'NQ2026M' }]], {}, 101.75, 1, 3.46],
    ['Interruption de l’historique', [quiet, [50, 51, 49, 50, { historyBreak: true }]], {}, 99.75, 0, -4.54],
    ['Fin de la période lead month', [quiet], { endsAtRollover: true }, 99.75, 1, -4.54],
    ['Fin du test', [quiet, [50, 51, 49, 50]], { end: at(1) }, 99.75, 1, -4.54],
    // The stop waits for the flat bar, which by itself closes nothing.
    ['Stop', [[100, 101, 80, 95], [95, 95, 95, 95], [95, 96, 90, 95]], { exit: [flatBar], stopJoin: 'and' }, 90, 2, -43.54],
    // 108 less half a range of 2, from the next bar on: the bar that made it lay below.
    ['Stop', [quiet, [100, 108, 99, 108], [108, 108, 107.25, 107.5], [108, 109, 100, 101]], trailing, 106.75, 3, 23.46],
  ])('ends by "%s" (%#)', async (reason, rows, config, exit, minutes, net) => {
    const { trades, ambiguous } = await play(rows, { ...config, side });
    // Exits in the table are those of a long. A short has them reflected around 100, so 110
    // becomes 90, and its entry is 99.75. Matching an array also demands that there is exactly one
    // trade.
    expect(trades).toMatchObject([
      { entry: 100 + side / 4, entryTime: ten, reason, exit: 100 + side * (exit - 100), exitTime: at(minutes) },
    ]);
    expect(trades[0].net).toBeCloseTo(net);
    // The counter of the run must agree with the reason given to its single trade.
    expect(ambiguous).toBe(reason.includes('ambiguë') ? 1 : 0);
  });

  test('has the excursions of the bars that it outlived, and of its exit', async () => {
    const { trades } = await play(
      [
        [100, 104, 97, 100],
        [100, 111, 92, 100],
      ],
      { side },
    );
    // The first bar takes a long from 100.25 down to 97, hence -3.25. The second reaches the
    // target, so only its fill at 110 counts, hence 9.75; its low of 92 would have made -8.25.
    expect(trades).toMatchObject([{ mae: -3.25, mfe: 9.75 }]);
  });
});

/**
 * The window closes a millisecond after the fifth minute. An event at minute -5 therefore still
 * covers the entry at 10:00, and one at minute -6 doesn't.
 */
const news = (minutes: number, allow = false) => ({
  events: [{ kind: 'news' as const, time: at(minutes) }],
  eventPolicies: { news: { allow, before: 5, after: 5, cap: 1 } },
});
const filter = (threshold: number, more: Partial<CandleFilter> = {}): CandleFilter => ({
  frame: '1m',
  bar: 'previous',
  comparison: 'minimum',
  measure: 'points',
  threshold,
  ...more,
});

// The number is the quantity expected: 2 when the entry is untouched, 1 when it is cut, 0 when it
// is refused. The previous bar is the signal bar, with a range of 40, a change of -10 and a close
// at 25 % of its range. So minimum 40 and maximum 25 % are just met, while -10 misses a minimum of
// -9. A forming bar has only its open, and so a range of 0.
test.each<[string, Partial<BacktestConfig>, number, object?]>([
  ['a session over midnight', { sessions: [[1080, 601]] }, 2],
  ['the end of a session', { sessions: [[570, 600]] }, 0],
  ['the cut-off', { swing: false, cutoff: 600 }, 0],
  ['five minutes before a release', news(5), 0],
  ['five minutes after it', news(-5), 0],
  ['six minutes after it', news(-6), 2],
  ['a release with a cap', news(0, true), 1],
  [
    'a day of earnings',
    { ...news(0), events: [{ kind: 'news', time: at(-600), dateOnly: true, end: at(1) }] },
    0,
  ],
  ['the margin of one', { margin: 1000, capital: 1500 }, 1],
  ['the margin of none', { margin: 1000, capital: 900 }, 0],
  ['a range just met', { rangeFilter: filter(40) }, 2],
  ['a fall', { changeFilter: filter(-9) }, 0, { changeBlocked: { threshold: 1 } }],
  [
    'a quarter of the range',
    { lastRangeFilter: filter(25, { measure: 'percent', comparison: 'maximum' }) },
    2,
  ],
  ['the forming bar, at its open', { rangeFilter: filter(1, { bar: 'current' }) }, 0],
  ['no usual range yet', { volatilityFilter: filter(1) }, 0, { volatilityBlocked: { unavailable: 1 } }],
  [
    'no bias yet',
    { biasSelection: { '1h': ['mixed'] }, biasFrames: ['1m'] },
    0,
    { biasBlocked: { unavailable: 1 } },
  ],
])('an entry under %s', async (_, config, quantity, counts = {}) => {
  const result = await play([quiet], config);
  expect(result.trades[0]?.quantity ?? 0).toBe(quantity);
  // A refused signal is still eligible, so exactly one of the trade and the blocked counter
  // accounts for it.
  expect(result).toMatchObject({ eligible: 1, blocked: quantity ? 0 : 1, ...counts });
});

test('a scaled size follows the balance up to the maximum', () => {
  // A contract at 20,000 with 2 per point is worth 40,000. Four times 35,000 pays for 3.5, rounded
  // down to 3; four times 90,000 pays for 9, held to the maximum of 5.
  const config = configOf({ scale: true, leverage: 4, maximum: 5 });
  expect([0, 35_000, 90_000].map(equity => testQuantity(20_000, equity, config))).toEqual([0, 3, 5]);
});

test('a new contract forgets the history of the old one', async () => {
  const bars = Array.from({ length: 8 }, (_, index) => ({ time: at(index), o: 1, h: 1, l: 1, c: 1 }));
  const config = configOf({ entry: [ruleOf({ length: 2 })] });
  const rolled = bars.map((bar, index) => ({ ...bar, contractCode: index < 4 ? 'NQ2026H' : 'NQ2026M' }));
  // A rule of length 2 lacks data on the first two bars. The change of contract at bar 4 starts
  // that wait again, so 2 becomes 4.
  expect([(await runBacktest(bars, config)).missing, (await runBacktest(rolled, config)).missing]).toEqual([
    2, 4,
  ]);
});

test('a rule on the forming bar fires once while it holds, and fills at its own trade', async () => {
  // All seven trades fall within one minute and form a single bar that opens at 100. The change
  // reaches 2 at index 2, which enters at 102; the target of 103 is passed at the next trade,
  // which fills at 104. The rule still holds there, so nothing fires until 101 releases it and the
  // last trade meets it again.
  const prices = [100, 101, 102, 104, 104, 101, 102];
  const ticks = prices.map((c, index) => ({ time: ten + index, o: c, h: c, l: c, c, v: 1 }));
  const entry = [ruleOf({ type: 'bar-change', bar: 'current', threshold: 2 })];
  const { trades } = await runBacktest(ticks, configOf({ resolution: 0, entry, target: 1 }));
  expect(trades.map(({ entryIndex, entry, exit }) => [entryIndex, entry, exit])).toEqual([
    [2, 102, 104],
    [6, 102, 102],
  ]);
});

test.each<[Partial<BacktestConfig>, string]>([
  [{ biasEntryEnabled: true, biasSelection: { '5m': ['bear-weak'] } }, 'Coche un biais directionnel'],
  [{ target: 5, targetJoin: 'and' }, 'Ajoute une condition de sortie pour utiliser le mode ET.'],
  [{ rangeFilter: filter(-1) }, 'Vérifie le seuil de la volatilité.'],
  [{ entry: [ruleOf({ frame: '100t' })] }, 'Unité 100t indisponible avec cette source d’exécution.'],
  [{ biasStrengths: { '5s': ['strong'] } }, 's indisponible avec cette source d’exécution.'],
  [{ entry: [] }, 'Ajoute une condition d’entrée.'],
])('a configuration is refused before any bar: %j', async (config, message) => {
  // With no bars at all, the failure can only come from the check of the configuration. The text
  // need only be contained in the message.
  await expect(runBacktest([], configOf(config))).rejects.toThrow(message);
});
