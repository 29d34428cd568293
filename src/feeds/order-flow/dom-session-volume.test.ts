/*
 * Exercises the volume profile of a trading session, built from captured trades and from history
 * bars that fill the stretches without capture. Trades go in through add; the holes come out
 * through nextGap and go back with their bars through finishGap; lastProfile shows both together.
 * Times are passed in as arguments, which lets a test jump from one session to the next. The last
 * test covers loadDomVolumeGap alone, with a mocked history request.
 */
import { describe, expect, test, vi } from 'vitest';
import { newYorkTime } from '../../../desk/clock';
import type { HistoryRequest } from '../history-request';
import type { VolumeSnapshot } from '../types';
import { ZirivezError } from '../zirivez/zirivez-rest';
import { createDomSessionVolume, loadDomVolumeGap } from './dom-session-volume';

const at = (clock: string, ms = 0) => newYorkTime(`2026-03-06T${clock}`) + ms;
/**
 * The session of 6 March begins on the evening before, at 18:00 in New York.
 */
const open = newYorkTime('2026-03-05T18:00');
const clockOf = (time: number) =>
  new Date(time).toLocaleTimeString('en-GB', { timeZone: 'America/New_York' });

/** The gaps in the order in which they are filled, as New York times. */
function takeGaps(volume: ReturnType<typeof createDomSessionVolume>): string[] {
  const gaps: string[] = [];
  for (let gap = volume.nextGap(); gap; gap = volume.nextGap()) {
    gaps.push(`${clockOf(gap.from)}-${clockOf(gap.to)}`);
    // Finishing with no bars moves on to the next gap without adding volume.
    volume.finishGap(gap, []);
  }
  return gaps;
}

test('what no trade was captured for is queued: before a late start and around a cut', () => {
  const volume = createDomSessionVolume(0.25, undefined, at('09:30'));
  volume.start(at('09:30'));
  expect(takeGaps(volume)).toEqual([
    '18:00:00-22:00:00',
    '22:00:00-02:00:00',
    '02:00:00-06:00:00',
    '06:00:00-09:30:00',
  ]);
  expect(volume.add(100, 2, at('10:59', 59_900))).toBe(true);
  volume.stop();
  volume.start(at('11:05', 500));
  // The hole runs from the second after the last trade, 10:59:59.9, not from the call of stop,
  // which is given no time.
  expect(takeGaps(volume)).toEqual(['11:00:00-11:05:00']);
  // A trade told again after the reconnection is counted already.
  expect([volume.add(100, 2, at('10:59', 59_900)), volume.add(100, 3, at('11:05', 700))]).toEqual([
    false,
    true,
  ]);
  expect(volume.lastProfile(at('11:06'))?.volumeAtTick(400)).toBe(5);
});

test('a session captured from its first second is whole; the next one begins anew', () => {
  const volume = createDomSessionVolume(0.25, undefined, open);
  volume.start(open + 400);
  volume.add(100, 1, open + 500);
  expect(volume.lastProfile(at('03:00'))).toMatchObject({ partial: false, estimated: false, poc: 100 });
  // 17:30 lies in the pause between two sessions: the trade is refused, yet the profile of the
  // ended session can still be read.
  expect(volume.add(100, 1, at('17:30'))).toBe(false);
  expect(volume.lastProfile(at('17:30'))?.volumeAtTick(400)).toBe(1);
  // 6 March is a Friday, so the next session opens on Sunday evening.
  volume.add(101, 4, newYorkTime('2026-03-08T18:00') + 10);
  expect(volume.lastProfile(newYorkTime('2026-03-08T18:01'))?.tradedTicks()).toEqual([404]);
});

test('the bars of a gap are spread over their range, and only those inside it', () => {
  const volume = createDomSessionVolume(0.25, undefined, at('09:30'));
  volume.start(at('09:30'));
  const bar = { o: 100, c: 101, l: 100, h: 101, v: 100 };
  volume.finishGap(volume.nextGap()!, [
    { ...bar, time: open },
    { ...bar, time: open - 1000 },
    { ...bar, time: open + 1000, v: 0 },
  ]);
  volume.add(101, 7, at('09:31'));
  const profile = volume.lastProfile(at('09:32'))!;
  // Prices 100 to 101 are ticks 400 to 404, so a volume of 100 gives 20 to each of the five, and
  // the 7 captured at 101 make 27. The bar one second before the gap and the one without volume
  // leave no trace.
  expect([399, 400, 402, 404, 405].map(profile.volumeAtTick)).toEqual([0, 20, 20, 27, 0]);
  expect([profile.estimatedAtTick(404), profile.poc, profile.firstTrade]).toEqual([true, 101, open]);
  expect(volume.lastProfile(at('09:32'), { includeEstimates: false })?.tradedTicks()).toEqual([404]);
});

describe('a stored capture', () => {
  const stored: VolumeSnapshot = {
    tickSize: 0.25,
    sessionStart: open,
    firstTrade: at('09:30', 250),
    lastTrade: at('10:15', 7250),
    levels: [[400, 12], ['x', 3] as unknown as [number, number], [401, -1]],
  };

  test('is continued where it ended', () => {
    const volume = createDomSessionVolume(0.25, stored, at('10:20'));
    volume.start(at('10:20', 500));
    expect(takeGaps(volume).slice(-2)).toEqual(['06:00:00-09:30:00', '10:15:08-10:20:00']);
    expect(volume.add(100, 1, at('10:15', 7250))).toBe(false);
    volume.add(100, 1, at('10:21'));
    // Only the sound stored level survives, 12 + 1 = 13, and firstTrade stays that of the stored
    // capture.
    expect(volume.snapshot()).toEqual({ ...stored, lastTrade: at('10:21'), levels: [[400, 13]] });
  });

  test.each([
    ['of another session', { sessionStart: open - 86_400_000 }],
    ['of another price grid', { tickSize: 0.5 }],
    ['from the future', { lastTrade: at('10:21') }],
    ['without a usable level', { levels: [[400, 0]] }],
    ['that is damaged', { levels: undefined }],
  ])('%s is not', (_, change) => {
    const volume = createDomSessionVolume(0.25, { ...stored, ...change }, at('10:20'));
    expect([volume.lastProfile(at('10:20')), volume.nextGap()]).toEqual([undefined, undefined]);
  });
});

test('a gap is read by the second, else by the minute; a busy service is not asked again', async () => {
  const gap = { from: at('09:30', 30_000), to: at('09:33') };
  const row = { o: 1, h: 1, l: 1, c: 1, v: 5 };
  const retrieve = vi.fn(async ({ unit }: HistoryRequest) => {
    if (unit === 1) throw new ZirivezError('', 500);
    const times = [at('09:30'), at('09:31'), at('09:33')];
    return { bars: times.map(time => ({ ...row, t: new Date(time).toISOString() })) };
  });
  // The minute of 09:30 begins before the gap does, at 09:30:30, and that of 09:33 begins at its
  // end, so only 09:31 is kept.
  expect((await loadDomVolumeGap(gap, retrieve)).map(({ time }) => time)).toEqual([at('09:31')]);
  expect(retrieve.mock.calls.map(([{ unit, startTime }]) => [unit, Date.parse(startTime)])).toEqual([
    [1, gap.from],
    [2, at('09:31')],
  ]);
  retrieve.mockRejectedValue(new ZirivezError('', 429));
  await expect(loadDomVolumeGap(gap, retrieve)).rejects.toMatchObject({ status: 429 });
  // The mock still counts the two calls above: status 429 ends the reading after one request,
  // without a try by the minute.
  expect(retrieve).toHaveBeenCalledTimes(3);
});
