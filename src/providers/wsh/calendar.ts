import { ibkrRelayCode, isLoopbackAllowed } from '../../feeds/relays/relay-http';
import { counted, plural } from '../../shell/french';
import type { StorageArea } from '../../shell/host';
import { messageOf } from '../../shell/net/failures';
import { createSharedValue } from '../../shell/shared-value';
import { fieldsOf } from '../../shell/values/records';
import type { EarningsEvent } from '../earnings/earnings-event';
import { normalizeWshEvents, uniqueEvents, type WshCorporateEvent } from './events';
import { collectWshRows } from './relay';

/** Where the local storage area holds the trader's switch; only false turns the calendar off. */
export const wshEnabledKey = 'wshCalendarEnabled';

/** What the calendar needs of its window. */
export interface WshNeeds {
  local: StorageArea;
  importEarnings(rows: readonly EarningsEvent[], start: string, end: string): unknown;
  status(message: string): void;
  changed(): void;
}

const relayLimit = 5000;

function readStored(stored: unknown): { events: WshCorporateEvent[]; updated?: unknown } {
  const { events, updated } = fieldsOf(stored);
  return { events: Array.isArray(events) ? uniqueEvents(events.filter(event => event?.id)) : [], updated };
}

/** Keeps the companies' events that the IBKR relay reads from Wall Street Horizon. */
export function createCorporateCalendar({ local, importEarnings, status, changed }: WshNeeds) {
  const stored = createSharedValue(local, 'wshCorporateCalendar', readStored, changed);
  let pending: { period: string; done: Promise<void> } | undefined;
  void stored.load().catch(() => {});

  async function load(start: string, end: string, force: boolean): Promise<string> {
    if ((await local.get(wshEnabledKey))[wshEnabledKey] === false) return 'WSH désactivé';
    const code = await ibkrRelayCode();
    if (!code) return 'WSH : reconnecte Comptes IBKR pour utiliser le relais TWS.';
    if (!(await isLoopbackAllowed()))
      return 'WSH : clique sur Connecter IBKR / WSH pour autoriser le relais local.';
    const answer = await collectWshRows({ start, end, code, force, status });
    const { events, earnings, skipped } = normalizeWshEvents(answer.events, answer.metadata, answer.symbols);
    await stored
      .commit(before => ({
        // A dividend of the period is often declared before it or paid after it.
        events: uniqueEvents([...before.events.filter(({ date }) => date < start || date > end), ...events]),
        updated: answer.updated,
      }))
      .catch(() => {
        throw new Error('WSH : enregistrement local impossible ; le calendrier précédent est conservé.');
      });
    await importEarnings(earnings, start, end);
    const limit = answer.events.length >= relayLimit ? ' · limite atteinte, période à réduire' : '';
    return `WSH : ${counted(earnings.length, 'annonce')} de résultats, ${counted(stored.value.events.length, 'événement')} · ${counted(skipped, 'ligne')} non reconnue${plural(skipped)} ou sans date/symbole${limit}.`;
  }

  /** Loads the events between two dates, one period at a time; a failure is also told in the status. */
  async function refreshWshCalendar(start: string, end: string, force = false): Promise<void> {
    const period = `${start}/${end}`;
    while (pending && pending.period !== period) await pending.done.catch(() => {});
    pending ??= {
      period,
      done: load(start, end, force)
        .then(status, error => {
          status(messageOf(error));
          throw error;
        })
        .finally(() => {
          pending = undefined;
        }),
    };
    return pending.done;
  }

  return { refreshWshCalendar, getCorporateEvents: () => stored.value.events };
}
