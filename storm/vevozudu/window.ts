/*
 * Puts together a simulated trading window from the panel's own parts. `openPage` joins the
 * session, controllers, restart records, market feed and strategy around two shared objects,
 * `page` and `market`, which the feed updates and the others read through getters. `openWindow`
 * wraps that page with the questions a judge may ask, the clicks and the risk settings. The parts
 * refer to each other by closures, some to constants declared further down, so none of those
 * closures may run before the set-up has passed these declarations.
 */
import { clockAhead, noteTradeDate } from '../../src/feeds/market-clock';
import type { LiveMarketState } from '../../src/feeds/types';
import { openAccountFeed, openMarket } from '../../src/feeds/zirivez/zirivez-hubs';
import type { BiasReader } from '../../src/journal/outlook/types';
import { after, every } from '../../src/shell/worker-clock';
import { zirivezKey } from '../../src/trading/accounts/account-key';
import { maxAge } from '../../src/trading/freshness';
import { zirivezGroupBroker } from '../../src/trading/groups/zirivez-group';
import { levelWatch } from '../../src/trading/restart/watches';
import { createLimitWatch } from '../../src/trading/risk/limits/limit-watch';
import { createRiskProfiles } from '../../src/trading/risk/limits/profiles';
import { createControllers } from '../../src/trading/zirivez/controllers';
import { signedSize } from '../../src/trading/zirivez/records';
import type { ZirivezEntryDraft } from '../../src/trading/zirivez/types';
import { type Group, openGroup } from '../group';
import type { Owner } from '../played-time';
import { openRestart } from '../restart';
import { openStrategy } from '../strategy';
import type { Intent, StormWindow, Told } from '../types';
import { clicks, notOfAccount } from './clicks';
import { openSession } from './session';
import { ideaSource } from './strategy';
import { account, linkedAccount, orderName, type VevozuduWorld } from './world';

/** How long the market feed takes to be opened again. */
const reconnectDelay = 1500;
/** The trader answers no at last. */
const longestQuestion = 8000;

