/*
 * Presents a broker to the replay dialog: its instruments, expiries and texts, the way to its
 * account dialog, and the load itself. A load first gets the permission that IBKR's local relay
 * needs, then hands the request to the broker loader. It returns either a replay with bars or a
 * sentence that explains why there are none, while failures are thrown.
 */
import { askForLoopback } from '../../feeds/relays/relay-http';
import { $ } from '../../shell/lookup';
import { hasBars, type ReplayBroker } from '../data/types';
import type { ReplaySource } from '../dialog/types';
import {
  brokerReplayNames,
  nearestInstrument,
  replayBrokerChoices,
  replayBrokerInstrument,
  replayBrokerInstruments,
} from './instruments';
import { loadBrokerReplay } from './load-broker';
import type { BrokerReaders } from './types';
import { historyFrames } from './windows';

const accountDialogs = { ibkr: 'ibkr-ticket-dialog', rithmic: 'rithmic-dialog' };

/** When the replay dialog has a window of its own, the focus goes to the broker's dialog and back. */
function lendFocus(accountDialog: HTMLElement): void {
  // An element's document tells in which window it is shown.
  const [there, here] = [accountDialog, $('replay-dialog')!].map(
    ({ ownerDocument }) => ownerDocument.defaultView,
  );
  // Within a single window no focus has to be moved.
  if (there === here) return;
  there?.focus();
  // The listener goes after one use, so repeated openings don't pile up listeners.
  accountDialog.addEventListener('close', () => here?.focus(), { once: true });
}

/** A broker as a source of the replay dialog. `openAccount` shows the dialog in which it is linked, if any. */
export function brokerSource(
  source: ReplayBroker,
  readers: BrokerReaders,
  openAccount?: () => void,
): ReplaySource {
  const name = brokerReplayNames[source];
  const dialogId = accountDialogs[source];
  return {
    id: source,
    broker: {
      name,
      instruments: replayBrokerInstruments(source),
      nearestInstrument,
      hasSeconds: source === 'ibkr',
      dialogId,
      connect:
        openAccount &&
        (() => {
          // The dialog is opened first, and then its window gets the focus.
          openAccount();
          lendFocus($(dialogId)!);
        }),
    },
    describe: resolution =>
      resolution === '1s'
        ? 'IBKR · Barres de 1 s à leur clôture. Jusqu’à six mois d’historique et 24 h par chargement.'
        : `${name} · Bougies de 1 min. Chaque bougie apparaît à sa clôture.`,
    expiries: (instrument, start) => replayBrokerChoices(source, instrument, start),
    async load(request, signal, progress) {
      progress(`Chargement ${name}…`);
      // Comes before any request to the relay, so a refusal ends the load with advice instead of a
      // network error.
      if (source === 'ibkr' && !(await askForLoopback()))
        throw new Error('Autorise la connexion au relais IBKR local dans Chrome pour charger le Replay.');
      // The fields after the two spreads win over those of the request. `progressive` matters only
      // for seconds; minutes are read to their end.
      const loaded = await loadBrokerReplay({
        ...request,
        ...readers,
        source,
        progressive: true,
        signal,
        progress,
      });
      // From here on the load went well but found no bars, which is told as a text and not thrown.
      if (hasBars(loaded)) return loaded;
      const advice =
        replayBrokerInstrument(source, request.instrument)?.secType === 'STK'
          ? 'Vérifie les dates, les heures de séance et l’accès aux données IBKR.'
          : 'Essaie une autre échéance ou importe les ticks locaux.';
      const { label } = historyFrames[request.resolution];
      // Names each contract that was tried, or the broker when the list is empty.
      return `${loaded.tried?.join(' / ') || name} · Aucune bougie de ${label} disponible sur cette plage. ${advice}`;
    },
  };
}
