import {
  type AccountKey,
  accountName,
  brokerOf,
  isExternalRisk,
  zirivezKey,
} from '../../trading/accounts/account-key';
import { lockedLifeSign } from '../../trading/restart/life-sign';
import { createRestart } from '../../trading/restart/restart';
import { ordersElsewhere, type Watch } from '../../trading/restart/watches';
import { tabStorage, type WindowRecord } from '../../trading/restart/window-records';
import { needed } from '../needed';
import type { Panel } from '../panel';
import type { Trading } from './trading';

/** What outlives this window. */
export interface Restart {
  /** What the window before this one was doing, once that is known. */
  previous: Promise<WindowRecord | undefined>;
  /** The accounts that are read to tell whether what was lost on them still matters. */
  followed(): AccountKey[];
  /** The trader has signed out of VevozudU: of its accounts only one that holds a position is taken up again. */
  signedOut(): void;
  /** What the trader must know of the orders that only other windows keep under limits, on accounts that are left. */
  ordersElsewhere(isLeft: (account: AccountKey) => boolean): string[];
}

declare module '../panel' {
  interface Panel {
    restart?: Restart;
  }
}

const unkeptLevel =
  'Niveau local armé, mais le stockage est plein : après un redémarrage, rien ne dira qu’il n’est plus surveillé.';

function strategyWatches({ ideas }: Panel): Watch[] {
  const { accountId, label } = ideas?.strategy.armedOn() ?? {};
  // In a replay no money is at stake.
  if (accountId === undefined) return [];
  const text = `Stratégie · ${label} · Elle n’est plus armée : aucun signal n’ouvrira ni ne fermera de position.`;
  return [{ key: `strategy ${label}`, account: accountId, text }];
}

function groupWatches({ groups }: Trading): Watch[] {
  const size = groups.keys().length;
  const text = `Le groupe de ${size} comptes n’est plus actif : ordres et fermetures ne vont qu’au compte du graphique.`;
  return size ? [{ key: 'group', text }] : [];
}

/**
 * Brings back the account that was chosen when this window, or the last one, ended for whatever reason, and names what
 * ended with it. Nothing is armed again by itself.
 */
export function wireRestart(panel: Panel): void {
  if (panel.mode.detached) return;
  const trading = needed(panel.trading, 'trading');
  const { accounts, zirivez, groups, desk, ladder } = trading;
  // A page inside another site's has locks of its own, and couldn't tell which of the other windows run.
  const key = panel.mode.embedded ? 'embeddedTradingWindows' : 'tradingWindows';
  const restart = createRestart({
    area: panel.local,
    key,
    tab: tabStorage(),
    lifeSign: lockedLifeSign,
    // A killed app is to say since when it was closed.
    beat: panel.mode.android ? 5000 : 60_000,
    changed: panel.scheduleChartRender,
    /** The accounts whose limits act here, as soon as they can be reached. */
    watched: () => [...new Set([accounts.remembered() ?? [], groups.keys()].flat())],
    holding: accounts.holding,
    told: desk.warnings,
    view: account => zirivez.controller(Number(account)).get(),
    isBack: account => accounts.chartAccount() === account || groups.keys().includes(account),
    isGrouped: groups.inForce,
    alarm: ({ text }) => zirivez.alarm(text, 'Redémarrage'),
  });
  const { records, positions } = restart;
  desk.addWarnings(restart.warnings);

  /** The local levels of the last time: whoever arms another hears at once if it can't be kept. */
  let named = new Set<string>();
  function keep(): void {
    // A relay's account stays offered, as offline, until the trader leaves its relay.
    positions.signOut(key => isExternalRisk(key) && !accounts.isOffered(key));
    const levels = zirivez.watches();
    const duties = [...levels, ...strategyWatches(panel), ...groupWatches(trading)];
    const isArmed = levels.some(({ key }) => !named.has(key));
    named = new Set(levels.map(({ key }) => key));
    void restart.keep(accounts.remembered(), duties).then(isKept => {
      if (!isKept && isArmed) desk.showZirivezMessage(unkeptLevel, 'warn');
    });
  }

  /** The account that is to come back with its ladder, as when the trader chooses it himself, but once. */
  let returning: AccountKey | undefined;
  function openLadder(): void {
    const account = accounts.chartAccount();
    if (!returning || !account) return;
    // Its market may come later than the account.
    if (account === returning && brokerOf(account) === 'zirivez' && !zirivez.view()) return;
    if (account === returning && zirivez.view()) ladder.openDockedLadder();
    returning = undefined;
  }
  accounts.onChange(openLadder);
  zirivez.onChange(openLadder);
  const nameOf = (account: AccountKey) =>
    panel.zirivezAccounts.find(({ id }) => zirivezKey(id) === account)?.name || accountName(account);
  accounts.addGuarded(departure =>
    departure === 'disconnect' ? positions.atVevozudU(records.elsewhere(), nameOf) : [],
  );

  const previous = new Promise<WindowRecord | undefined>(resolve =>
    panel.settings.add({
      name: 'last window',
      keys: [key],
      restore: stored => resolve(restart.resume(stored[key])),
    }),
  );
  void previous.then(record => {
    if (record?.account) {
      returning = record.account;
      accounts.resume(record.account);
    }
    // What was found is this window's from now on: only then may it write its own.
    panel.ticks.add(1000, 70, 'last words', () => {
      keep();
      restart.look();
    });
    keep();
    // A group that was armed a moment before the end is none of the brokers' changes.
    globalThis.addEventListener('pagehide', keep);
    zirivez.onChange(keep);
    accounts.onChange(keep);
    // Another window may leave their relay right after a position has come.
    panel.relayVenues?.onChange(keep);
  });

  panel.restart = {
    previous,
    followed: restart.followed,
    ordersElsewhere: isLeft => ordersElsewhere(records.elsewhere(), isLeft),
    signedOut() {
      const account = accounts.remembered();
      const isGuarded = zirivez.watches().some(watch => watch.account === account);
      const open = positions.signOut(key => brokerOf(key) === 'zirivez');
      if (account && (open.includes(account) || isGuarded)) returning = account;
      else if (account && brokerOf(account) === 'zirivez') accounts.forgetInterrupted();
      records.forgetAccounts(key => brokerOf(key) === 'zirivez');
      keep();
    },
  };
}