/** The controllers of a window's accounts, as `panel/trading` connects them. */
function openPage({ world, broker, storage, time, tab, mll }: VevozuduWorld, name: string) {
  // The first two MNQ contracts in the list's order: the window starts on one, and `roll` moves it
  // to the other.
  const [contract, next] = world.contracts.available.filter(({ name }) => name.startsWith('MNQ'));
  const market = { contract } as LiveMarketState;
  const newToken = () => time.as(time.outside, () => world.tokens.issue('demo'));
  const { session, use, reject } = openSession(newToken(), {
    area: storage,
    accounts: broker.accounts,
    // `controllers` doesn't exist yet at this point. That works because opening the session calls
    // `use`, which doesn't call `changed`.
    changed: () => controllers.sync(),
  });
  const page = {
    account: zirivezKey(account),
    /** The trader is asked about an entry against the bias. */
    answer: undefined as ((yes: boolean) => void) | undefined,
    ready: false,
    last: { price: time.as(time.outside, () => broker.price()), time: Date.now() },
    /** When the last trade came, by the true time: the window's clock may be wrong. */
    heardAt: time.now(),
  };
  const alarms: Told[] = [];
  const messages: Told[] = [];
  const tell = (where: Told[], text: string) => void where.push({ time: time.now(), text });

  const contractName = (id: string) => world.contracts.available.find(known => known.id === id)?.name ?? id;
  // Answers an open question with no; without one it does nothing.
  const dismissReview = () => page.answer?.(false);
  const profiles = createRiskProfiles(storage, () => {});
  const watch = createLimitWatch({ profiles, dismissReview, warn: (_, text) => tell(messages, text) });
  const bias = { direction: 1, strength: 'strong', label: 'Haussier' };
  function alarm(text: string): void {
    // The alarm brings only its text, so its line is found by looking for a warning with the same
    // text. Without a match `line` stays undefined; of two equal texts the first counts.
    const lines = controllers.all().flatMap(one => one.warnings());
    alarms.push({ time: time.now(), text, line: lines.find(line => line.text === text)?.key });
  }
  // Empty until the first group order has opened the group, so the linked account isn't followed
  // before that.
  const linked = () => group?.keys() ?? [];
  const restart = openRestart({
    area: storage,
    tab: tab(name),
    chart: page,
    linked,
    isOffered: key => session.accounts.some(({ id }) => zirivezKey(id) === key),
    holding: key => controllers.controller(Number(key)).holding(),
    view: key => controllers.controller(Number(key)).get(),
    levels: () =>
      controllers.all().flatMap(one => one.watchedLevels().map(level => levelWatch(one.accountId, level))),
    told: () => controllers.all().flatMap(one => one.warnings()),
    alarm,
  });
  const controllers = createControllers({
    // Built anew at each call, so the controllers get the latest price, clock difference and feed
    // state. Without a token there is no market at all, even if the feed still runs.
    market: () =>
      session.token === undefined
        ? undefined
        : {
            token: session.token,
            contract: market.contract!,
            lastPrice: page.last.price,
            tradePrice: page.last.price,
            tradeTime: page.last.time,
            clockAhead: clockAhead(market),
            feedReady: page.ready,
            silentSince: market.silentSince,
          },
    hasSession: () => session.token !== undefined,
    accounts: () => session.accounts,
    // Read from `page` each time, so a change of the chart's account takes effect without
    // rebuilding the controllers.
    chartAccount: () => Number(page.account),
    linkedAccounts: () => linked().map(Number),
    followedAccounts: () => restart.followed().map(Number),
    watch: watch.watch,
    storage,
    services: id => ({
      profiles,
      alarm,
      expected: () => [page.account, ...linked()].includes(zirivezKey(id)),
      dismissReview,
      checkLimits: watch.check,
      mll: () => mll,
      showRiskBlock() {},
      changed: () => restart.changed(),
      message: text => tell(messages, text),
      orderMarket: () => ({
        price: page.last.price,
        source: () => undefined,
        bias: () => (() => bias) as BiasReader,
      }),
      reviewBias: () =>
        new Promise(resolve => {
          // Only one question can be open. A second entry that needs an answer is refused at once,
          // and the first keeps waiting for its own.
          if (page.answer) return resolve(false);
          // The question is removed before it is resolved, so a further `dismissReview` finds
          // nothing to answer.
          page.answer = yes => {
            page.answer = undefined;
            resolve(yes);
          };
          after(longestQuestion, dismissReview);
        }),
      connectAccount: openAccountFeed,
      rejectSession: reject,
      contractName,
      hasPositionBrackets: () => false,
      authorizeWrite: undefined,
    }),
  });

  /** Its accounts are followed from its first order on. */
  let group: Group | undefined;
  // Reads token, accounts and contract through functions, because the group outlives a renewed
  // session and a rolled contract.
  function openLinked(): Group {
    const broker = zirivezGroupBroker({
      token: () => session.token,
      accounts: () => session.accounts,
      contractId: () => market.contract?.id,
      controller: controllers.controller,
      profile: profiles.profile,
      wantsBracket: () => false,
      rejectSession: reject,
    });
    return openGroup({
      broker,
      say: text => tell(messages, text),
      area: storage,
      keys: [account, linkedAccount].map(zirivezKey),
      accountOf: key => key,
      market: () => market,
      orderName: ({ side, quantity, type }) => orderName(side.toUpperCase(), quantity, type),
    });
  }

  let feed: WebSocket;
  function follow(): void {
    // Taken afresh at each opening, so a reopened feed follows the contract that `roll` has set.
    // Within one feed it stays fixed, and a late trade is still booked under the contract it
    // belongs to.
    const contract = market.contract!;
    feed = openMarket(session.token ?? '', contract, {
      ready() {
        page.ready = market.feedReady = true;
        market.silentSince = undefined;
      },
      // A time means that the feed has been silent since then; undefined means that it speaks
      // again, which makes it ready.
      silent(since) {
        market.silentSince = since;
        page.ready = market.feedReady = since === undefined;
      },
      closed() {
        // Readiness goes off at once and stays off through the 1500 ms until the feed is opened
        // again and reports ready.
        page.ready = market.feedReady = false;
        after(reconnectDelay, follow);
      },
      quote() {},
      trade({ price, timestamp }) {
        const dated = Date.parse(timestamp);
        noteTradeDate(market, dated);
        controllers.observe(price, dated, contract.id);
        // A trade is never dated ahead of the window's own clock. With a trade at 10:00:07 and a
        // clock at 10:00:00, the time kept is 10:00:00; `heardAt` below takes the true time
        // instead.
        page.last = market.last = { price, time: Math.min(dated, Date.now()) };
        page.heardAt = time.now();
        watch.check();
      },
    });
  }
  follow();
  every(1000, controllers.tick);
  every(3000, controllers.refresh);
  // Comes after `restart`, `controllers` and `group` are all declared, since syncing may call the
  // getters that read them.
  controllers.sync();
  const say = (text: string) => tell(messages, text);
  const source = ideaSource({
    storage,
    say,
    chart: () => controllers.chart()!,
    profile: id => profiles.profile(id),
    account: () => session.accounts.find(({ id }) => id === account),
  });
  const strategy = openStrategy({ account: zirivezKey(account), source, market, storage, alarm, say });
  return {
    page,
    alarms,
    messages,
    profiles,
    controllers,
    strategy,
    restart,
    /** The session is renewed ahead of its end. */
    renew(): void {
      use(newToken());
      // `use` tells nobody of the new token, so the controllers have to be synced here.
      controllers.sync();
    },
    /** Without a session the chart shows no account, and all its buttons are off. */
    hasAccount: () => session.accounts.length > 0,
    chart: () => controllers.chart()!,
    // Opened on first use and kept; from then on `linked` returns its keys.
    group: () => (group ??= openLinked()),
    price: () => page.last.price,
    /** The chart goes on to the next expiry. */
    roll(): void {
      // The contract must change before the feed is closed and the controllers are synced, as both
      // go by `market.contract` afterwards.
      market.contract = next;
      feed.close();
      controllers.sync();
    },
    /** The orders that were prepared here. */
    drafts: [] as { draft: ZirivezEntryDraft; intent: Intent }[],
  };
}

