import type { TradeIdeaSnapshot } from '../../journal/review/types';
import { frameDuration } from '../../journal/unit-window';
import { firstBarFrom, mergeBars } from '../../market-time/candles/bars';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { type FrameStudy, frameStudy } from './frame-study';

const mostBars = 20_000;

/** Bars of a longer unit, each from all of its minutes; one with a missing minute is left out. */
export function aggregateMinutes(minutes: readonly Bar[], interval: number): Bar[] {
  const bars: Bar[] = [];
  let open: Bar | undefined;
  let next = 0;
  for (const { time, o, h, l, c, v = 0 } of minutes) {
    if (time % interval === 0) open = { time, endTime: time + interval, o, h, l, c, v };
    else if (open && time === next) {
      open.h = Math.max(open.h, h);
      open.l = Math.min(open.l, l);
      open.c = c;
      open.v! += v;
    } else open = undefined;
    next = time + minute;
    if (open?.endTime === next) {
      bars.push(open);
      open = undefined;
    }
  }
  return bars;
}

/** The studies of one market's units, each kept until its bars change. */
export function createUnitStudies() {
  const known = new Map<string, { inputs: readonly unknown[]; study: FrameStudy }>();

  return function marketFrame(
    key: string,
    sourceFor: TradeIdeaSnapshot['sourceFor'],
    now: number,
  ): FrameStudy {
    const { closed, indicatorHistory, sessionMinutes, revision } = sourceFor(key) ?? {};
    const interval = frameDuration(key)!;
    const cutoff = Math.floor(now / interval) * interval;
    const minutes = key === '1m' ? undefined : marketFrame('1m', sourceFor, now).bars;
    // Of the minutes only those before the unit's last close count: a longer unit isn't read again each minute.
    const base = minutes && [
      minutes[firstBarFrom(minutes, cutoff) - 1]?.time,
      minutes.length < mostBars && minutes[0]?.time,
    ];
    const session = minutes ? undefined : sessionMinutes;
    // Lists change in place, and a replay's are cut anew for each pass.
    const told = [indicatorHistory, session, closed].flatMap(list => [
      list?.length,
      list?.[0]?.time,
      list?.at(-1),
    ]);
    const inputs = [cutoff, revision, ...told, ...(base ?? [])];
    const before = known.get(key);
    if (before?.inputs.every((input, place) => input === inputs[place])) return before.study;

    const merged = [indicatorHistory, session, closed].reduce<readonly Bar[]>(
      (bars, list) => (list?.length ? mergeBars(bars, list, mostBars) : bars),
      minutes ? aggregateMinutes(minutes, interval) : [],
    );
    const study = frameStudy(key, merged.slice(0, firstBarFrom(merged, cutoff - interval + 1)), interval);
    known.set(key, { inputs, study });
    return study;
  };
}
