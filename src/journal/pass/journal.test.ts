/*
 * Runs the journal on generated markets and checks what a whole pass promises: nothing read from
 * the future, a plan for each quote card, when to forget, how long a reading may be given out, and
 * that a failing view stops no other. Each test builds its own journal, whose `run` does a full
 * panel pass, so `latest` has something to give only after the first run.
 */
import { expect, test, vi } from 'vitest';
import type { MarketState } from '../../feeds/types';
import { minute } from '../../market-time/time/clock';
import { biasOrder } from './bias-chain';
import { testJournal, testMarket } from './market.fixture';
import type { JournalPass } from './record';

const now = Date.parse('2026-03-05T10:37:20-05:00');

test('a replay reads nothing of its future', () => {
  const read = (future: boolean) => {
    const market = testMarket(now, { replay: true, future });
    const { journal, run } = testJournal(() => market);
    run();
    const { units, bias, session, context } = journal.latest(market, now)!;
    const { range, extension, foundation } = context;
    return { rows: units.rows, plan: bias.plan, session, range, extension, foundation };
  };
  const past = read(false);
  // Nine units with bars show that the comparison below isn't one of two empty readings.
  expect(past.rows.filter(({ bar }) => bar)).toHaveLength(9);
  expect(past.plan).toMatchObject({ label: expect.any(String), direction: expect.any(Number) });
  // `future` only adds later bars to the closed ones, so a pass that used one of them could give
  // another text here.
  expect(JSON.stringify(read(true))).toBe(JSON.stringify(past));
});

test('the quote cards get the bias of their horizon, the selected one with everything that adjusts it', () => {
  const market = testMarket(now, { replay: true });
  const { journal, run } = testJournal(() => market);
  journal.adjust(biasOrder.options, 'options', plan => ({ ...plan, label: 'Ajusté' }));
  // A step that throws must not cost the other adjustments: the label from the `options` step is
  // still expected below.
  journal.adjust(biasOrder.study, 'broken', () => {
    throw new Error('broken');
  });
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { planOf } = run();
  const selected = ['5m', '15m', 'last-1h', 'tick'].map(unit => planOf!(unit)?.selected);
  // `testChoices` has the horizon `15m`, so only that card is selected; `tick` leads no horizon
  // and gets no plan.
  expect(selected).toEqual([false, true, false, undefined]);
  expect(planOf!('15m')!.label).toBe('Ajusté');
  expect(planOf!('5m')!.consensus!.units.length).toBeGreaterThan(3);
});

test('only another market or a replay that went back makes the journal forget', () => {
  let market: MarketState = testMarket(now, { replay: true });
  const { journal, run } = testJournal(() => market);
  const forget = vi.fn();
  journal.onReset(forget);
  const runAt = (time: number) => {
    // A live market has no `replayTime` and follows the system clock, a replay its own time.
    if (market.replayTime === undefined) vi.setSystemTime(time);
    else market.replayTime = time;
    run();
    return forget.mock.calls.length;
  };
  vi.useFakeTimers();
  // A minute forward keeps everything; going back to `now` in the same replay resets once.
  expect([runAt(now), runAt(now + minute), runAt(now)]).toEqual([0, 0, 1]);
  market = testMarket(now);
  // The clock of the computer is set right by a moment.
  expect([runAt(now), runAt(now - 20)]).toEqual([2, 2]);
  vi.useRealTimers();
});

test('a reading is given out for its own market, while it is fresh and never from the future of a replay', () => {
  const replay = testMarket(now, { replay: true });
  const { journal, run } = testJournal(() => replay);
  expect(journal.latest(replay, now)).toBeUndefined();
  run();
  const isKnown = (market: MarketState, time: number) => journal.latest(market, time, 15_000) !== undefined;
  expect([isKnown(replay, now), isKnown(replay, now + 15_000)]).toEqual([true, true]);
  // An age of 15,000 ms still passes and 15,001 doesn't; an age of -1 is refused because this is a
  // replay.
  expect([isKnown(replay, now + 15_001), isKnown(replay, now - 1)]).toEqual([false, false]);
  // The time is the same but the state is another object, and the journal compares by identity.
  expect(isKnown(testMarket(now), now)).toBe(false);
});

test('a view that fails or is closed stops none of the others', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { journal, run } = testJournal(() => undefined);
  const draw = vi.fn<(pass: JournalPass) => void>();
  journal.view('broken', () => {
    throw new Error('broken');
  });
  // Both views share one `draw`, so a single call shows that the closed one was skipped and the
  // open one still came after the failure.
  journal.view('closed', draw, () => false);
  journal.view('open', draw);
  run();
  expect(draw).toHaveBeenCalledOnce();
  const { units, bias } = draw.mock.calls[0][0];
  expect(units.rows.every(({ bar, direction }) => !bar && direction === undefined)).toBe(true);
  expect(bias.plan).toMatchObject({ label: 'Historique insuffisant' });
});
