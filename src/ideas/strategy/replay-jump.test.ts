import { expect, test } from 'vitest';
import { hour, minute } from '../../market-time/time/clock';
import { replayOf } from '../../replay/data/replay.fixture';
import { playerOf } from '../../replay/player/player.fixture';
import { walkedSeconds } from '../../replay/player/tape.fixture';
import type { AlertCondition } from '../../tables-alerts/conditions/types';
import { accepted } from '../../trading/action-result';
import { createDangers } from './dangers';
import { storedStrategy } from './definition';
import { createStrategyRunner } from './runner';

const start = Date.parse('2026-03-05T14:30Z');
const data = replayOf(walkedSeconds(start - 2 * hour, start + 4 * hour), start);

/** The marks that a strategy leaves on four hours of a replay, in jumps of so many minutes. */
function marksOf(step: number) {
  const crossing = (direction: 1 | -1): AlertCondition[] => [
    { join: 'and', type: 'price-side', frame: '1m', length: 20, family: 'sma', direction },
    { join: 'and', type: 'rsi-zone', frame: '15s', length: 14, threshold: 50, comparison: 'minimum' },
  ];
  const player = playerOf(data, undefined, {
    observers: [{ rules: (state, time, options) => runner.observe(state, time, options) }],
  });
  const runner = createStrategyRunner({
    getScope: () => ({
      state: player.state(),
      now: player.state().replayTime,
      label: 'Replay',
      permitted: true,
      position: () => 0,
    }),
    send: () => accepted('Oui.'),
    readBias: () => undefined,
    dangers: createDangers(() => {}),
    say() {},
    changed() {},
    redraw() {},
  });
  runner.run(storedStrategy({ buy: crossing(1), sell: crossing(-1) }));
  for (let passed = step; passed <= 240; passed += step)
    player.run.advance(passed * 60, start + passed * minute);
  return runner.marks(player.state());
}

test('one long jump marks what small steps mark', () => {
  const jumped = marksOf(240);
  expect(jumped.length).toBeGreaterThan(20);
  expect(jumped).toEqual(marksOf(10));
});
