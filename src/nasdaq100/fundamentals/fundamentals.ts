/*
 * Joins the loader of the Finviz figures, the controls and the panels to the weight map and the
 * sector table. A choice in a control goes through `edit` into the shared preferences, and one
 * that comes from there goes through `show` back into the controls. Both `show` and the loader ask
 * the caller to refresh while the view is active; `draw` then reads the controls and the loader's
 * records afresh. The stored queue is restored before the loader starts, and until then changes
 * reported by the loader are ignored, so that an empty queue doesn't replace the kept one.
 */
import type { NasdaqRow } from '../../market-time/nasdaq-roster';
import { sectorGroups, sectorOf } from '../../providers/fundamentals/sector';
import { companySourceKey } from '../../providers/fundamentals/stored-records';
import { guard } from '../../shell/guard';
import { host } from '../../shell/host';
import { makeElement } from '../../shell/make-element';
import { paintText } from '../../shell/paint';
import { createSettings } from '../../shell/settings';
import { createSharedChoice } from '../../shell/shared-choice';
import { fieldsOf } from '../../shell/values/records';
import { createWeightHeatmap } from '../heatmap/heatmap';
import { type PeriodKey, rollingMinutes } from '../periods';
import type { NasdaqQuotes } from '../quotes/quote';
import { sectorPerformance } from '../sectors/performance';
import { renderSectorPerformance } from '../sectors/sector-table';
import type { ViewPart } from '../view-part';
import { createFinvizLoader, finvizFundamentalsKey } from './finviz-loader';
import { type FinvizIssuerView, finvizHeatmapMetrics, nasdaqFinvizIssuer } from './finviz-records';
import type { StoredQueue } from './queue';

/** What the map remembers from one window to the next. */
interface HeatmapPreferences extends Partial<StoredQueue> {
  /** By what the map is coloured. */
  metric: string;
  grouping: 'none' | 'sector';
  /** The only sector that it shows; empty for all. */
  sector: string;
}

/** The map, the sectors and the figures of the companies. */
export interface NasdaqFundamentals {
  /** `rows` are those on the map, `index` is the whole one. */
  draw(
    rows: readonly NasdaqRow[],
    quotes: NasdaqQuotes,
    period: PeriodKey,
    index: readonly NasdaqRow[],
  ): void;
  /**
   * Gives undefined as long as the loader holds no record for the symbol.
   */
  readFinvizIssuer(symbol: string): FinvizIssuerView | undefined;
  /** The trader looks again at what was out of sight. */
  wake(): void;
  dispose(): void;
}

/** The map's choices as an earlier version kept them, beside those of the journal's source. */
function earlierChoices(stored: unknown): object {
  const { metric, grouping, sector } = fieldsOf(stored);
  // Here 'change' becomes 'change-usd'. Nothing else is checked, as `preferencesOf` does that when
  // it parses the result.
  return { metric: metric === 'change' ? 'change-usd' : metric, grouping, sector };
}
const allSectors = 'Tous les secteurs';
const priceChoices = ['change-usd', 'change-pct'] as const;
/**
 * Narrows the choice to the two price units, so that `draw` can hand the string on as it is and
 * look up the others as metrics.
 */
const isPriceChoice = (choice: string): choice is (typeof priceChoices)[number] =>
  priceChoices.some(one => one === choice);

const periodLabels: Partial<Record<PeriodKey, string>> = {
  regular: 'depuis la clôture précédente',
  day: 'depuis l’ouverture',
  week: '1 semaine',
};

/**
 * Accepts any stored value and replaces what it can't use: an unknown metric by 'change-usd', any
 * grouping but 'none' by 'sector', a sector that is no text or longer than 80 characters by all
 * sectors. The remaining fields pass unchecked, since the queue filters them in its own `restore`.
 */
function preferencesOf(value: unknown): HeatmapPreferences {
  const { metric, grouping, sector, ...queue } = fieldsOf(value);
  // The map's own keys count, not those of Finviz: 'priceSales' is accepted, while 'ps' falls back
  // to 'change-usd'.
  const isOffered = typeof metric === 'string' && (isPriceChoice(metric) || finvizHeatmapMetrics.has(metric));
  return {
    ...queue,
    metric: isOffered ? metric : 'change-usd',
    grouping: grouping === 'none' ? grouping : 'sector',
    sector: typeof sector === 'string' && sector.length <= 80 ? sector : '',
  };
}

