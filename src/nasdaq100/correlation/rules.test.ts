/*
 * Checks the rules by which markets are compared, from the returns and the summary to the lines
 * over the chart, the choice of contracts, the relay's candles and the stored selection. The
 * prices are made up: walk builds candles from a list of returns and scales them by a share, so
 * the expected relation is known beforehand. Times are counted from a fixed start and handed in as
 * arguments, which lets a test stand one millisecond before or after a limit.
 */
import { describe, expect, test } from 'vitest';
import type { Contract } from '../../feeds/types';
import { aggregateComparisonMinutes } from '../../market-time/candles/relay-minutes';
import { minute } from '../../market-time/time/clock';
import { frames } from '../../market-time/time/frames';
import type { Bar } from '../../market-time/types';
import { colorBySelection, storedChoice } from './choice';
import { leadingOilContract, oilDeliveryMonth, selectComparisonContracts } from './comparison-contracts';
import { comparisonLines } from './comparison-lines';
import { comparisonPerformance, correlationLevel, returnCorrelation } from './returns';
import { summarizeCorrelations } from './summary';

const five = 5 * minute;
/**
 * It falls on a multiple of five minutes, which closedComparisonBar demands of the time of a bar.
 */
const start = Date.parse('2026-03-05T10:00-05:00');
const bar = (time: number, c: number): Bar => ({ time, o: c, h: c, l: c, c });

/** Candles of five minutes whose returns come from a list, `share` of them. */
function walk(returns: readonly number[], share = 1, price = 1000): Bar[] {
  let close = price;
  // The leading 0 gives a first candle at the unchanged price, so 30 returns make 31 candles. Each
  // close builds on the one before, which ties the result to the order of the map.
  return [0, ...returns].map((change, index) => bar(start + index * five, (close *= 1 + share * change)));
}
/**
 * No return exceeds 0.2 %, and they vary, since pearson gives nothing for a side that never moves.
 */
const wave = Array.from({ length: 30 }, (_, index) => Math.sin(index * 1.7) / 500);
/**
 * The moment the last candle closes is the earliest now at which it counts.
 */
const end = (bars: readonly Bar[]) => bars[bars.length - 1].time + five;

describe('the returns of two contracts', () => {
  const primary = walk(wave);
  const against = walk(wave, -0.5, 50);
  const now = end(primary);

  test('tell how closely they go together and which side the other one speaks for', () => {
    const reading = returnCorrelation(primary, against, now, 5)!;
    expect(reading).toMatchObject({ count: 30, horizon: 5, label: 'Corrélation négative très forte' });
    // Not exactly -1, because returns are compared as logarithms and half a return isn't quite
    // half its logarithm.
    expect(reading.r).toBeCloseTo(-1, 4);
    // The other contract did -0.5 times the last return and the negative r turns the sign back, so
    // the vote has the sign of that return.
    expect(reading.vote).toBe(Math.sign(wave[29]));
    expect(reading.divergence).toBe(false);
  });

  test('need 24 pairs without a gap, else only the moves are told', () => {
    const shorter = (count: number) => primary.slice(-count);
    // The first candle has no predecessor: 25 candles give 24 returns, just enough, and 24 give
    // 23.
    expect(returnCorrelation(shorter(25), against, now)).toMatchObject({ count: 24 });
    expect(returnCorrelation(shorter(24), against, now)).toBeUndefined();
    expect(comparisonPerformance(shorter(24), against, now)).toMatchObject({ count: 23, vote: 0 });
    // One candle out of the middle of 26 costs two returns, the one into the gap and the one out
    // of it: 23 of 25 are left.
    expect(returnCorrelation(shorter(26).toSpliced(10, 1), against, now)).toBeUndefined();
  });

  test('count only closed candles, and none once the last one is ten minutes old', () => {
    // One millisecond earlier the last candle is still open and drops out on both sides.
    expect(returnCorrelation(primary, against, now - 1)!.count).toBe(29);
    expect(returnCorrelation(primary, against, now + 10 * minute - 1)).toBeDefined();
    expect(returnCorrelation(primary, against, now + 10 * minute)).toBeUndefined();
    // Equal closes give only returns of zero, for which there is no correlation.
    const flat = primary.map(({ time }) => bar(time, 7));
    expect(returnCorrelation(primary, flat, now)).toBeUndefined();
  });

  test('a move against the relation is a divergence', () => {
    const turned = walk([...wave, -0.002]);
    const other = walk([...wave, 0.002]);
    // Over five minutes only the last return is the move. The 30 shared returns keep r positive,
    // so the vote is 1 while the main contract fell.
    expect(returnCorrelation(turned, other, end(turned), 5)).toMatchObject({ vote: 1, divergence: true });
  });

  test('the smallest move that counts is 0.03 %', () => {
    const voteOf = (move: number) =>
      returnCorrelation(walk([...wave, 0]), walk([...wave, move]), now + five, 5)!.vote;
    expect([voteOf(0.0003), voteOf(0.00029)]).toEqual([1, 0]);
  });

  // Rounded to steps of five, then held between 5 and 240: 12 / 5 = 2.4 becomes 2 steps, 12.5 / 5
  // = 2.5 becomes 3, and 1 rounds to 0 and is lifted to 5.
  test.each([
    [1, 5],
    [12, 10],
    [12.5, 15],
    [1440, 240],
  ])('a horizon of %d minutes is read over %i', (minutes, horizon) => {
    expect(returnCorrelation(primary, against, now, minutes)!.horizon).toBe(horizon);
  });

  // The sign only picks the word; the degree goes by the absolute value, and each lower bound
  // belongs to its degree.
  test.each([
    [undefined, 'Corrélation indisponible'],
    [-0.19, 'Aucune corrélation nette'],
    [0.2, 'Corrélation positive faible'],
    [-0.4, 'Corrélation négative modérée'],
    [0.9, 'Corrélation positive très forte'],
  ])('a correlation of %s reads %s', (r, label) => {
    expect(correlationLevel(r).label).toBe(label);
  });
});

