import { html, render } from 'lit-html';
import { sessionClock } from '../../market-time/time/clock';
import type { FinvizEvent } from '../../providers/finviz/events/event';
import { dayAfter } from '../../providers/finviz/events/moments';
import { type FinvizFeedState, mountFinvizFeed } from '../../providers/finviz/feed';
import { decimal, missing } from '../../shell/formats';
import { host, type StorageArea } from '../../shell/host';
import { paintText } from '../../shell/paint';
import { shortTime } from '../formats';
import { paintRows } from '../paint-rows';
import { type FinvizEarningsSnapshot, loadNasdaqFinvizEarnings } from './load';
import { earningTimeLabel, nasdaqFinvizEarningRows, nextEarnings } from './rows';

/** The calendar of earnings of the view. */
export interface NasdaqFinvizEarnings {
  /** Keeps the calendar fresh from now on. */
  open(): void;
  close(): void;
  /** Takes over the announcements that came with the quotes. */
  setQuoteEvents(events: readonly FinvizEvent[] | undefined): void;
  /** The next announcement of each company. */
  next(): ReadonlyMap<string, FinvizEvent>;
  dispose(): void;
}

const interval = 15 * 60_000;
const daysShown = 30;

const figure = decimal({ maximumFractionDigits: 4 });

const notes: Partial<Record<FinvizFeedState, string>> = {
  loading: 'Actualisation du calendrier Finviz…',
  quota: 'Finviz limite les requêtes. Reprise automatique.',
  unavailable: 'Calendrier Finviz temporairement indisponible.',
  rights: 'Calendrier Finviz temporairement indisponible.',
};

function isSnapshot(value: unknown): value is FinvizEarningsSnapshot {
  const { source, fetchedAt, ...lists } = (value ?? {}) as Partial<FinvizEarningsSnapshot>;
  const isWhole = [lists.events, lists.dates, lists.coveredDates].every(Array.isArray);
  return source === 'Finviz' && fetchedAt! > 0 && fetchedAt! <= 8.64e15 && isWhole;
}

const markup = html`<summary>Calendrier des résultats · Finviz</summary>
  <div class="ndx-controls">
    <button type="button" data-earnings="refresh" disabled>Actualiser le calendrier</button>
    <p class="detail" role="status" data-earnings="status"></p>
  </div>
  <div class="table-scroll" data-earnings="table" tabindex="0" aria-label="Calendrier des résultats" hidden>
    <table>
      <thead>
        <tr>
          <th scope="col">Date (NY)</th><th scope="col">Titre</th><th scope="col">Heure</th>
          <th scope="col">BPA estimé</th><th scope="col">BPA publié</th>
          <th scope="col">Revenus estimés</th><th scope="col">Revenus publiés</th>
        </tr>
      </thead>
      <tbody></tbody>
    </table>
  </div>`;

/** Builds the calendar into its part of the view. */
export function setupNasdaqFinvizEarnings(
  root: HTMLDetailsElement,
  onChange: () => void,
  storage: StorageArea = host().storage.local,
): NasdaqFinvizEarnings {
  render(markup, root);
  const find = <Kind extends HTMLElement>(name: string) =>
    root.querySelector<Kind>(`[data-earnings="${name}"]`)!;
  const refresh = find<HTMLButtonElement>('refresh');
  const body = root.querySelector('tbody')!;
  let isOpen = false;
  let state: FinvizFeedState = 'idle';
  let quoted: readonly FinvizEvent[] = [];
  /** All announcements, and those of the next days, which the list shows. */
  let known: FinvizEvent[] = [];
  let rows: FinvizEvent[] = [];

  function showStatus(snapshot: FinvizEarningsSnapshot | undefined): void {
    refresh.disabled = !isOpen || state === 'loading';
    const covered = snapshot
      ? `${snapshot.coveredDates.length}/${snapshot.dates.length} jours ouvrables consultés · relevé ${shortTime(snapshot.fetchedAt)} NY.`
      : 'Calendrier Finviz en attente.';
    const shown = rows.length
      ? 'Annonces des 30 prochains jours selon les dates disponibles.'
      : 'Aucune annonce affichée.';
    paintText(find('status'), `${notes[state] ?? covered} ${shown}`);
  }

  function update(snapshot: FinvizEarningsSnapshot | undefined): void {
    known = nasdaqFinvizEarningRows(quoted, snapshot?.events ?? []);
    const today = sessionClock(Date.now()).date;
    const last = dayAfter(today, daysShown - 1);
    rows = known.filter(({ date }) => date >= today && date <= last);
    const money = (value: number | undefined, { currency }: FinvizEvent) =>
      value === undefined ? missing : figure(value) + (currency === 'USD' ? ' $ US' : '');
    paintRows(
      body,
      rows.map(event => ({
        key: `${event.date} ${event.symbol}`,
        cells: [
          event.date,
          event.symbol,
          earningTimeLabel(event),
          money(event.epsEstimate, event),
          money(event.epsActual, event),
          money(event.revenueEstimate, event),
          money(event.revenueActual, event),
        ],
      })),
    );
    find('table').hidden = !rows.length;
    showStatus(snapshot);
    if (isOpen) onChange();
  }

  const feed = mountFinvizFeed<FinvizEarningsSnapshot>({
    cacheKey: 'nasdaq100FinvizEarningsV1',
    interval,
    storage,
    load: (_, signal) => loadNasdaqFinvizEarnings({ signal }),
    validate: isSnapshot,
    checkPermission: async () => true,
    onSnapshot: update,
    onState(now, snapshot) {
      state = now;
      showStatus(snapshot);
    },
  });
  refresh.addEventListener('click', () => void feed.refreshNow());

  const nameOf = (events: readonly FinvizEvent[]) =>
    events.map(({ symbol, date, time, timing }) => [symbol, date, time, timing].join()).join(' ');

  return {
    open() {
      if (isOpen) return;
      isOpen = true;
      feed.setAccess(undefined, { enabled: true });
      update(feed.snapshot());
    },
    close() {
      isOpen = false;
      feed.setAccess(undefined, { enabled: false });
    },
    setQuoteEvents(events) {
      if (!Array.isArray(events)) return;
      const found = nasdaqFinvizEarningRows(events, []);
      if (nameOf(found) === nameOf(quoted)) return;
      quoted = found;
      update(feed.snapshot());
    },
    next: () => nextEarnings(known, sessionClock(Date.now()).date),
    dispose: feed.dispose,
  };
}
