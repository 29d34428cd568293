import { createRithmicConnection } from '../../src/brokers/rithmic/connection';
import { createRithmicBroker } from '../../src/brokers/rithmic/trading/broker';
import { createRithmicCore } from '../../src/brokers/rithmic/trading/core';
import { followLostLimits } from '../../src/brokers/rithmic/trading/guards';
import { watchedRithmicAccount } from '../../src/brokers/rithmic/trading/liquidation';
import { every } from '../../src/shell/worker-clock';
import { openFrame, type RelayPage } from './page';
import type { RelayWorld } from './world';

/** The account on which every window starts. */
export const rithmicAccount = 'LT-50K-7781';

/** Connects a window to a Rithmic relay, as `panel/brokers` does. */
export function openRithmicPage(world: RelayWorld): RelayPage {
  const frame = openFrame(world);
  const { profiles, watch, alarm, say, orderMarket } = frame;
  const key = `rithmic:LucidTrading:${rithmicAccount}`;
  const connection = createRithmicConnection({
    session: world.session,
    health: { set() {}, failed() {} },
    changed() {},
  });
  const core = createRithmicCore({
    ...{ connection, profiles, alarm, orderMarket, guarded: () => [key] },
    ...{ changed: watch.check, dismissReview() {}, review: async () => false },
  });
  watch.watch(watchedRithmicAccount(core, key, ({ text }) => say(text)));
  const followLost = followLostLimits(core, core.dangers);
  every(1000, () => {
    followLost([key]);
    core.state.watch([key]);
    core.dangers.follow();
  });
  const link = () =>
    void connection
      .connect(8766, world.programs.state.running.get(8766)!.code, Promise.resolve(true))
      .catch(error => say(String(error)));
  // The windows of a session find its relays by themselves.
  if (world.time.now() - world.startedAt < 500) setTimeout(link, 20);
  return {
    ...{ frame, link, key },
    broker: createRithmicBroker(core, connection, () => {}),
    warnings: core.dangers.warnings,
  };
}