test('a summary counts each market once and needs a clear lead for a side', () => {
  const primary = walk([...wave, 0]);
  const now = end(primary);
  // Each contract follows the main one through the wave and differs only in its last return, which
  // is its move over five minutes.
  const read = (...shares: [string, number][]) =>
    summarizeCorrelations(
      primary,
      shares.map(([label, last]) => ({ label, bars: walk([...wave, last]), contractName: `${label}H6` })),
      now,
      5,
    )!;
  const agreed = read(['MES', 0.0004], ['ES', -0.0004], ['MYM', 0.0005]);
  // ES is the same market as MES and comes later, so its opposite move has no say.
  expect(agreed.rows.map(({ label }) => label)).toEqual(['MES', 'MYM']);
  expect(agreed.direction).toBe(1);
  // The 31 observations are the 30 returns of the wave and the added one.
  expect(agreed.text).toMatch(
    /^Corrélations · appui haussier sur 5 min · ES \/ MES \(MESH6\) · Corrélation positive très forte · r \+1,00 · 31 observations · \+0,04\s% \| YM/,
  );
  expect(agreed.speech).toMatch(
    /haussier\. MES, échéance MESH6, ES et MES\. Corrélation positive très forte/,
  );
  // Two votes up against one down aren't a clear lead.
  expect(read(['MES', 0.0004], ['MYM', 0.0004], ['MGC', -0.0004]).direction).toBe(0);
  expect(summarizeCorrelations(primary, [], now, 5)).toBeUndefined();
});

describe('the lines over the chart', () => {
  const frame = (key: string) => frames.find(each => each.key === key);
  const peer = (label: string, bars: Bar[]) => ({ label, color: '#fff', bars });

  test('set out together from the first candle that all of them know', () => {
    const bars = [100, 110, 120, 130].map((c, index) => bar(start + index * five, c));
    const late = peer(
      'MES',
      [10, 11, 12].map((c, index) => bar(start + (index + 1) * five, c)),
    );
    const early = peer(
      'MYM',
      [40, 50, 60].map((c, index) => bar(start + index * five, c)),
    );
    // MGC knows only the first candle, which MES lacks: it gets no line and doesn't hold back the
    // others. They start at the second candle, at its close of 110, so MES going from 10 to 11
    // stands at 110 × 11 / 10 = 121.
    const lines = comparisonLines(bars, frame('5m'), [late, early, peer('MGC', [bar(start, 1)])], end(bars));
    expect(lines.map(({ label, points }) => [label, points])).toEqual([
      ['MES', [undefined, 110, 121, 132]],
      ['MYM', [undefined, 110, 132, undefined]],
    ]);
    // From 10 to 12 is a move of 0.2, whatever the price of the chart.
    expect(lines[0]).toMatchObject({ baseTime: start + five, move: expect.closeTo(0.2) });
    expect(comparisonLines(bars, undefined, [late], end(bars))).toEqual([]);
  });

  test('on seconds a minute serves once it is over, for a minute', () => {
    // These candles end between 55 and 130 seconds after the start, so both edges of the minute's
    // service lie inside.
    const bars = Array.from({ length: 16 }, (_, index) => bar(start + 50_000 + index * 5_000, 100));
    // The first minute is over at 60 seconds; the next one begins only at 180, so nothing takes
    // over when the first stops serving at 120.
    const minutes = [bar(start, 10), bar(start + 3 * minute, 11)];
    const [line] = comparisonLines(bars, frame('5s'), [peer('MES', minutes)], end(bars));
    const known = bars.filter((_, index) => line.points[index] !== undefined).map(({ time }) => time + 5_000);
    expect([known[0], known.at(-1)]).toEqual([start + minute, start + 2 * minute]);
  });
});

