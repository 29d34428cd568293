/*
 * Finds returns of a five-minute trend to its short averages and VWAPs. Minutes are grouped into
 * buckets placed in their day and session, and the levels are worked out as they stood before each
 * bucket, so that a bucket is never tested against a level it helped to form. One walk over the
 * buckets then checks trend, distance and touch. It goes through the older buckets too, since
 * their touches hold back later ones, but reports just the last closed bucket and the running one.
 */
import { firstBarFrom } from '../../market-time/candles/bars';
import { emaStep, smaSeries } from '../../market-time/indicators/averages';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { type Bucket, bucket, isClosedFact, minuteBuckets, smoothedAtrs } from './minutes';
import type { DetectorOptions, NqStudyPattern } from './types';

const minuteLimit = 10_000;
const leastBuckets = 50;
const coolDown = 3 * bucket;

interface PlacedBucket extends Bucket {
  dayStart: number;
  sessionStart: number;
}

function placedBuckets(bars: readonly Bar[], { now, sessionAt, dayAt }: DetectorOptions): PlacedBucket[] {
  const currentMinute = Math.floor(now / minute) * minute;
  const end = firstBarFrom(bars, currentMinute);
  // Of neighbours with the same time the last one stays. Unusable bars go first, so they can't
  // displace a usable one.
  const minutes = bars
    .slice(Math.max(0, end - minuteLimit), end)
    .filter(bar => isClosedFact(bar, minute))
    .filter((bar, index, kept) => kept[index + 1]?.time !== bar.time);
  return minuteBuckets(minutes).flatMap(({ time, o, h, l, c, samples }) => {
    const session = sessionAt(time);
    const dayStart = dayAt(time);
    // A closed bucket needs five minutes, the running one those that have ended: at 10:03:20 the
    // 10:00 bucket needs three.
    const isWhole = samples.length === Math.min(bucket, currentMinute - time) / minute;
    if (!isWhole || !session || time + bucket > session.end || !(dayStart <= time)) return [];
    return { time, o, h, l, c, samples, dayStart, sessionStart: session.start };
  });
}

function emas(buckets: readonly Bar[], length: number): number[] {
  let ema = buckets[0].c;
  return buckets.map(({ c }) => (ema = emaStep(ema, c, length)));
}

/** The VWAP at the start of each bucket; after a hole or an unknown volume there is none until the next anchor. */
function vwapsBefore(buckets: readonly PlacedBucket[], anchor: 'dayStart' | 'sessionStart') {
  // NaN equals nothing, so there is no VWAP until a bucket starts exactly on its anchor.
  let sum = { anchor: NaN, expected: NaN, volume: 0, value: 0 };
  return buckets.map(({ time, samples, [anchor]: start }) => {
    if (time === start) sum = { anchor: start, expected: time, volume: 0, value: 0 };
    if (sum.anchor !== start || sum.expected !== time) return undefined;
    // Taken before this bucket's own minutes are added; the anchor bucket itself therefore has
    // none.
    const level = sum.volume ? sum.value / sum.volume : undefined;
    for (const { h, l, c, v = NaN } of samples) {
      // Leaves `expected` where it was, so the following buckets fail the check above until a new
      // anchor. This bucket's level came from earlier volume and still holds.
      if (!Number.isFinite(v) || v < 0) return level;
      sum.volume += v;
      sum.value += (v * (h + l + c)) / 3;
    }
    sum.expected = time + bucket;
    return level;
  });
}

/** The returns of a five-minute trend to its short averages, in the last closed bucket and in the running one. */
export function readNqStudyPullbacks(bars: readonly Bar[], options: DetectorOptions): NqStudyPattern[] {
  const { now, atr5mAt } = options;
  const buckets = placedBuckets(bars, options);
  if (buckets.length <= leastBuckets) return [];
  const running = Math.floor(now / bucket) * bucket;
  const [fast, slow, atrs] = [emas(buckets, 20), emas(buckets, 50), smoothedAtrs(buckets)];
  // The leading null shifts the averages by one place, so that index 50 holds the value after
  // bucket 49. The VWAPs are already those before the bucket.
  const levelsBefore = Object.entries({
    'EMA 9': [null, ...emas(buckets, 9)],
    'EMA 10': [null, ...emas(buckets, 10)],
    'SMA 9': [null, ...smaSeries(buckets, 9)],
    'SMA 10': [null, ...smaSeries(buckets, 10)],
    'VWAP Globex': vwapsBefore(buckets, 'dayStart'),
    'VWAP du segment': vwapsBefore(buckets, 'sessionStart'),
  });
  const events: NqStudyPattern[] = [];
  const touched = new Map<string, number>();
  for (let index = leastBuckets; index < buckets.length; index++) {
    const { time, o, c, samples, dayStart } = buckets[index];
    const atr = atr5mAt(time) || atrs[index - 1];
    const earlier = buckets[index - 4];
    // Asks for four unbroken buckets before this one, within the same day.
    if (!atr || earlier.time !== time - 4 * bucket || earlier.dayStart !== dayStart) continue;
    const side = Math.sign(fast[index - 1] - fast[index - 4]);
    // The fast average must be ahead of the slow one in the direction in which it moved, by more
    // than a twentieth of the ATR. A flat average has side 0 and stops here too.
    if ((fast[index - 1] - slow[index - 1]) * side <= 0.05 * atr) continue;
    for (const [variant, { [index]: level }] of levelsBefore) {
      // Price must come from the trend's side: with an ATR of 20, the previous close lies at least
      // 5 points from the level, and the open isn't past it.
      if (!level || (buckets[index - 1].c - level) * side < 0.25 * atr || (o - level) * side < 0) continue;
      const trigger = samples.find(({ h, l }) => (side > 0 ? l <= level : h >= level));
      // A touch in the 10:00 bucket silences those of 10:05 and 10:10; one at 10:15 counts again.
      if (!trigger || time - (touched.get(variant + side) ?? -Infinity) < coolDown) continue;
      touched.set(variant + side, time);
      if (time < running - bucket) continue;
      const event = { setup: 'Repli', variant, side, level, triggerTime: trigger.time } as const;
      if (time === running) events.push({ ...event, state: 'testing' });
      else if ((c - level) * side > 0)
        events.push({ ...event, state: 'confirmed', signalTime: time + bucket });
      else events.push({ ...event, state: 'rejected' });
    }
  }
  return events.sort((a, b) => b.triggerTime - a.triggerTime);
}
