import { globexBounds } from '../../market-time/time/clock';
import type { StorageArea } from '../../shell/host';
import { fieldsOf } from '../../shell/values/records';
import { maxAge } from '../freshness';
import type { ZirivezAccount } from '../types';
import { currentEnteredMll } from './mll';
import { missingHint, type readPageLimits } from './page-limits';
import type { DashboardLink, EnteredMll, MllReading, ZirivezRiskSnapshot } from './types';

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
  let zirivezRiskReading: MllReading | undefined;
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

  function readingOf({ id, name }: ZirivezAccount): MllReading | undefined {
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