describe('the compared contracts', () => {
  const contract = (name: string, more: Partial<Contract> = {}): Contract => {
    // The root takes all but the last letter and digit: MNQU6 splits into MNQ and U6, and its id
    // ends in MNQ.U26.
    const [, root, expiry] = /^(\w+)([A-Z]\d)$/.exec(name)!;
    return {
      id: `CON.F.US.${root}.${expiry[0]}2${expiry[1]}`,
      name,
      symbolId: `F.US.${root}`,
      activeContract: true,
      tickSize: 0.25,
      tickValue: 1,
      ...more,
    };
  };
  const [nq, mnq, es, mes] = ['ENQU6', 'MNQU6', 'ESU6', 'MESU6'].map(name => contract(name));
  const labels = (contracts: Contract[], selected: string[]) =>
    selectComparisonContracts(contracts, selected, mnq, start).map(
      ({ label, contractName }) => `${label}=${contractName}`,
    );

  // MNQ is the shown contract, which rules out NQ. Of two labels for one market the first selected
  // wins, and a micro label falls back on the large contract when that alone is listed.
  test.each([
    [[nq, mnq, mes], ['NQ', 'MES'], ['MES=MESU6']],
    [[es, mes], ['MES', 'ES'], ['MES=MESU6']],
    [[es, mes], ['ES', 'MES'], ['ES=ESU6']],
    [[es], ['MES'], ['MES=ESU6']],
    [[{ ...mes, activeContract: false }], ['MES'], []],
    [[contract('CLX6')], ['MCL'], ['MCL=CLX6']],
  ])('are one of each market, never the shown one', (contracts, selected, expected) => {
    expect(labels(contracts, selected)).toEqual(expected);
  });

  test.each([
    ['2026-09-16T12:00Z', 'MCLV6'],
    ['2026-09-22T12:00Z', 'MCLX6'],
  ])('on %s crude oil is %s', (time, name) => {
    const listed = ['MCLZ6', 'MCLU6', 'MCLV6', 'MCLX6'].map(each => contract(each));
    expect(leadingOilContract(listed, 'MCL', Date.parse(time))?.name).toBe(name);
    // The September delivery alone gives nothing on either date.
    expect(leadingOilContract(listed.slice(1, 2), 'MCL', Date.parse(time))).toBeUndefined();
  });

  // Months are counted as year × 12 plus the month from 0, so December adds 11. The single digit 5
  // is read as 2025 when the year handed in is 2026.
  test.each([
    ['x', 'MCLZ5', 2025 * 12 + 11],
    ['CON.F.US.MCLE.Z2026', 'MCL', 2026 * 12 + 11],
    ['x', 'MCL', undefined],
  ])('the delivery of %s %s is read from its id or its name', (id, name, month) => {
    expect(oilDeliveryMonth({ id, name }, 2026)).toBe(month);
  });
});

test('candles of the relay need all their minutes', () => {
  // The closes run from 100 to 113: the candles of five end on 104 and 109, and the last four
  // minutes don't fill a third.
  const minutes = Array.from({ length: 14 }, (_, index) => bar(start + index * minute, 100 + index));
  const unit = frames.find(({ key }) => key === '5m')!;
  const read = (bars: Bar[], now: number) => aggregateComparisonMinutes(bars, unit, now).map(({ c }) => c);
  expect(read(minutes, start + 14 * minute)).toEqual([104, 109]);
  expect(read(minutes, start + 10 * minute - 1)).toEqual([104]);
  // Without the minute at index 7 the second candle is left out rather than built from four.
  expect(read(minutes.toSpliced(7, 1), start + 14 * minute)).toEqual([104]);
});

test('an old choice gets the micro contracts in front, and each contract its colour', () => {
  const choice = storedChoice({ selected: ['ES', 'ZN'], enabled: true });
  expect(choice).toEqual({ enabled: true, selected: ['MES', 'MYM', 'MGC', 'MCL', 'ES'] });
  // The number 1 isn't taken for true.
  expect(storedChoice({ selected: 'MES', enabled: 1 })).toMatchObject({ enabled: false });
  expect([...colorBySelection(['ZN', 'MYM', 'MES']).values()]).toEqual(['#ffae62', '#54e2ed', '#628fff']);
});
