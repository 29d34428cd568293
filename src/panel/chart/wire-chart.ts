import { createChart } from '../../chart/chart';
import { type ChartPass, createChartPass } from '../../chart/chart-pass';
import { type ChartTool, createChartTools } from '../../chart/chart-tools';
import { type ChartView, createChartView } from '../../chart/chart-view';
import { defaultChartOverlays } from '../../chart/controls/overlays';
import { keepArchivesWhole, loadChartArchive } from '../../chart/history/history-archive';
import { type ChartNavigation, createNavigation } from '../../chart/history/navigation';
import {
  createNavigationBar,
  type EarningsDays,
  type RelayHistory,
} from '../../chart/history/navigation-bar';
import { levelsLayer } from '../../chart/layers/levels';
import type { ChartLayer } from '../../chart/types';
import {
  type AssetGroup,
  type ContractPicker,
  createContractPicker,
} from '../../feeds/contracts/contract-picker';
import type { LiveMarketState } from '../../feeds/types';
import { frames } from '../../market-time/time/frames';
import { $ } from '../../shell/lookup';
import type { StoredSettings } from '../../shell/settings';
import { withRows } from '../../shell/values/changes';
import type { Panel } from '../panel';
import { depart } from '../trading/depart';

/** The main chart as the features of the panel see it. */
export interface PanelChart extends ChartPass {
  readonly view: ChartView;
  readonly navigation: ChartNavigation;
  /** The unit and the number of candles that the trader chose. */
  unitKey(): string;
  barCount(): number;
  /** Adds something drawn on the chart or laid over it. */
  layer(layer: ChartLayer): void;
  /** Adds something that the trader does with the pointer on the chart; a lower order is asked first. */
  tool(order: number, tool: ChartTool): void;
  /** Chooses the chart's unit as if the trader had; one that isn't offered is ignored. */
  setChartUnit(key: string): void;
  /** Brings a chart that looks back or ahead to its live end, and the ladder to the price with it. */
  recenterChart(): void;
}

declare module '../panel' {
  interface Panel {
    chart?: PanelChart;
    picker?: ContractPicker;
    /** Reads what the chart's unit and bar count need beyond the loaded bars, or so many days. */
    refreshChartHistory?(state: LiveMarketState, dailyCount?: number): void;
    relayHistory?: RelayHistory;
    earningsDays?: EarningsDays;
    /** What a replay says of its days, weeks or months when so many are shown. */
    replayHistoryStatus?(count: number, followsLast: boolean): string;
    /** Instruments that the relay feeds can show. */
    relayAssets?(): readonly AssetGroup[];
  }
}

const firstUnit = '5m';

/** Builds the main chart with its navigation and the contract picker. A detached table has none of them. */
export function wireChart(panel: Panel): void {
  if (panel.mode.detached) return;
  wirePicker(panel);
  const canvas = $<HTMLCanvasElement>('live-chart')!;
  const unit = $<HTMLSelectElement>('chart-frame')!;
  const bars = $<HTMLSelectElement>('chart-bar-count')!;
  unit.append(...frames.map(({ key, label }) => new Option(label, key)));
  unit.value = firstUnit;
  const unitKey = () => unit.value || firstUnit;
  const barCount = () => Number(bars.value) || 60;

  const view = createChartView();
  const chart = createChart({ canvas, view });
  chart.layer(levelsLayer({ extendedDay: time => panel.extendedDay?.(time) }));
  const navigation = createNavigation(panel.scheduleChartRender);
  const archive = {
    market: () => panel.market,
    token: () => panel.token,
    requestChart: panel.scheduleChartRender,
    rejectSession: (token: string) => panel.zirivez?.rejectZirivezSession(token),
  };
  const recenterLadder = () => panel.trading?.ladder.recenterLadder();
  const pass = createChartPass({
    chart,
    market: panel.displayMarket,
    unitKey,
    barCount,
    overlays: () => panel.chartChoices?.chartOverlays() ?? defaultChartOverlays,
    volume: () => Boolean($<HTMLInputElement>('chart-volume')?.checked),
    renderChartHistory: createNavigationBar({
      navigation,
      loadArchive: key => void loadChartArchive(archive, key),
      recenterLadder,
      relayHistory: () => panel.relayHistory,
      earnings: () => panel.earningsDays,
      replayStatus: (count, followsLast) => panel.replayHistoryStatus?.(count, followsLast),
    }),
  });
  panel.chart = {
    ...pass,
    view,
    navigation,
    unitKey,
    barCount,
    layer: chart.layer,
    tool: createChartTools(canvas, view, panel.scheduleChartRender),
    recenterChart() {
      if (navigation.chartEndTime === undefined && navigation.chartFutureDate === undefined) return;
      navigation.toLive();
      recenterLadder();
    },
    setChartUnit(key) {
      if (![...unit.options].some(({ value, disabled }) => value === key && !disabled)) return;
      unit.value = key;
      unit.dispatchEvent(new Event('change', { bubbles: true }));
    },
  };

  const refresh = () => {
    if (panel.market) panel.refreshChartHistory?.(panel.market);
    panel.scheduleChartRender();
  };
  unit.addEventListener('change', () => {
    if (navigation.chartEndTime !== undefined) navigation.toLive();
    if (!panel.replayMarket) panel.settings.save({ chartFrame: unit.value });
    refresh();
  });
  bars.addEventListener('change', () => {
    if (!panel.replayMarket) panel.settings.save({ chartBarCount: bars.value });
    refresh();
  });
  panel.settings.add({
    name: 'chart',
    keys: ['chartFrame', 'chartBarCount'],
    restore({ chartFrame, chartBarCount }) {
      if (frames.some(({ key }) => key === chartFrame)) unit.value = String(chartFrame);
      if ([...bars.options].some(({ value }) => value === chartBarCount)) bars.value = String(chartBarCount);
    },
  });

  new ResizeObserver(panel.scheduleChartRender).observe(canvas);
  canvas.parentElement?.addEventListener('scroll', panel.scheduleChartRender, { passive: true });
  panel.ticks.add(1000, 60, 'chart', () => {
    if (!panel.replayMarket && panel.market?.contract) panel.scheduleChartRender();
  });
  panel.ticks.add(5000, 60, 'chart archive', () => panel.market && keepArchivesWhole(panel.market));
}

function wirePicker(panel: Panel): void {
  const { android, embedded } = panel.mode;
  const picker = createContractPicker({
    state: panel,
    otherAssets: () => (android || embedded ? [] : (panel.relayAssets?.() ?? [])),
    selectMainContract: id =>
      depart(
        panel,
        'contract',
        () => void panel.live?.selectMainContract(id),
        () => picker.renderContractPicker(),
      ),
    saveFavorite(key, isFavorite) {
      const change = isFavorite ? { added: [key] } : { removed: [key] };
      panel.settings.save({ favoriteContracts: withRows(change) });
    },
  });
  panel.picker = picker;
  function takeFavorites({ favoriteContracts }: StoredSettings): void {
    if (Array.isArray(favoriteContracts)) panel.favoriteContracts = new Set(favoriteContracts);
    picker.renderContractPicker($<HTMLSelectElement>('symbol')!.value || undefined);
  }
  panel.settings.add({
    name: 'contract picker',
    order: 60,
    keys: ['favoriteContracts'],
    restore: takeFavorites,
    follow: takeFavorites,
  });
}
