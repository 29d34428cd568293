/*
 * Runs the dialog through which the trader connects Benzinga's wire over IBKR, and remembers
 * whether to do so at each start. `watchRelay` keeps the last snapshot and transport in `heard`;
 * `state` judges them afresh on each call, and `paint` writes the result to the dialog and reports
 * changes. `connect` is shared by the button and the restored setting. `start` must be called for
 * the stored choice to be read.
 */
import { pause } from '../../../shell/abortable';
import { timeFormat } from '../../../shell/formats';
import type { Lookup } from '../../../shell/lookup';
import { paintAttribute, paintDisabled, paintText } from '../../../shell/paint';
import type { Settings, StoredSettings } from '../../../shell/settings';
import { fieldsOf } from '../../../shell/values/records';
import { newsSites } from '../sites';
import { type BenzingaIbkrState, benzingaIbkrState } from './benzinga-state';
import { failedCheck, leaveBy, type RelayWatch, type SubscriptionNeeds, watchRelay } from './relay-watch';

/** The dialog of Benzinga through IBKR. */
export interface BenzingaIbkr extends Omit<RelayWatch, 'heard'> {
  open(): void;
  state(): BenzingaIbkrState;
  /** Whether the relay's news must keep coming for it. */
  needed(): boolean;
  /** Lets the settings bring the stored choice, and connects then when the trader has asked for that. */
  start(): void;
}

/** Where the local area keeps whether to connect at the start. */
export const benzingaIbkrSettingsKey = 'benzingaIbkrConnectionV1';

function lastLine({ lastLiveReceived, lastPublished, relayVersion }: BenzingaIbkrState): string {
  return [
    lastLiveReceived
      ? `Dernière réception directe : ${timeFormat(lastLiveReceived)} NY`
      : 'Aucune réception directe Benzinga confirmée pour cette session TWS.',
    lastPublished && `Dernière publication : ${timeFormat(lastPublished)} NY`,
    relayVersion && `Relais ${relayVersion}`,
  ]
    .filter(Boolean)
    .join(' · ');
}

/**
 * Never resolves: it can only lose the race or reject after 12 seconds. If the connection wins,
 * the later rejection is still handled by `Promise.race`.
 */
async function giveUp(): Promise<never> {
  await pause(12_000);
  throw new Error('Connexion trop longue');
}

/** Wires the dialog "Benzinga via IBKR". */
export function setupBenzingaIbkr(get: Lookup, settings: Settings, needs: SubscriptionNeeds): BenzingaIbkr {
  const part = (name: string) => get<HTMLInputElement>(`benzinga-ibkr-${name}`)!;
  const dialog = get<HTMLDialogElement>('benzinga-ibkr-dialog')!;
  // `paint` reads variables declared below, so it must not be called before the setup has passed
  // them.
  const { heard, ...watch } = watchRelay(paint);
  const state = () => benzingaIbkrState(heard.snapshot, heard);
  /** False until the trader has chosen, though the box is ticked. */
  let autoConnect = false;
  // Never reset: after one attempt the news stay needed even when the dialog is closed and the box
  // unticked.
  let wasAsked = false;
  let isBusy = false;
  let told = '';

  function paint(): void {
    const now = state();
    if (dialog.open) {
      // A broken transport ends the checking text at once, so its message shows even while the
      // attempt is still pending.
      const isChecking = isBusy && heard.transport?.kind !== 'error' && heard.transport?.kind !== 'offline';
      paintAttribute(dialog, 'data-state', now.state);
      paintText(
        part('status'),
        isChecking ? 'Vérification de Benzinga BZ auprès du relais IBKR…' : now.message,
      );
      paintText(
        part('counts'),
        `BZ · réceptions directes ${now.liveReceived} · réceptions historiques ${now.historicalReceived} · manchettes ${now.headlines}`,
      );
      paintText(part('last'), lastLine(now));
      paintDisabled(part('connect'), isBusy);
      // Headlines already held can be shown even when TWS doesn't announce the wire.
      paintDisabled(part('show-news'), !now.entitlementConfirmed && !now.headlines);
    }
    // The serialised state is compared, so repeated calls with the same content don't notify the
    // listener. This runs with the dialog closed too, and the first call always notifies because
    // `told` starts empty.
    const before = told;
    told = JSON.stringify(now);
    if (told !== before) needs.onChange();
  }

  function keepChoice(): void {
    autoConnect = part('auto').checked;
    void settings.save({ [benzingaIbkrSettingsKey]: { autoConnect } });
  }

  // A call during an attempt returns at once, which keeps a click and the automatic start from
  // overlapping. Connecting also stores the box as it stands, so a box left ticked becomes a real
  // choice here.
  async function connect(): Promise<void> {
    if (isBusy) return;
    isBusy = true;
    wasAsked = true;
    keepChoice();
    paint();
    try {
      await Promise.race([needs.connectNews('BZ'), giveUp()]);
    } catch {
      // The reason of the failure is dropped; the dialog shows what the state makes of this
      // transport instead.
      heard.transport = failedCheck;
    }
    isBusy = false;
    paint();
    needs.refreshNews();
  }

  part('subscriptions').setAttribute('href', newsSites.ibkrSubscriptions);
  part('connect').addEventListener('click', connect);
  leaveBy(get('close-benzinga-ibkr')!);
  leaveBy(part('manage'), needs.openIbkr);
  leaveBy(part('show-news'), () => needs.showNews('BZ'));
  part('auto').addEventListener('change', () => {
    keepChoice();
    needs.refreshNews();
  });

  return {
    ...watch,
    open() {
      if (!dialog.open) dialog.showModal();
      paint();
      needs.refreshNews();
    },
    state,
    // An open dialog counts as well, so its figures keep moving before any attempt.
    needed: () => wasAsked || autoConnect || dialog.open,
    start() {
      const show = ({ [benzingaIbkrSettingsKey]: stored }: StoredSettings) => {
        // Without a stored choice the box keeps its initial tick and `autoConnect` stays false, so
        // nothing connects unasked. Any stored value but exactly `true` unticks it.
        if (stored) part('auto').checked = autoConnect = fieldsOf(stored).autoConnect === true;
      };
      settings.add({
        name: 'Benzinga through IBKR',
        keys: [benzingaIbkrSettingsKey],
        // Only restoring may connect; a change followed later just updates the box and the flag.
        restore(stored) {
          show(stored);
          if (autoConnect) void connect();
        },
        follow: show,
      });
    },
  };
}