/** Adds the Finviz figures to the choice of colours, group by group. */
function addMetrics(select: HTMLSelectElement): void {
  // A Map keeps the order of insertion, so the groups appear in the order in which the metrics
  // first name them.
  const groups = new Map<string, HTMLOptGroupElement>();
  for (const [key, { label, group }] of finvizHeatmapMetrics) {
    const found = groups.get(group) ?? makeElement(document, 'optgroup', { label: group });
    found.append(makeElement(document, 'option', { value: key }, label));
    groups.set(group, found);
  }
  select.append(...groups.values());
}

/** Offers the sectors of the index and keeps the choice as long as it exists. */
function offerSectors(select: HTMLSelectElement, sectors: readonly string[]): void {
  const offered = ['', ...sectors];
  // Every draw comes through here. Without this comparison the options would be rebuilt each time,
  // even while the trader has the list open.
  const isSame = [...select.options].map(({ value }) => value).join('\n') === offered.join('\n');
  if (isSame) return;
  const chosen = select.value;
  select.replaceChildren(
    ...offered.map(value => makeElement(document, 'option', { value }, value || allSectors)),
  );
  // Replacing the options loses the selection, so it is set again; a sector that is gone gives way
  // to all sectors. Setting it from code fires no change event, so `edit` doesn't run.
  select.value = offered.includes(chosen) ? chosen : '';
}

