/*
 * Drives the playback through a fixture with generated bars and checks its clock, steps, streaming
 * and change of instrument; the last test takes the start consent by itself. Frames are given by
 * hand with their times, so no test waits for real playback.
 */
import { expect, test, vi } from 'vitest';
import { hour, minute } from '../../market-time/time/clock';
import { placeReplayOrder } from '../../trading/simulated/orders';
import { applyReplayBracket } from '../account/protection/brackets';
import { replayOrderQuote } from '../account/quote';
import { replayOf } from '../data/replay.fixture';
import { playerOf } from './player.fixture';
import { progressText } from './progress';
import { createStartConsent } from './start-consent';
import { walkedSeconds } from './tape.fixture';

const start = Date.parse('2026-03-05T14:30Z');
/**
 * The hour before the start serves as history. The 20 minutes after it make 20 × 60 = 1200 bars,
 * the total that the stream test expects.
 */
const seconds = walkedSeconds(start - hour, start + 20 * minute);

test('the clock runs with the frames that were shown, and not while the page was hidden', () => {
  const { playback, frame } = playerOf(replayOf(seconds, start));
  playback.togglePlay();
  const clocks = [5000, 5100, 10 * minute, 10 * minute + 100].map(time => {
    frame(time);
    return playback.head()!.clock - (start - 1);
  });
  // The first frame only sets the base. The next, 100 ms later, moves the clock by 1000 ms, so the
  // fixture plays at tenfold speed. The gap up to ten minutes exceeds the longest one allowed and
  // counts as 0.
  expect(clocks).toEqual([0, 1000, 1000, 2000]);
  // The clock stands at start + 1999, which has passed the bars at start and start + 1000.
  expect(playback.head()!.index).toBe(2);
});

test('a restart keeps the unit that the trader has chosen since', () => {
  const { playback, chart, state } = playerOf(replayOf(seconds, start));
  playback.moveByBar(1);
  chart.unit = '1m';
  playback.restart();
  expect([chart.unit, state().revealed]).toEqual(['1m', 0]);
});

test('a step back never hides the first bar of a file', () => {
  const { playback, state } = playerOf(replayOf(seconds, start, { local: true }));
  playback.moveByBar(1);
  // `firstIndex` is 1 for a local replay: a step back that would reach 0 ends on the first bar,
  // and from there a further one does nothing.
  for (const _ of [1, 2]) playback.moveByBar(-1);
  expect([state().revealed, state().last?.time]).toEqual([1, start]);
});

test('a streamed replay waits for its next block, goes on without a jump and tells of a failure', async () => {
  const blocks: { resolve(added: boolean): void; reject(error: Error): void }[] = [];
  // All 1200 bars are in the data from the outset; it is `end` that holds the clock at start +
  // 2000 until the test raises it.
  const buffer = {
    done: false,
    loading: false,
    end: start + 2000,
    next: () => new Promise<boolean>((resolve, reject) => blocks.push({ resolve, reject })),
  };
  const { playback, frame } = playerOf(
    replayOf(seconds, start, { provider: 'ibkr', executionPeriod: 1000, buffer }),
  );
  // The playback changes this object in place until other data is loaded, so the reference stays
  // current.
  const head = playback.head()!;
  playback.togglePlay();
  for (const time of [0, 1000]) frame(time);
  expect(progressText(head)).toMatch(
    /2 \/ 1200 bougies de 1 s chargées .* En attente du prochain bloc IBKR…/,
  );

  buffer.end += 3000;
  blocks[0].resolve(true);
  await vi.waitFor(() => expect(blocks).toHaveLength(2));
  frame(1900);
  // Waiting at the limit stopped the frame clock, so the frame at 1900 counts from itself and adds
  // nothing. Otherwise the 900 ms of waiting would be played as 9000.
  expect(head.clock).toBe(start + 2000);
  blocks[1].reject(new Error('Relais arrêté.'));
  await vi.waitFor(() => expect(progressText(head)).toContain('interrompu. Relais arrêté.'));
  frame(2900);
  // The frame adds 1000 × 10 ms, cut off at the new end, start + 5000. After the failure no more
  // bars are expected, so the playback halts there instead of waiting.
  expect(head).toMatchObject({ playing: false, clock: start + 5000 });
});

test('another instrument keeps no order of a minute that it has not revealed', () => {
  const minutes = walkedSeconds(start - hour, start + hour, minute);
  const other = replayOf(minutes, start, { provider: 'ibkr', executionPeriod: minute });
  const { playback, state } = playerOf(replayOf(seconds, start));
  playback.moveByBar(1);
  for (const _ of [1, 2]) playback.step();
  const order = (id: number, placedAt: number) =>
    ({ id, placedAt, side: 'buy', type: 'market', quantity: 1, amendments: [] as [] }) as const;
  playback.switchTo(other, {
    ...state(),
    orders: [order(1, start + 4 * minute), order(2, start + 5 * minute)],
  });
  // Five whole minutes have passed at the switch and the sixth is running. The order at minute 4
  // lies in the fifth bar, which is revealed; the one at minute 5 lies in the sixth, which is not,
  // and is dropped.
  expect([state().revealed, state().orders.map(({ id }) => id)]).toEqual([5, [1]]);
});

test('a replay that starts inside a minute keeps what was set before its first bar, and only that', () => {
  const minutes = walkedSeconds(start - hour, start + hour, minute);
  // The first bar's minute opens 15 s before this start, so the bar's own time is earlier than the
  // replay's.
  const early = { ...replayOf(minutes, start, { executionPeriod: minute }), start: start + 15_000 };
  const { playback, state } = playerOf(early);
  const act = () => {
    applyReplayBracket(state(), { enabled: true, average: true, levels: [] });
    placeReplayOrder(
      state().orders,
      { side: 'buy', type: 'limit', limit: 1, quantity: 1 },
      replayOrderQuote(state()),
    );
  };
  const kept = () => [state().revealed, state().bracketSettings.enabled, state().orders.length];
  act();
  for (const _ of [1, 2]) playback.step();
  act();
  playback.moveByBar(-1, '1m');
  // The second order was placed with two bars shown. Going back to one drops it and keeps the
  // order from before the first bar.
  expect(kept()).toEqual([1, true, 1]);
  act();
  playback.moveByBar(-1, '1m');
  // The order added at one bar goes when that bar is hidden, while the first survives even with
  // none revealed.
  expect(kept()).toEqual([0, true, 1]);
});

test('the trader is asked again only about what has come up since his yes', async () => {
  const lines = ['stop local'];
  const ask = vi.fn().mockResolvedValueOnce(true).mockResolvedValueOnce(false);
  // A copy is returned, so the later push cannot alter a list that the consent may have kept.
  const { mayStart } = createStartConsent({ unwatched: () => [...lines], ask });
  expect([await mayStart(), await mayStart()]).toEqual([true, true]);
  lines.push('limite de perte');
  expect(await mayStart()).toBe(false);
  // Three calls but two questions: the second call found nothing new to ask about.
  expect(ask).toHaveBeenCalledTimes(2);
});
