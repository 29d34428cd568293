import { globexBounds } from '../../market-time/time/clock';
import { pause } from '../../shell/abortable';
import { endpoints, originPatterns } from '../../shell/endpoints';
import { host, type StorageArea } from '../../shell/host';
import { fieldsOf } from '../../shell/values/records';
import { maxAge } from '../freshness';
import type { ZirivezAccount } from '../types';
import { dashboardLossFloor } from './dashboard';
import { currentEnteredMll, isAmount } from './mll';
import type { ZirivezRiskSnapshot } from './types';

/** Why the pages gave no limit. */
type MissingReason =
  'tab' | 'access' | 'account' | 'ambiguous' | 'hidden' | 'dashboard-floor' | 'dashboard-tab';

/** What the open pages show of one account. */
interface PageLimits {
  snapshot?: ZirivezRiskSnapshot;
  reason: MissingReason;
}

/** A frozen tab never answers, and must not keep the others' figures from being read. */
const patience = 1000;

function isTradePage(address = ''): boolean {
  const trade = new URL(`${endpoints.vevozuduWeb.url}/trade`).pathname;
  return address !== '' && new URL(address).pathname.startsWith(trade);
}

/**
 * Asks every open VevozudU trade page. Gives one answer a tab, the active ones first, and nothing for a tab that gives
 * none. Fails where tabs can't be listed.
 */
export async function askTradePages(message: object): Promise<unknown[]> {
  const { tabs } = host();
  if (!tabs) throw new Error('Onglets inaccessibles.');
  const open = await tabs.query({ url: originPatterns('vevozuduWeb') });
  const pages = open
    .filter(tab => isTradePage(tab.url))
    .sort((a, b) => Number(!a.active) - Number(!b.active));
  const ask = (id: number) =>
    Promise.race([tabs.sendMessage(id, message, { frameId: 0 }).catch(() => undefined), pause(patience)]);
  return Promise.all(pages.map(({ id }) => ask(id!)));
}

/** What the answers of the trade pages come to: of each figure the first, and why one may be missing. */
export function mergeAnswers(given: readonly unknown[]): PageLimits {
  if (!given.length) return { reason: 'tab' };
  const answers = given.map(fieldsOf);
  const figures = (['dmll', 'mll', 'dll'] as const).flatMap(field => {
    const value = answers.map(answer => answer[field]).find(isAmount);
    return value === undefined ? [] : [[field, value]];
  });
  if (figures.length) return { snapshot: Object.fromEntries(figures), reason: 'hidden' };
  const told = (['hidden', 'ambiguous', 'account'] as const).find(reason =>
    answers.some(answer => answer.reason === reason),
  );
  return { reason: told ?? 'access' };
}

/** Reads an account's limits from the trade pages and from its linked dashboard. */
export async function readPageLimits(
  account: ZirivezAccount,
  accounts: readonly ZirivezAccount[],
  dashboardId: string | undefined,
): Promise<PageLimits> {
  const accountNames = accounts.map(({ name }) => name);
  const [answers, floor] = await Promise.all([
    askTradePages({
      type: 'zirivez-read-dmll',
      accountId: account.id,
      accountName: account.name,
      accountNames,
    }).catch(() => undefined),
    dashboardId === undefined ? undefined : dashboardLossFloor(dashboardId).catch(() => undefined),
  ]);
  if (!answers) return { reason: 'access' };
  const { snapshot, reason } = mergeAnswers(answers);
  if (floor?.mll !== undefined) return { snapshot: { ...snapshot, dashboardMll: floor.mll }, reason };
  if (dashboardId === undefined || isAmount(snapshot?.mll) || isAmount(snapshot?.dmll))
    return { snapshot, reason };
  return { snapshot, reason: floor?.matched ? 'dashboard-floor' : 'dashboard-tab' };
}

/** What the trader can do to get the missing MLL. */
function missingHint(reason: MissingReason | undefined, accountName: string | undefined): string {
  // On the phone there is no tab that he could open or refresh.
  if (!host().tabs) return 'Utilise Saisir le MLL pour indiquer le seuil ou la marge.';
  if (!reason) return 'Recherche du compte dans VevozudU…';
  return {
    'dashboard-floor': 'Seuil de liquidation introuvable dans le tableau de bord lié. Utilise Saisir le MLL.',
    'dashboard-tab': 'Ouvre le tableau de bord Zirivez lié à ce compte.',
    tab: 'Ouvre VevozudU / Trade et autorise l’accès de l’extension au site.',
    access: 'Actualise l’onglet VevozudU après la mise à jour de l’extension.',
    account: `Sélectionne ${accountName} dans le sélecteur de compte de VevozudU.`,
    ambiguous: 'Plusieurs valeurs détectées dans VevozudU. Garde un seul carnet de compte visible.',
    hidden: 'Affiche le seuil MLL dans l’en-tête de VevozudU pour ce compte.',
  }[reason];
}

