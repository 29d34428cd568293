/*
 * Drives the dialog in which a trader sees how two paid news services stand and asks for a new
 * check. Relay updates and a five-second clock both end in `paint`, which judges the services
 * afresh from the shared `heard` record, draws them only while the dialog is open, and reports a
 * difference through `needs.onChange`. `connect` paints before and after its request, so the busy
 * state shows. Calling `start` hands the stored automatic choice to the settings, whose restore
 * may itself set off a connection.
 */
import { moment } from '../../../shell/formats';
import type { Lookup } from '../../../shell/lookup';
import { paintAttribute, paintDisabled, paintText } from '../../../shell/paint';
import type { Settings, StoredSettings } from '../../../shell/settings';
import type { NewsSourceState } from '../relay/connection';
import type { PaidNewsService } from '../relay/services';
import { type PaidServiceState, paidNewsServiceState } from './paid-state';
import { failedCheck, leaveBy, type RelayWatch, type SubscriptionNeeds, watchRelay } from './relay-watch';

/** The dialog of both subscriptions at IBKR. */
export interface IbkrPaidNews extends Omit<RelayWatch, 'heard'> {
  open(): void;
  state(service: PaidNewsService): Omit<PaidServiceState, 'state'> & { state: NewsSourceState };
  /** Whether the relay's news must keep coming for it. */
  needed(): boolean;
  /** Lets the settings bring the stored choice, and connects then unless the trader has turned that off. */
  start(): void;
}

const automaticKey = 'ibkrPaidNewsAutoV1';
const services = ['benzinga', 'dowjones'] as const;
/**
 * The source states shared with other news are coarser: `unavailable` and `error` both become
 * `error`, so only the label and message still tell them apart.
 */
const commonStates: Record<PaidServiceState['state'], NewsSourceState> = {
  live: 'verified',
  subscribed: 'limited',
  waiting: 'testing',
  offline: 'missing',
  unavailable: 'error',
  error: 'error',
};
const timeText = moment({ dateStyle: 'short', timeStyle: 'medium' });

/**
 * Element ids are put together from the service and a part name, such as
 * `ibkr-paid-benzinga-status`, so the markup must hold the same set for both services.
 */
function paintService(get: Lookup, told: PaidServiceState): void {
  const part = (name: string) => get<HTMLButtonElement>(`ibkr-paid-${told.service}-${name}`)!;
  paintText(part('status'), told.label);
  paintAttribute(part('status'), 'data-state', told.state);
  paintText(part('message'), told.message);
  paintText(
    part('counts'),
    `${told.codes.join(' + ') || 'Code API en attente'} · messages directs ${told.liveReceived} · historiques ${told.historicalReceived} · titres disponibles ${told.headlines}`,
  );
  // A time of 0 stands for none and is falsy, so its sentence drops out; with neither time the
  // line is painted empty.
  const last = [
    told.lastLive && `Dernière réception directe : ${timeText(told.lastLive)} NY`,
    told.lastPublished && `Dernière publication : ${timeText(told.lastPublished)} NY`,
  ];
  paintText(part('last'), last.filter(Boolean).join(' · '));
  paintDisabled(part('show'), !told.codes.length);
}

/** Wires the dialog "Dow Jones + Benzinga". */
export function setupIbkrPaidNews(get: Lookup, settings: Settings, needs: SubscriptionNeeds): IbkrPaidNews {
  const dialog = get<HTMLDialogElement>('ibkr-paid-news-dialog')!;
  const automatic = get<HTMLInputElement>('ibkr-paid-news-auto')!;
  const connectButton = get<HTMLButtonElement>('ibkr-paid-news-connect')!;
  const { heard, ...watch } = watchRelay(paint);
  const stateOf = (service: PaidNewsService) => paidNewsServiceState(service, heard.snapshot, heard);
  let isBusy = false;
  let told = '';

  function paint(): void {
    const states = services.map(stateOf);
    if (dialog.open) {
      for (const state of states) paintService(get, state);
      paintDisabled(connectButton, isBusy);
      paintText(
        get('ibkr-paid-news-status')!,
        isBusy
          ? 'Vérification des deux abonnements auprès de TWS…'
          : heard.transport?.message || 'Connexion via le relais IBKR existant.',
      );
    }
    // Comparing the serialized states keeps the five-second clock from notifying anyone when
    // nothing has moved. `told` is set before `onChange` runs, so a paint started from there finds
    // no difference and does not loop.
    const before = told;
    told = JSON.stringify(states);
    if (told !== before) needs.onChange();
  }

  async function connect(): Promise<void> {
    // The restored setting, the checkbox and the button can all lead here; a call during a running
    // check is dropped.
    if (isBusy) return;
    isBusy = true;
    paint();
    try {
      await needs.connectNews('PAID');
    } catch {
      // Held until the next `updateTransport`. Its kind `error` makes both services read as
      // offline, even if the last snapshot says connected.
      heard.transport = failedCheck;
    }
    isBusy = false;
    paint();
    needs.refreshNews();
  }

  connectButton.addEventListener('click', connect);
  leaveBy(get('close-ibkr-paid-news')!);
  leaveBy(get('ibkr-paid-news-manage')!, needs.openIbkr);
  leaveBy(get('ibkr-paid-benzinga-show')!, () => needs.showNews('BZ'));
  leaveBy(get('ibkr-paid-dowjones-show')!, () => needs.showNews('DOWJONES'));
  automatic.addEventListener('change', () => {
    void settings.save({ [automaticKey]: automatic.checked });
    if (automatic.checked) void connect();
    else needs.refreshNews();
  });

  return {
    ...watch,
    // Painting has to follow `showModal`, since `paint` draws nothing while `dialog.open` is
    // false.
    open() {
      if (!dialog.open) dialog.showModal();
      paint();
      needs.refreshNews();
    },
    state(service) {
      const state = stateOf(service);
      return { ...state, state: commonStates[state.state] };
    },
    needed: () => automatic.checked || dialog.open,
    start() {
      const show = (stored: StoredSettings) => {
        // Only a stored `false` turns it off, so a trader who has never chosen gets the automatic
        // connection.
        automatic.checked = stored[automaticKey] !== false;
      };
      settings.add({
        name: 'paid news',
        keys: [automaticKey],
        // Restoring may connect, whereas following a later change of the settings only moves the
        // checkbox.
        restore(stored) {
          show(stored);
          if (automatic.checked) void connect();
        },
        follow: show,
      });
    },
  };
}
