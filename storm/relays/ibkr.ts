import { createIbkrLimits } from '../../src/brokers/ibkr/account/limits';
import { createIbkrAccounts } from '../../src/brokers/ibkr/accounts';
import { ibkrBroker } from '../../src/brokers/ibkr/broker';
import { createIbkrCore } from '../../src/brokers/ibkr/core';
import { ibkrIdeaSource } from '../../src/brokers/ibkr/idea-source';
import { every } from '../../src/shell/worker-clock';
import { ibkrKey } from '../../src/trading/accounts/account-key';
import { openStrategy } from '../strategy';
import { linkRelayAccounts, openFrame, type RelayPage } from './page';
import { ideaNeeds } from './strategy';
import type { RelayWorld } from './world';

/** The account on which every window starts, and the one that may be linked to it. */
export const [ibkrAccount, linkedAccount] = ['DU4100112', 'DU4100113'];

/** Connects a window to the IBKR relay, as `panel/brokers` does. */
export function openIbkrPage(world: RelayWorld): RelayPage {
  const frame = openFrame(world);
  const { market, profiles, watch, alarm, say, orderMarket } = frame;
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
    chartAccount: () => ibkrAccount,
    storage: world.storage,
    report: (_, { text }) => say(text),
    microObjection: () => undefined,
    changed() {},
    dismissReview() {},
    review: async () => false,
  });
  const limits = createIbkrLimits(core, {
    watched: () => [ibkrAccount, linkedAccount],
    watch: watch.watch,
    check: watch.check,
  });
  accounts.setTrader({ isWorking: () => core.lanes.busy(), ticket: () => ({}) });
  follow = () => {
    accounts.watchAccount(ibkrAccount, market.contract!.name, [linkedAccount]);
    limits.sync();
    core.dangers.follow();
    watch.check();
  };
  every(1000, follow);
  const code = () => world.programs.state.running.get(8765)!.code;
  const link = () => void accounts.connectRelay(code()).catch(error => say(String(error)));
  link();
  const views = { openTicket() {}, openRelayUpdate() {}, marginCallPrice: () => undefined, say };
  const broker = ibkrBroker(core, views, () => false);
  const page = {
    frame,
    link,
    isLinked: () => accounts.status().code === code(),
    key: ibkrKey(ibkrAccount),
    group: linkRelayAccounts(world, frame, broker, [ibkrAccount, linkedAccount].map(ibkrKey)),
    broker,
  };
  const strategy = openStrategy({
    account: page.key,
    source: ibkrIdeaSource(core, ideaNeeds(world, page)),
    market,
    alarm,
    say,
    storage: world.session,
  });
  const warnings = frame.keep(() => [...core.dangers.warnings(), ...strategy.warnings()]);
  return { ...page, strategy, warnings };
}
