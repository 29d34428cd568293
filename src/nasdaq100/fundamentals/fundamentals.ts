import type { NasdaqRow } from '../../market-time/nasdaq-roster';
import { sectorGroups, sectorOf } from '../../providers/fundamentals/sector';
import { companySourceKey } from '../../providers/fundamentals/stored-records';
import { host } from '../../shell/host';
import { makeElement } from '../../shell/make-element';
import { paintText } from '../../shell/paint';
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
interface HeatmapPreferences extends StoredQueue {
  provider: 'finviz';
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
  readFinvizIssuer(symbol: string): FinvizIssuerView | undefined;
  /** The trader looks again at what was out of sight. */
  wake(): void;
  dispose(): void;
}

const preferencesKey = 'nasdaqFinvizHeatmapV1';

/** The map's choices as an earlier version kept them, beside those of the journal's source. */
function earlierChoices(stored: unknown): Partial<HeatmapPreferences> {
  const { metric, grouping, sector } = fieldsOf(stored) as Partial<HeatmapPreferences>;
  return { metric: metric === 'change' ? 'change-usd' : metric, grouping, sector };
}
const allSectors = 'Tous les secteurs';
const priceChoices = ['change-usd', 'change-pct'] as const;
const isPriceChoice = (choice: string): choice is (typeof priceChoices)[number] =>
  priceChoices.some(one => one === choice);

const periodLabels: Partial<Record<PeriodKey, string>> = {
  regular: 'depuis la clôture précédente',
  day: 'depuis l’ouverture',
  week: '1 semaine',
};

/** Adds the Finviz figures to the choice of colours, group by group. */
function addMetrics(select: HTMLSelectElement): void {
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
  const isSame = [...select.options].map(({ value }) => value).join('\n') === offered.join('\n');
  if (isSame) return;
  const chosen = select.value;
  select.replaceChildren(
    ...offered.map(value => makeElement(document, 'option', { value }, value || allSectors)),
  );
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
  const panels = [get<HTMLDetailsElement>('heatmap-panel'), get<HTMLDetailsElement>('issuer')];
  const reload = get<HTMLInputElement>('heatmap-reload');
  const pause = get<HTMLButtonElement>('heatmap-pause');
  let shown: readonly NasdaqRow[] = [];
  /** The trader has chosen something: what is stored comes too late. */
  let edited = false;
  let restored = false;

  const drawWeightHeatmap = createWeightHeatmap(
    { map: get('heatmap'), coverage: get('heatmap-coverage'), details: get('heatmap-detail') },
    onSelectIssuer,
  );
  const loader = createFinvizLoader({
    active: () => active() && panels.some(({ open }) => open),
    reload: () => reload.checked,
    shown: () => shown.map(([symbol]) => symbol),
    changed(stored) {
      if (!restored) return;
      if (stored) save();
      syncControls();
      if (active()) refresh();
    },
  });
  const { queue } = loader;

  function save(): void {
    const preferences: HeatmapPreferences = {
      ...queue.stored(),
      provider: 'finviz',
      metric: metric.value,
      grouping: grouping.value as HeatmapPreferences['grouping'],
      sector: sector.value,
    };
    void local.set({ [preferencesKey]: preferences }).catch(() => {});
  }

  function syncControls(): void {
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
    const stored = await local
      .get([preferencesKey, companySourceKey, finvizFundamentalsKey])
      .catch((): Record<string, unknown> => ({}));
    const { [preferencesKey]: kept, [finvizFundamentalsKey]: snapshot } = stored;
    const preferences = (kept ?? earlierChoices(stored[companySourceKey])) as Partial<HeatmapPreferences>;
    if (!edited) {
      if ([...metric.options].some(({ value }) => value === preferences.metric))
        metric.value = preferences.metric!;
      if (preferences.grouping === 'none' || preferences.grouping === 'sector')
        grouping.value = preferences.grouping;
      const { sector: chosen } = preferences;
      if (typeof chosen === 'string' && chosen && chosen.length <= 80) {
        sector.append(makeElement(document, 'option', { value: chosen }, chosen));
        sector.value = chosen;
      }
      queue.restore(preferences);
    }
    restored = true;
    loader.start(snapshot);
  }

  function edit(): void {
    edited = true;
    save();
    syncControls();
    refresh();
    void queue.wake();
  }
  addMetrics(metric);
  for (const control of [metric, grouping, sector]) control.addEventListener('change', edit);
  for (const panel of [sectorsPanel, ...panels])
    panel.addEventListener('toggle', () => {
      syncControls();
      if (!active()) return;
      refresh();
      void queue.wake();
    });
  get('heatmap-load').addEventListener('click', () => {
    edited = true;
    void loader.load();
  });
  pause.addEventListener('click', () => {
    edited = true;
    queue.togglePause();
  });
  syncControls();
  void restore();

  return {
    draw(rows, quotes, period, index) {
      const records = loader.records();
      const groups = sectorGroups(index, records);
      offerSectors(
        sector,
        groups.map(group => group.sector),
      );
      shown = rows;
      if (panels[0].open) {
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