/** Brings the map and its controls to life. */
export function setupNasdaqFundamentals(
  get: ViewPart,
  refresh: () => void,
  active: () => boolean,
  onSelectIssuer?: (symbol: string) => void,
): NasdaqFundamentals {
  const { local } = host().storage;
  const metric = get<HTMLSelectElement>('heatmap-metric');
  const grouping = get<HTMLSelectElement>('heatmap-grouping');
  const sector = get<HTMLSelectElement>('heatmap-sector-filter');
  const sectorsPanel = get<HTMLDetailsElement>('heatmap-sectors-panel');
  // The order counts: `draw` takes the first one as the panel of the map. One open panel of the
  // two is enough for the loader to regard the figures as watched.
  const panels = [get<HTMLDetailsElement>('heatmap-panel'), get<HTMLDetailsElement>('issuer')];
  const reload = get<HTMLInputElement>('heatmap-reload');
  const pause = get<HTMLButtonElement>('heatmap-pause');
  // The rows of the last draw, empty before the first one. The loader asks for their symbols
  // through a function, so it sees the present ones.
  let shown: readonly NasdaqRow[] = [];
  let restored = false;
  let earlier: object | undefined;
  // The view also stands in a window without a panel.
  const settings = createSettings(local);
  const preferences = createSharedChoice(settings, {
    name: 'company map',
    key: 'nasdaqFinvizHeatmapV1',
    // The earlier choices count only when nothing is stored under the new key. `restore` must
    // therefore fill `earlier` before it restores the settings.
    parse: stored => preferencesOf(stored ?? earlier),
    store: chosen => ({ ...chosen, provider: 'finviz' }),
    // Each window loads what it waits for.
    own: ['pending', 'paused', 'pauseReason', 'blockedUntil'],
    changed: show,
  });

  const drawWeightHeatmap = createWeightHeatmap(
    { map: get('heatmap'), coverage: get('heatmap-coverage'), details: get('heatmap-detail') },
    onSelectIssuer,
  );
  const loader = createFinvizLoader({
    active: () => active() && panels.some(({ open }) => open),
    reload: () => reload.checked,
    shown: () => shown.map(([symbol]) => symbol),
    changed(stored) {
      // Before the restoration the preferences don't hold the stored queue yet, and saving would
      // overwrite it. It also keeps this callback from touching `queue` before that constant is
      // assigned.
      if (!restored) return;
      // The queue is kept in the same object as the choices of the map, so both are merged here
      // and neither erases the other.
      if (stored) void preferences.change({ ...preferences.value, ...queue.stored() });
      syncControls();
      if (active()) refresh();
    },
  });
  const { queue } = loader;

  function show(chosen: HeatmapPreferences, before: HeatmapPreferences): void {
    const names = ['metric', 'grouping', 'sector'] as const;
    // Steps of the queue change the same preferences. When only its fields differ, the map has
    // nothing to repaint from here.
    if (names.every(name => chosen[name] === before[name])) return;
    metric.value = chosen.metric;
    grouping.value = chosen.grouping;
    // The sectors are offered once the companies are known.
    if (chosen.sector && ![...sector.options].some(({ value }) => value === chosen.sector))
      sector.append(makeElement(document, 'option', { value: chosen.sector }, chosen.sector));
    // A select shows nothing for a value without an option, so a sector that isn't offered yet got
    // its option just before.
    sector.value = chosen.sector;
    syncControls();
    if (active()) refresh();
  }

  function syncControls(): void {
    // With 'change-usd', no grouping and the sector panel closed, no company figures are needed
    // and the loading controls disappear. With 'priceSales' instead they show, and the period is
    // hidden. Grouping by sector or opening that panel needs both.
    const usesFigures = !isPriceChoice(metric.value) || grouping.value === 'sector' || sectorsPanel.open;
    const usesPrices = isPriceChoice(metric.value) || grouping.value === 'sector' || sectorsPanel.open;
    get('heatmap-period-field').hidden = !usesPrices;
    for (const name of [
      'heatmap-load',
      'heatmap-pause',
      'heatmap-fundamental-status',
      'heatmap-fundamental-settings',
    ])
      get(name).hidden = !usesFigures;
    const { paused, message } = queue.status();
    paintText(pause, paused ? 'Reprendre' : 'Pause');
    paintText(get('heatmap-fundamental-status'), message);
  }

  async function restore(): Promise<void> {
    // A failed read counts as an empty storage, so that the loader still starts.
    const stored = await local
      .get([companySourceKey, finvizFundamentalsKey])
      .catch((): Record<string, unknown> => ({}));
    earlier = earlierChoices(stored[companySourceKey]);
    await guard('company map', settings.restore);
    // Restoring replaces the waiting list. Companies requested while the storage was being read
    // would be lost, so a queue that already has some is left alone.
    if (!queue.status().pending) queue.restore(preferences.value);
    // Set before the loader starts, so that the changes it reports from then on are saved and
    // shown.
    restored = true;
    loader.start(stored[finvizFundamentalsKey]);
  }

  function edit(): void {
    // The present value comes first, so that the fields of the queue survive a change of the
    // controls.
    void preferences.change({
      ...preferences.value,
      metric: metric.value,
      grouping: grouping.value as HeatmapPreferences['grouping'],
      sector: sector.value,
    });
    void queue.wake();
  }
  addMetrics(metric);
  for (const control of [metric, grouping, sector]) control.addEventListener('change', edit);
  for (const panel of [sectorsPanel, ...panels])
    panel.addEventListener('toggle', () => {
      // Opening a panel can change which controls are needed, and it needs a new draw, because
      // `draw` leaves a closed map untouched. The queue sets no further timer when nobody looks
      // and nothing waits in the background, so it is woken here, too.
      syncControls();
      if (!active()) return;
      refresh();
      void queue.wake();
    });
  get('heatmap-load').addEventListener('click', () => void loader.load());
  pause.addEventListener('click', queue.togglePause);
  // Brings the controls in line with their initial values, without waiting for the storage.
  syncControls();
  void restore();

  return {
    draw(rows, quotes, period, index) {
      const records = loader.records();
      // Sectors come from the whole index, so the filter still offers those that have no company
      // among the rows on the map.
      const groups = sectorGroups(index, records);
      offerSectors(
        sector,
        groups.map(group => group.sector),
      );
      // Set even when the map is closed: the issuer panel alone can keep the loader active, and it
      // needs the symbols.
      shown = rows;
      if (panels[0].open) {
        // The filter narrows only the tiles. The sector figures below are reckoned from the whole
        // index and stay the same for every filter.
        const drawn = sector.value
          ? rows.filter(([symbol]) => sectorOf(records.get(symbol)) === sector.value)
          : rows;
        const sectors = sectorPerformance(index, quotes, records, period);
        const choice = metric.value;
        drawWeightHeatmap({
          rows: drawn,
          quotes,
          records,
          period,
          metric: isPriceChoice(choice) ? choice : finvizHeatmapMetrics.get(choice)!,
          bySector: grouping.value === 'sector',
          sectors,
        });
        // A rolling period is labelled by its length, so 15 minutes would read '15 min'; the
        // others take their words from `periodLabels`.
        const minutes = rollingMinutes(period);
        renderSectorPerformance(
          sectorsPanel,
          get('heatmap-sector-overview'),
          get<HTMLTableSectionElement>('heatmap-sector-rows'),
          sectors,
          minutes ? `${minutes} min` : periodLabels[period]!,
        );
        paintText(
          get('heatmap-sector-classification'),
          `Classification Finviz · ${sectors.classified}/${sectors.total} titres classés. Le filtre secteur modifie la carte. Le benchmark sectoriel utilise tous les titres du Nasdaq-100 suivis.`,
        );
      }
    },
    readFinvizIssuer: symbol => nasdaqFinvizIssuer(loader.records().get(symbol)),
    wake: () => void queue.wake(),
    dispose: loader.dispose,
  };
}