/** What the clicks in a window work with. */
export type VevozuduPage = ReturnType<typeof openPage>;

/** Opens a window of the panel. */
export function openWindow(stage: VevozuduWorld, owner: Owner, name: string): StormWindow {
  const { time } = stage;
  // All that follows shares this one page, so what a click changes shows in the judge's next
  // answer.
  const own = openPage(stage, name);
  const { page, alarms, messages, profiles, controllers, strategy, restart } = own;
  return {
    name,
    owner,
    openedAt: time.now(),
    alarms,
    messages,
    // What the judge asks is answered by the window's own clock.
    ...time.asked(owner, {
      price: own.price,
      heardAt: () => page.heardAt,
      account: () => page.account,
      warnings: () => [
        ...controllers.all().flatMap(one => one.warnings()),
        ...strategy.warnings(),
        ...restart.warnings(),
      ],
      localStop() {
        const levels = controllers.controller(account).watchedLevels();
        // Without a level tagged `SL1` both values are undefined, and so is the answer.
        const { price, position } = levels.find(({ tag }) => tag === 'SL1') ?? {};
        // One that was set for an earlier position protects nothing.
        const { id } = time.as(time.outside, () => stage.broker.position(account)) ?? {};
        // Past only if both ids are known and differ: a stop set for position 7 no longer counts
        // once the broker holds position 9. If the broker holds none, the stop is still reported.
        const isPast = position !== undefined && id !== undefined && position.id !== id;
        return price === undefined || isPast ? undefined : { price, held: signedSize(position) };
      },
      // True only if the feed is ready, the session has accounts, the hubs aren't muted and the
      // last trade is younger than `maxAge.price`. The age is taken in true time, so a wrong
      // window clock doesn't distort it.
      sees: () =>
        page.ready &&
        own.hasAccount() &&
        !stage.world.faults.hubs.silent &&
        time.now() - page.heardAt < maxAge.price,
      isSignedIn: own.hasAccount,
      shown: () => signedSize(controllers.controller(account).get()?.position),
      showsElsewhere: () =>
        (controllers.controller(account).get()?.accountPositions ?? []).some(({ size }) => size > 0),
    }),
    // Without an account only the clicks in `notOfAccount` are carried out; any other gives false
    // and its handler isn't called.
    click: (click, words, follow) =>
      (own.hasAccount() || notOfAccount.includes(click)) && clicks[click](own, follow, words),
    async setRisk(change) {
      // The account is fixed before the waits, so a switch in the meantime can't send the change
      // to another profile.
      const id = Number(page.account);
      // The stored profile has to be loaded before it is merged; otherwise the save would build on
      // settings that aren't the stored ones.
      await profiles.profile(id).loaded;
      await profiles.save(id, { ...profiles.profile(id).config, ...change });
    },
  };
}