/** A threshold that the trader typed, as it is stored. */
interface EnteredMll {
  name: string;
  session: number;
  value: number;
}

/** The dashboard of an account, as it is stored. */
interface DashboardLink {
  name: string;
  dashboardId: string;
}

const enteredKey = (id: number) => `zirivezEnteredMll:${id}`;
const linkKey = (id: number) => `zirivezDashboardLink:${id}`;

/** What the readings need of the panel. */
export interface ReadingsContext {
  local: StorageArea;
  /** All accounts of the session. */
  accounts(): readonly ZirivezAccount[];
  /** The chart's VevozudU account, while the session lives and no replay runs. */
  shownAccount(): ZirivezAccount | undefined;
  readPages: typeof readPageLimits;
  changed(): void;
}

/**
 * Keeps the loss limits of the accounts. What the pages show expires within seconds; what the trader typed holds for
 * its trading day by its own record, however seldom the page gets to poll.
 */
export function createReadings({ local, accounts, shownAccount, readPages, changed }: ReadingsContext) {
  /** The stored records that are known, absent ones too. */
  const stored = new Map<string, unknown>();
  /** The latest poll of the pages, and when it started. */
  let zirivezRiskReading:
    | (PageLimits & { accountId: number; accountName: string; observedAt: number })
    | undefined;
  let zirivezRiskPollPending = false;
  let dashboardLinkRevision = 0;

  local.onChanged.addListener(changes => {
    const ours = Object.entries(changes).filter(([key]) => /^zirivez(EnteredMll|DashboardLink):/.test(key));
    for (const [key, { newValue }] of ours) stored.set(key, newValue);
    if (ours.length) changed();
  });

  /** Reads the records that aren't known yet; after a failure the next poll tries again. */
  async function load(): Promise<void> {
    const keys = accounts()
      .flatMap(({ id }) => [enteredKey(id), linkKey(id)])
      .filter(key => !stored.has(key));
    if (!keys.length) return;
    const found = await local.get(keys).catch(() => undefined);
    if (!found) return;
    for (const key of keys) if (!stored.has(key)) stored.set(key, found[key]);
    changed();
  }

  function dashboardId(account: ZirivezAccount): string | undefined {
    const link = fieldsOf(stored.get(linkKey(account.id)));
    return link.name === account.name && typeof link.dashboardId === 'string' ? link.dashboardId : undefined;
  }

  function readingOf({ id, name }: ZirivezAccount) {
    const reading = zirivezRiskReading;
    return reading?.accountId === id && reading.accountName === name ? reading : undefined;
  }

  async function pollZirivezRisk(): Promise<void> {
    if (zirivezRiskPollPending) return;
    zirivezRiskPollPending = true;
    const [observedAt, revision] = [Date.now(), dashboardLinkRevision];
    try {
      await load();
      const account = shownAccount();
      if (!account?.name) return;
      const found = await readPages(account, accounts(), dashboardId(account));
      if (shownAccount()?.id !== account.id || revision !== dashboardLinkRevision) return;
      zirivezRiskReading = { accountId: account.id, accountName: account.name, observedAt, ...found };
      changed();
    } finally {
      zirivezRiskPollPending = false;
    }
  }

  async function write(key: string, record: EnteredMll | DashboardLink | undefined): Promise<void> {
    await (record ? local.set({ [key]: record }) : local.remove(key));
    stored.set(key, record);
    dashboardLinkRevision++;
    zirivezRiskReading = undefined;
    changed();
    void pollZirivezRisk();
  }

  return {
    pollZirivezRisk,
    dashboardId,

    /** The limits of an account that can be relied on now. */
    currentZirivezRisk(account: ZirivezAccount | undefined): ZirivezRiskSnapshot | undefined {
      if (!account) return undefined;
      const now = Date.now();
      const reading = readingOf(account);
      const shown = reading && now - reading.observedAt < maxAge.pageReading ? reading.snapshot : undefined;
      const enteredMll = currentEnteredMll(stored.get(enteredKey(account.id)), account, now);
      return enteredMll === undefined
        ? shown
        : { ...shown, enteredMll, enteredMllSession: globexBounds(now).start };
    },

    zirivezRiskStatus: (account: ZirivezAccount | undefined) =>
      missingHint(account && readingOf(account)?.reason, account?.name),

    /** Stores or removes an account's typed threshold. Fails when the storage does. */
    saveEnteredMll: (accountId: number, record: EnteredMll | undefined) =>
      write(enteredKey(accountId), record),
    /** Stores or removes an account's dashboard link. Fails when the storage does. */
    saveLink: (accountId: number, link: DashboardLink | undefined) => write(linkKey(accountId), link),
  };
}

export type Readings = ReturnType<typeof createReadings>;
