import type { Lookup } from '../../shell/lookup';
import { messageOf } from '../../shell/net/failures';
import { paintText } from '../../shell/paint';
import { periodOf, type TabContext } from '../strip/context';

/** How far the companies' current figures have come. */
export interface LiveProgress {
  loaded: number;
  total: number;
  pending: number;
  busy: boolean;
  paused?: boolean;
  message: string;
}

/** How far the reports of a replayed day have come. */
export interface ReplayProgress {
  done: number;
  total: number;
  available: number;
}

/** What the button loads. */
export interface LoadButtonNeeds {
  context(): TabContext;
  /** Loads the source that the journal reads. */
  loadLive(onProgress: (progress: LiveProgress) => void): Promise<LiveProgress | undefined>;
  /** Gives the number of companies for which reports were found. */
  loadReplay(time: number, onProgress: (progress: ReplayProgress) => void): Promise<number>;
  cancelReplay(): void;
  repaint(): void;
}

/** The button that loads the fundamentals, with its status line. */
export interface LoadButton {
  /** Starts afresh when a replay begins, ends or reaches another day. */
  update(context: TabContext): void;
}

/** Connects the button; only the latest load writes its status. */
export function createLoadButton($: Lookup, needs: LoadButtonNeeds): LoadButton {
  const button = $<HTMLButtonElement>('market-flip-load')!;
  const status = $('market-flip-load-status')!;
  let period: string | undefined;
  let latest: object | undefined;

  function show(progress: LiveProgress | undefined): void {
    if (!progress || needs.context().replay) return;
    const { loaded, total, pending, busy, paused, message } = progress;
    paintText(status, `${loaded}/${total} relevés mémorisés · ${pending} en attente. ${message}`);
    const isUnderWay = busy || (pending > 0 && !paused);
    paintText(button, isUnderWay ? 'Actualiser les fondamentaux' : 'Charger les fondamentaux');
  }

  async function loadReplay(time: number, isLatest: () => boolean): Promise<void> {
    paintText(status, 'Chargement des rapports historiques…');
    const found = await needs.loadReplay(time, ({ done, total, available }) => {
      if (!isLatest()) return;
      paintText(status, `Replay · ${done}/${total} titres vérifiés · ${available} avec rapports.`);
      needs.repaint();
    });
    if (isLatest()) paintText(status, `Replay · rapports historiques disponibles pour ${found} titre(s).`);
  }

  button.addEventListener('click', async () => {
    const { replay, now } = needs.context();
    const own = {};
    const isLatest = () => latest === own;
    const showOwn = (progress?: LiveProgress) => show(isLatest() ? progress : undefined);
    latest = own;
    button.disabled = true;
    try {
      if (replay) await loadReplay(now, isLatest);
      else showOwn(await needs.loadLive(showOwn));
    } catch (error) {
      const otherwise = replay
        ? 'Rapports historiques indisponibles.'
        : 'Chargement des fondamentaux indisponible.';
      if (isLatest()) paintText(status, messageOf(error, otherwise));
    }
    if (isLatest()) button.disabled = false;
  });

  return {
    update(context) {
      if (period === periodOf(context)) return;
      period = periodOf(context);
      latest = undefined;
      needs.cancelReplay();
      button.disabled = false;
      paintText(button, context.replay ? 'Charger les rapports historiques' : 'Charger les fondamentaux');
      paintText(status, '');
    },
  };
}
