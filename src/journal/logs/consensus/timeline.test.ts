/*
 * Feeds series of observations to a timeline and checks which proposals it lists, when they start
 * and end, and why. Prices, scopes and clock times are varied around the fixture's long trade,
 * with its entry at 21,800, stop at 21,780 and target at 21,840. The order of the observations
 * matters, as each one is judged against the proposal that the earlier ones left open. The last
 * test carries a row over into a new timeline, as after a restart.
 */
import { expect, test } from 'vitest';
import { minute } from '../../../market-time/time/clock';
import { outcomes } from '../../grades/scenario.fixture';
import { unpackReasons } from '../packed-reasons';
import type { ConsensusObservation } from '../types';
import { asOf, long, neutral, proposal, short, signalAt } from './proposals.fixture';
import { createConsensusTimeline } from './timeline';

function follow(observations: readonly ConsensusObservation[]) {
  // The wall clock stands still at 30 minutes, so in these tests time passes only through the
  // observations.
  const timeline = createConsensusTimeline({ instance: 'w', wallTime: () => asOf + 30 * minute });
  for (const observation of observations) timeline.observe(observation);
  return timeline;
}

/**
 * Gives times as offsets from `asOf`; an open proposal keeps its undefined end.
 */
const told = (observations: readonly ConsensusObservation[]) =>
  follow(observations)
    .list()
    .map(({ side, start, end, endReason }) => [side, start - asOf, end && end - asOf, endReason]);

test('a proposal keeps what it began with until something ends it', async () => {
  const reasons = () => [{ id: 'a', side: 1 as const, label: 'Structure' }];
  const timeline = follow([proposal(0), proposal(minute, { reasons }), proposal(2 * minute)]);
  // Three observations make one row. Its length runs to the last sight, 2 minutes, while
  // `reasonsAt` stays at the minute when the reasons came, not at the start.
  expect(timeline.list()).toMatchObject([
    {
      id: 'w:1',
      side: 1,
      grade: 'A+',
      orderType: 'limit',
      entry: 21_800,
      stop: 21_780,
      target: 21_840,
      start: asOf,
      lastSeen: asOf + 2 * minute,
      durationMs: 2 * minute,
      expiresAt: asOf + 30 * minute,
      reasonsAt: asOf + minute,
      sessionStart: asOf - 60 * minute,
    },
  ]);
  expect(await unpackReasons(await timeline.active!.packedReasons!, asOf + minute)).toEqual(reasons());

  // 21,810 lies between stop and target, so each case below ends the proposal only through what it
  // changes itself.
  const last = { ...proposal(3 * minute), price: 21_810 };
  // The end is dated by its cause where that is known: a stop by the time of the price, 10 ms
  // before the analysis, and an expiry by the planned 30 minutes, though it is noticed only at 40.
  const endings: [string, ConsensusObservation, number][] = [
    ['stop', { ...last, price: 21_780, priceTime: last.time - 10 }, 3 * minute - 10],
    ['target', { ...last, price: 21_840 }, 3 * minute],
    ['structure', { ...last, invalidatedSide: 1 }, 3 * minute],
    ['neutral', neutral(3 * minute), 3 * minute],
    ['expired', { ...proposal(40 * minute), price: undefined, observed: false }, 30 * minute],
  ];
  for (const [reason, observation, end] of endings)
    expect(told([proposal(0), proposal(minute), observation])).toEqual([[1, 0, end, reason]]);
  // The opposite side closes the long and opens the short at the same moment; the newest comes
  // first.
  expect(told([proposal(0), proposal(minute, { idea: short })])).toEqual([
    [-1, minute, undefined, undefined],
    [1, 0, minute, 'opposite'],
  ]);
});

test('a proposal keeps its first grade and levels, also when its past trades are counted later', () => {
  const uncounted = proposal(0, { sample: outcomes(0, 0) });
  // Without past trades the row opens as an indicative C+. The later samples neither raise its
  // grade nor open a second row.
  const [row] = follow([uncounted, proposal(1000), proposal(2000, { sample: outcomes(45, 100) })]).list();
  expect([row.grade, row.orderType, row.entry, row.start - asOf]).toEqual(['C+', 'indicative', 21_800, 0]);
});

test('a signal that has ended opens no other proposal until the consensus was neutral', () => {
  // 21,779 is below the stop, so the first proposal is over before the cases go on.
  const stopped = [proposal(0), proposal(minute, { price: 21_779 })];
  const again = proposal(2 * minute);
  const other = proposal(2 * minute, { evidence: signalAt(long, 21_795) });
  const count = (...observations: ConsensusObservation[]) => told([...stopped, ...observations]).length;
  // The same signal adds nothing, another signal opens a second row, and a neutral consensus at 90
  // seconds frees the first signal again.
  expect([count(again), count(other), count(neutral(90_000), again)]).toEqual([1, 2, 2]);
  // A price that has gone past the levels is no entry any more.
  expect(told([proposal(0, { price: 21_841 })])).toEqual([]);
});

test('what can’t be read pauses a proposal; a live clock set back does nothing, a replay that went back ends it', () => {
  // The analysis is 16 seconds old here, past the limit of 15; at exactly 15 seconds it still
  // counts.
  const stale = { ...proposal(0), time: asOf + 16_000 };
  expect(follow([proposal(0), stale]).paused).toBe(true);
  expect(follow([proposal(0), { ...stale, time: asOf + 15_000 }]).paused).toBe(false);
  expect(told([proposal(minute), proposal(minute - 20)])).toEqual([[1, minute, undefined, undefined]]);

  const scope = { instrument: 'MNQU5', mode: 'replay', session: 'r1' } as const;
  const replay = (after: number) => proposal(after, { scope });
  // Back at 0, the list shows only the proposal that starts there, not the one from minute 1,
  // which still lies ahead in the replay.
  expect(told([replay(minute), replay(2 * minute), replay(0)])).toEqual([[1, 0, undefined, undefined]]);
  // Once the replay has reached minute 3, the earlier proposal is listed again, ended at minute 2,
  // where it was last seen.
  expect(told([replay(minute), replay(2 * minute), replay(0), replay(3 * minute)])).toEqual([
    [1, 0, undefined, undefined],
    [1, minute, 2 * minute, 'interrupted'],
  ]);
});

test('stored proposals go on where they can; those that nobody followed have ended', () => {
  const [row] = follow([proposal(0)]).list();
  const restored = (after: number) => {
    const timeline = createConsensusTimeline({ wallTime: () => asOf + after });
    timeline.restore([row, 'noise']);
    timeline.observe(neutral(after));
    const [{ endReason, end }] = timeline.list();
    return [endReason, end! - asOf, timeline.owned().length];
  };
  // At 5 minutes the row is still running and the neutral consensus ends it. At 45 it had already
  // expired at 30, and that end counts. Either way the timeline now owns the changed row, so it
  // gets saved.
  expect(restored(5 * minute)).toEqual(['neutral', 5 * minute, 1]);
  expect(restored(45 * minute)).toEqual(['expired', 30 * minute, 1]);
  // Its signal is spent, as it would be in a window that stayed open.
  const timeline = createConsensusTimeline({ wallTime: () => asOf + 45 * minute });
  timeline.restore([row]);
  timeline.observe(proposal(45 * minute));
  expect(timeline.list()).toHaveLength(1);
});
