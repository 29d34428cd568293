/*
 * Opens the stage for a run at one relay: a world with its faults, the browser parts that the
 * windows use, and the windows themselves. A click goes through `openWindow` to `clicks`, which
 * hands its work to `follow`. Beside that, the stage keeps what the relay's list last said of the
 * position, and tells when that list cannot be read. `end` must close each stage, as the browser
 * parts stay installed until then.
 */
import type { AnswerFault } from '../../desk/faults';
import { createLocks, installBrowser } from '../browser';
import type { Owner } from '../played-time';
import type { Follow, Stage, StormWindow } from '../types';
import { clicks } from './clicks';
import { ibkrAccount, openIbkrPage } from './ibkr';
import { accountOf, contracts, type RelayPage } from './page';
import { openRithmicPage, rithmicAccount } from './rithmic';
import { weather } from './weather';
import { elsewhere, openWorld, type RelayWorld } from './world';

/** What sets the two relays apart for the judge. */
const relays = {
  ibkr: { account: ibkrAccount, openPage: openIbkrPage, read: '/ibkr-account', closesBlindly: false },
  rithmic: {
    account: rithmicAccount,
    openPage: openRithmicPage,
    read: '/rithmic-snapshot',
    closesBlindly: true,
  },
};

function openWindow(world: RelayWorld, owner: Owner, name: string, page: RelayPage): StormWindow {
  const { frame, keys, chart, broker, warnings } = page;
  const [key] = keys;
  const { alarms, messages, profiles, market } = frame;
  // Taken before a click can move the chart. `show` makes a new contract object each time, so this
  // one stays the lead contract, about which `shown` asks whatever the chart shows.
  const lead = market.contract!;
  /** A click concerns the contract that the chart shows. */
  const followOnChart = (follow: Follow): Follow =>
    market.contract!.name === contracts.lead
      ? follow
      : (kind, work, order) =>
          follow(
            kind,
            intent => {
              // The work goes first because that of a group sets `intent.account` itself, before
              // its first await, and would overwrite an account changed earlier. The result is not
              // awaited, so the intent has its account while the order is still under way.
              const result = work(intent);
              intent.account = elsewhere(intent.account);
              return result;
            },
            order,
          );
  return {
    name,
    owner,
    openedAt: world.time.now(),
    alarms,
    messages,
    ...world.time.asked(owner, {
      warnings,
      account: () => accountOf(chart.account),
      price: () => market.last!.price,
      localStop: () => undefined,
      sees: page.isLinked,
      shown: () => broker.context(key, { ...market, contract: lead })?.position?.quantity ?? 0,
    }),
    click: (click, words, follow) => clicks[click]?.(page, followOnChart(follow), words),
    async setRisk(change) {
      // Held before the awaits, so that a click which moves the chart meanwhile cannot send the
      // change to another account.
      const { account } = chart;
      await profiles.load(account);
      await profiles.save(account, { ...profiles.profile(account).config, ...change });
    },
  };
}

/** Makes what opens a stage at one of the relays, at a New York moment and with the price held at 20,000. */
export function relayStage(name: keyof typeof relays) {
  const { account, openPage, read, closesBlindly } = relays[name];
  return (at: string): Stage => {
    const world = openWorld(at);
    const { time, intents, arrivals, fetch, session } = world;
    const { faults, relayBrokers } = world.world;
    const broker = relayBrokers[name];
    const locks = createLocks(time);
    const granted = async () => true;
    const chrome = { storage: { session }, permissions: { contains: granted, request: granted } };
    const uninstall = installBrowser({ fetch, navigator: { locks }, chrome });
    const pages: { owner: Owner; page: RelayPage }[] = [];
    // Pages of windows that are gone stay in the list, so only those with a living owner count.
    const isLinked = () => pages.some(({ owner, page }) => owner.alive && page.isLinked());
    /** The position that the last readable list held. */
    let listed = 0;
    const decides = ({ path, times, delay }: AnswerFault) => path === read && (times === undefined || delay);
    /** The next read fails, and not by itself: a late answer comes all the same. */
    function isSpoiled(): boolean {
      // `weather` puts new faults in front, so the newest one that decides is found; a late answer
      // there hides a lasting failure behind it.
      const fault = faults.answers.find(decides);
      return fault !== undefined && !fault.delay;
    }
    const isUnreadable = () =>
      ['down', 'twsClosed', 'unlisted'].some(fault => faults.relays[fault as 'down']) ||
      isSpoiled() ||
      !isLinked();
    return {
      time,
      intents,
      arrivals,
      account,
      closesBlindly,
      book: broker.book,
      symbol: broker.mnq,
      settle: () => void broker.quantity(account),
      isUnreadable,
      isListed: () => true,
      listed() {
        // While the list is unreadable the old number stays: if it said 2 when the relay went
        // down, this says 2 until a read works again, even if the account is flat by then.
        if (!isUnreadable()) listed = broker.quantity(account);
        return listed;
      },
      tellsOnlyLists: true,
      openWindow(owner, name) {
        const page = openPage(world, name);
        pages.push({ owner, page });
        return openWindow(world, owner, name, page);
      },
      closed: locks.release,
      weather: weather(world, name),
      end() {
        uninstall();
        time.end();
      },
    };
  };
}
