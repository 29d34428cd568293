/*
 * Checks the volume calculations on hand-made bars and trades: the VWAP of a session and of a
 * single bar, the estimated and counted POC, the price mode and the running session profile. Most
 * bars are flat, so their typical price equals their close and the averages stay easy to follow.
 * Some cases change their bars or lists between reads, so the order of the steps matters.
 */
import { expect, test } from 'vitest';
import { minute } from '../time/clock';
import { frames } from '../time/frames';
import type { Bar } from '../types';
import { createSessionVolume } from './session-volume';
import {
  aggregatePriceMode,
  estimateSessionPoc,
  sessionVwap,
  timeframePoc,
  timeframeVwap,
} from './volume-levels';

const at = (text: string) => Date.parse(text);
const frame = (key: string) => frames.find(item => item.key === key)!;
const bar = (time: number, c: number, v: number, more: Partial<Bar> = {}): Bar => ({
  time,
  o: c,
  h: c,
  l: c,
  c,
  v,
  ...more,
});
const open = at('2024-03-07T18:00-05:00');

test('the session average begins at 18:00 and ends with the forming minute', () => {
  // The first two bars precede the 18:00 start. The minute without volume still adds a point,
  // repeating 10, and the closed 99 is left out because the forming bar has the same time.
  const closed = [
    bar(open - 90 * minute, 500, 9),
    bar(open - 30 * minute, 400, 9),
    bar(open, 10, 1),
    bar(open + minute, 30, 0),
    bar(open + 2 * minute, 20, 1),
    bar(open + 3 * minute, 99, 9),
  ];
  const current = bar(open + 3 * minute, 30, 2);
  const now = open + 3 * minute + 5000;
  const read = () => sessionVwap({ closed, current, revision: 0 }, now).map(point => point.price);
  // The last point is (10 + 20 + 2 × 30) / 4 = 22.5.
  expect(read()).toEqual([10, 10, 15, 22.5]);
  // Only the forming bar changes, so the cached closed totals still serve: (30 + 8 × 30) / 10 =
  // 27.
  current.v = 8;
  expect(read().at(-1)).toBe(27);
  expect(sessionVwap({ closed, current }, now).at(-1)?.availableAt).toBe(now);

  // On Saturday the line is Friday's; a list that grew in place is read again.
  const saturday = at('2024-03-09T12:00-05:00');
  expect(sessionVwap({ closed }, saturday)).toHaveLength(4);
  // Start and cutoff stay the same, so the length is what makes the cached line stale.
  closed.push(bar(open + 4 * minute, 10, 1));
  expect(sessionVwap({ closed }, saturday)).toHaveLength(5);
});

test("a bar's average uses only samples known at the cut-off", () => {
  const closed = [0, 1, 2, 3, 4, 5].map(index => bar(open + index * minute, index, 1));
  const read = (cutoff: number) =>
    timeframeVwap(frame('5m'), bar(open, 0, 1), { closed }, cutoff, 1).map(({ price }) => price);
  // The sample that starts at minute 2 ends exactly at the cutoff and still counts.
  expect(read(open + 3 * minute)).toEqual([0, 0.5, 1]);
  // With a late cutoff the bar's own end is the limit, which drops the sample at minute 5.
  expect(read(open + 60 * minute)).toEqual([0, 0.5, 1, 1.5, 2]);
  const trades = bar(open, 10, 4, {
    endTime: open + 700,
    volumeByPrice: new Map([
      [10, 3],
      [14, 1],
    ]),
  });
  // The trades alone give (3 × 10 + 14) / 4 = 11, so no series is needed.
  expect(timeframeVwap(frame('tick'), trades, undefined, open + 700, 1)).toEqual([
    { time: open, availableAt: open + 700, price: 11 },
  ]);
});

test('the most traded price: lowest of equals, estimated by spreading each range', () => {
  // A volume of 50 over the five ticks from 100 to 101 gives 10 each. The second bar has no
  // volume, so lastTime stays at the first.
  const closed = [bar(open, 100, 50, { h: 101 }), bar(open + minute, 90, 9, { v: 0 })];
  expect(estimateSessionPoc({ closed }, open, Infinity, 0.25)).toEqual({
    price: 100,
    volume: 10,
    firstTime: open,
    lastTime: open,
    estimated: true,
  });
  // This adds 8 / 6 to each tick from 100.75 to 102; the overlap at 100.75 and 101 now leads, and
  // the lower one wins.
  closed.push(bar(open + 2 * minute, 100.75, 8, { h: 102 }));
  expect(timeframePoc(frame('5m'), closed[0], { closed }, undefined, open + 5 * minute, 0.25)).toMatchObject({
    price: 100.75,
    sampleUnit: '1 min',
  });
  const volumeByPrice = new Map([
    [100.25, 3],
    [100, 3],
  ]);
  const traded = timeframePoc(
    frame('tick'),
    bar(open, 1, 6, { volumeByPrice }),
    undefined,
    undefined,
    open,
    0.25,
  );
  expect(traded).toEqual({ price: 100, volume: 3 });
  // Closes count whatever their volume, so 90 takes part and wins a three-way tie at one each.
  expect(aggregatePriceMode({ minutes: 30 }, closed[0], { closed }, undefined, open + 5 * minute)).toEqual({
    price: 90,
    count: 1,
    estimated: true,
    sampleUnit: 'clôt. 1 min',
  });
});

test('the session profile counts one open trading day and never goes back', () => {
  const volume = createSessionVolume(0.25);
  // 100.25 leads with 2 until the last trade brings 100 level, and the lower price takes over.
  for (const price of [100, 100.25, 100.25, 100]) volume.add(price, 1, open + 1000);
  // These three are ignored: a trade in the break, one of the previous trading day and one without
  // a valid volume.
  volume.add(90, 50, at('2024-03-07T17:30-05:00'));
  volume.add(90, 50, open - 3 * 60 * minute);
  volume.add(90, NaN, open);
  expect(volume.read(open + minute)).toEqual({ price: 100, volume: 2, firstTrade: open + 1000 });
  expect(volume.lastProfile()!.tradedTicks()).toEqual([400, 401]);

  const sunday = at('2024-03-10T18:00-04:00');
  // The new day hides the old profile from read at once, but its volumes are cleared only by the
  // next counted trade.
  expect(volume.read(sunday)).toBeUndefined();
  volume.add(101, 1, sunday);
  expect(volume.lastProfile()!.volumeAtTick(400)).toBe(0);
  expect(volume.read(sunday)?.price).toBe(101);
});
