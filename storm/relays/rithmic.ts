import { createRithmicConnection } from '../../src/brokers/rithmic/connection';
import { createRithmicBroker } from '../../src/brokers/rithmic/trading/broker';
import { createRithmicCore } from '../../src/brokers/rithmic/trading/core';
import { followLostLimits, watchedRithmicAccount } from '../../src/brokers/rithmic/trading/guards';
import { rithmicIdeaSource } from '../../src/brokers/rithmic/trading/idea-source';
import { every } from '../../src/shell/worker-clock';
import { openStrategy } from '../strategy';
import { linkRelayAccounts, openFrame, type RelayPage } from './page';
import { ideaNeeds } from './strategy';
import type { RelayWorld } from './world';

/** The account on which every window starts, and the one that may be linked to it. */
export const [rithmicAccount, linkedAccount] = ['LT-50K-7781', 'LT-25K-7790'];

/** Connects a window to a Rithmic relay, as `panel/brokers` does. */
export function openRithmicPage(world: RelayWorld): RelayPage {
  const frame = openFrame(world);
  const { profiles, watch, alarm, say, orderMarket } = frame;
  const keys = [rithmicAccount, linkedAccount].map(id => `rithmic:LucidTrading:${id}`);
  const [key] = keys;
  const connection = createRithmicConnection({
    session: world.session,
    health: { set() {}, failed() {} },
    changed() {},
  });
  const core = createRithmicCore({
    connection,
    profiles,
    alarm,
    orderMarket,
    storage: world.storage,
    guarded: () => keys,
    market: () => frame.market,
    changed() {
      watch.check();
      core.dangers.follow();
    },
    dismissReview() {},
    review: async () => false,
    report: ({ text }) => say(text),
  });
  for (const key of keys) watch.watch(watchedRithmicAccount(core, key));
  const followLost = followLostLimits(core, core.dangers);
  every(1000, () => {
    followLost(keys);
    core.state.watch(keys);
    core.dangers.follow();
  });
  const code = () => world.programs.state.running.get(8766)!.code;
  const link = () =>
    void connection.connect(8766, code(), Promise.resolve(true)).catch(error => say(String(error)));
  // The windows of a session find its relays by themselves.
  if (world.time.now() - world.startedAt < 500) setTimeout(link, 20);
  const broker = createRithmicBroker(core, connection, () => {});
  const page = {
    frame,
    link,
    isLinked: () => connection.relays().some(relay => relay.code === code()),
    key,
    broker,
    group: linkRelayAccounts(world, frame, broker, keys),
  };
  const strategy = openStrategy({
    account: key,
    source: rithmicIdeaSource(core, ideaNeeds(world, page)),
    market: frame.market,
    alarm,
    say,
    storage: world.session,
  });
  const warnings = frame.keep(() => [...core.dangers.warnings(), ...strategy.warnings()]);
  return { ...page, strategy, warnings };
}
