/*
 * Connects one window to the IBKR relay and returns the page on which clicks act. The accounts
 * hold the link to the relay, the core trades through them, and broker, group and limits are built
 * on the core in that order. `follow` ties them together: each second, and on each change of the
 * accounts, it points them at what the chart shows now.
 */
import { createIbkrLimits } from '../../src/brokers/ibkr/account/limits';
import { createIbkrAccounts } from '../../src/brokers/ibkr/accounts';
import { ibkrBroker } from '../../src/brokers/ibkr/broker';
import { createIbkrCore } from '../../src/brokers/ibkr/core';
import { ibkrIdeaSource } from '../../src/brokers/ibkr/idea-source';
import { every } from '../../src/shell/worker-clock';
import { ibkrAccountId, ibkrKey } from '../../src/trading/accounts/account-key';
import { openRestart } from '../restart';
import { openStrategy } from '../strategy';
import { linkRelayAccounts, openFrame, type RelayPage } from './page';
import { ideaNeeds } from './strategy';
import type { RelayWorld } from './world';

/** The account on which every window starts, and the one that may be linked to it. */
export const [ibkrAccount, linkedAccount] = ['DU4100112', 'DU4100113'];

/** Connects a window to the IBKR relay, as `panel/brokers` does. */
export function openIbkrPage(world: RelayWorld, name: string): RelayPage {
  const frame = openFrame(world);
  const { market, profiles, watch, alarm, say, orderMarket } = frame;
  const keys = [ibkrAccount, linkedAccount].map(ibkrKey);
  const chart = { account: keys[0] };
  const chartAccount = () => ibkrAccountId(chart.account);
  // The accounts want their callback before the core and the limits that it uses exist, so this
  // does nothing until the real one replaces it below. `changed` calls through the variable for
  // that reason: handed over directly, the empty one would stay.
  let follow = () => {};
  const accounts = createIbkrAccounts({
    session: world.session,
    health: { set() {} },
    isOpen: () => false,
    changed: () => follow(),
  });
  const core = createIbkrCore(accounts, {
    profiles,
    alarm,
    orderMarket,
    market: () => market,
    chartAccount,
    storage: world.storage,
    report: (_, { text }) => say(text),
    microObjection: () => undefined,
    changed() {},
    dismissReview() {},
    review: async () => false,
  });
  const views = { openTicket() {}, openRelayUpdate() {}, marginCallPrice: () => undefined, say };
  const broker = ibkrBroker(core, views, () => false);
  const group = linkRelayAccounts(world, frame, broker, keys);
  // A Set keeps the order of insertion, so the chart's account stays first even if the group names
  // it too; `follow` relies on that to tell it from the others.
  const watched = () => [...new Set([chart.account, ...group.keys()])].map(ibkrAccountId);
  const limits = createIbkrLimits(core, { watched, watch: watch.watch, check: watch.check });
  accounts.setTrader({ isWorking: () => core.lanes.busy(), ticket: () => ({}) });
  follow = () => {
    const [first, ...others] = watched();
    accounts.watchAccount(first, market.contract!.name, others);
    limits.sync();
    core.dangers.follow();
    watch.check();
  };
  every(1000, follow);
  // Read at each call, since a restart gives the relay another code: `isLinked` then turns false
  // until the window has taken over the new one.
  const code = () => world.programs.state.running.get(8765)!.code;
  const link = () => void accounts.connectRelay(code()).catch(error => say(String(error)));
  link();
  const restart = openRestart({
    area: world.storage,
    tab: world.tab(name),
    chart,
    linked: group.keys,
    isOffered: key => accounts.summary().accounts.includes(ibkrAccountId(key)),
    holding: limits.holding,
    told: core.dangers.warnings,
    alarm,
  });
  const isLinked = () => accounts.status().code === code();
  const page = { frame, link, isLinked, keys, chart, group, broker };
  // The strategy stays on the first key, even while the chart shows the linked account.
  const strategy = openStrategy({
    account: keys[0],
    source: ibkrIdeaSource(core, ideaNeeds(world, page)),
    market,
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
