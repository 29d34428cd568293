import { $ } from '../../shell/lookup';
import { type AccountKey, brokerOf } from '../../trading/accounts/account-key';
import { lockedLifeSign } from '../../trading/restart/life-sign';
import { createLostLines } from '../../trading/restart/lost-lines';
import { tabStorage } from '../../trading/restart/tab-storage';
import { judgeLevel, type Verdict, type Watch } from '../../trading/restart/watches';
import type { WindowRecord } from '../../trading/restart/window-record';
import { createWindowRecords } from '../../trading/restart/window-records';
import { needed } from '../needed';
import type { Panel } from '../panel';
import type { Trading } from './trading';

/** What outlives this window. */
export interface Restart {
  /** What the window before this one was doing, once that is known. */
  previous: Promise<WindowRecord | undefined>;
  /** The VevozudU accounts that are read to tell whether a lost level is still needed. */
  followedAccounts(): number[];
  /** The trader has signed out: no start takes up a VevozudU account. */
  forgetAccount(): void;
}

declare module '../panel' {
  interface Panel {
    restart?: Restart;
  }
}

/** How long in ms a relay or a sign-in may take to bring the account back. */
const returnPatience = 10_000;

/** Watches whether the chart's account holds a position. What can't be seen for a while is as it was. */
function createPositionWatch(panel: Panel, { accounts, zirivez }: Trading): () => Watch[] {
  let held: { account: string; name?: string } | undefined;
  return () => {
    const account = accounts.chartAccount();
    const seen =
      account && brokerOf(account) !== 'zirivez'
        ? panel.relayVenues?.context() && Boolean(panel.relayVenues.context()?.position?.quantity)
        : zirivez.view()?.accountPositions && zirivez.view()!.accountPositions!.length > 0;
    const name = $<HTMLSelectElement>('zirivez-chart-account')?.selectedOptions[0]?.text;
    if (account && seen) held = { account, name };
    else if ((account && held?.account !== account) || seen === false) held = undefined;
    if (!held || accounts.remembered() !== held.account) return [];
    const text = `${held.name} · Une position y était ouverte, et ce compte n’est pas revenu : cette page ne la surveille pas.`;
    return [{ key: `position ${held.account}`, account: held.account, text }];
  };
}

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
  const records = createWindowRecords({
    area: panel.local,
    key,
    tab: tabStorage(),
    lifeSign: lockedLifeSign,
    // A killed app is to say since when it was closed.
    beat: panel.mode.android ? 5000 : 60_000,
    changed: panel.scheduleChartRender,
  });
  /** What had ended before this window began. */
  let taken = new Set<string>();
  const positionWatches = createPositionWatch(panel, trading);

  function judge({ key, level, account }: Watch, since: number): Verdict {
    if (level) return judgeLevel(level, zirivez.controller(Number(account)).get(), since);
    // The group of a window that ended beside this one is no concern of its trader's here.
    if (key === 'group') return groups.inForce() ? 'over' : taken.has(key) ? 'stands' : 'unseen';
    if (!key.startsWith('position')) return 'stands';
    // It is back, or the trader has chosen another one.
    if (accounts.chartAccount()) return 'over';
    return Date.now() - since < returnPatience ? 'unseen' : 'stands';
  }

  const lines = createLostLines({
    records,
    judge,
    alarm: ({ text }) => zirivez.alarm(text, 'Redémarrage'),
  });
  desk.addWarnings(lines.warnings);

  function keep(): void {
    const watches = [
      ...zirivez.watches(),
      ...strategyWatches(panel),
      ...groupWatches(trading),
      ...positionWatches(),
    ];
    const kept = new Set(watches.map(watch => watch.key));
    records.settle(watch => kept.has(watch.key));
    records.keep({ account: accounts.remembered(), watches });
  }

  function resume(account: AccountKey): void {
    let isDue = true;
    accounts.onChange(({ key }) => {
      // As when the trader chooses it himself, but once.
      if (isDue && key === account && zirivez.view()) ladder.openDockedLadder();
      isDue = false;
    });
    accounts.resume(account);
  }

  const previous = new Promise<WindowRecord | undefined>(resolve =>
    panel.settings.add({
      name: 'last window',
      keys: [key],
      restore: stored => resolve(records.resume(stored[key])),
    }),
  );
  void previous.then(record => {
    taken = new Set(records.lost().map(watch => watch.key));
    // Every read that begins from now on tells whether what was lost is still needed.
    lines.follow();
    if (record?.account) resume(record.account);
    // What was found is this window's from now on: only then may it write its own.
    panel.ticks.add(1000, 70, 'last words', () => {
      keep();
      void records.look().then(() => lines.follow());
    });
    keep();
    zirivez.onChange(keep);
    accounts.onChange(keep);
  });

  panel.restart = {
    previous,
    followedAccounts: () => records.lost().flatMap(({ level, account }) => (level ? Number(account) : [])),
    forgetAccount() {
      records.forgetAccounts(account => brokerOf(account) === 'zirivez');
      keep();
    },
  };
}
