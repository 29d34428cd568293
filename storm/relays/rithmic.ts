/*
 * Connects one window to the Rithmic relay and returns the page on which clicks act. The core
 * trades through the connection, broker and group stand on the core, and limits, dangers and
 * restart notes watch the accounts. A change in the core sets off the checks at once, and a timer
 * follows the accounts and dangers each second.
 */
import { createRithmicConnection } from '../../src/brokers/rithmic/connection';
import { createRithmicBroker } from '../../src/brokers/rithmic/trading/broker';
import { createRithmicCore } from '../../src/brokers/rithmic/trading/core';
import {
  followLostLimits,
  rithmicHolding,
  watchedRithmicAccount,
} from '../../src/brokers/rithmic/trading/guards';
import { rithmicIdeaSource } from '../../src/brokers/rithmic/trading/idea-source';
import { every } from '../../src/shell/worker-clock';
import { openRestart } from '../restart';
import { openStrategy } from '../strategy';
import { linkRelayAccounts, openFrame, type RelayPage } from './page';
import { ideaNeeds } from './strategy';
import type { RelayWorld } from './world';

/** The account on which every window starts, and the one that may be linked to it. */
export const [rithmicAccount, linkedAccount] = ['LT-50K-7781', 'LT-25K-7790'];

/** Connects a window to a Rithmic relay, as `panel/brokers` does. */
export function openRithmicPage(world: RelayWorld, name: string): RelayPage {
  const frame = openFrame(world);
  const { profiles, watch, alarm, say, orderMarket } = frame;
  // `accountOf` takes what follows the last colon, so the id must stay at the end of the key.
  const keys = [rithmicAccount, linkedAccount].map(id => `rithmic:LucidTrading:${id}`);
  const chart = { account: keys[0] };
  // `group` is made further down and a call before that would throw, so the core gets this
  // function and not its result.
  const watched = () => [...new Set([chart.account, ...group.keys()])];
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
    guarded: watched,
    market: () => frame.market,
    // The body reads `core`, so this may run only once `createRithmicCore` has returned.
    changed() {
      watch.check();
      core.dangers.follow();
    },
    dismissReview() {},
    review: async () => false,
    report: ({ text }) => say(text),
  });
  const broker = createRithmicBroker(core, connection, () => {});
  const group = linkRelayAccounts(world, frame, broker, keys);
  const restart = openRestart({
    area: world.storage,
    tab: world.tab(name),
    chart,
    linked: group.keys,
    isOffered: key => core.state.account(key) !== undefined,
    holding: key => rithmicHolding(core, key),
    told: core.dangers.warnings,
    alarm,
  });
  // Both accounts are guarded from the start, whichever of them the chart shows.
  for (const key of keys) watch.watch(watchedRithmicAccount(core, key));
  const followLost = followLostLimits(core, core.dangers);
  every(1000, () => {
    followLost(watched());
    // Accounts with dangers, and those that the restart notes follow, stay on the list after the
    // chart has left them.
    core.state.watch([...watched(), ...core.dangers.accounts(), ...restart.followed()]);
    core.dangers.follow();
  });
  const code = () => world.programs.state.running.get(8766)!.code;
  const link = () =>
    void connection.connect(8766, code(), Promise.resolve(true)).catch(error => say(String(error)));
  // The windows of a session find its relays by themselves.
  if (world.time.now() - world.startedAt < 500) setTimeout(link, 20);
  // A restart gives the relay another code, so one that is known under its old code no longer
  // counts until the window connects again.
  const isLinked = () => connection.relays().some(relay => relay.code === code());
  const page = { frame, link, isLinked, keys, chart, group, broker };
  const strategy = openStrategy({
    account: keys[0],
    source: rithmicIdeaSource(core, ideaNeeds(world, page)),
    market: frame.market,
    alarm,
    say,
    storage: world.session,
  });
  const warnings = frame.keep(() => [
    ...core.dangers.warnings(),
    ...strategy.warnings(),
    ...restart.warnings(),
  ]);
  return { ...page, strategy, warnings };
}
