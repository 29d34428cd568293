import {
  chartPeriodSettingsKey,
  setupPeriodIndicatorSettings,
} from '../../chart/controls/chart-period-settings';
import { createFigureSettings, figureSettingKeys, hasFigures } from '../../chart/controls/figure-settings';
import { createOverlayControls } from '../../chart/controls/overlay-controls';
import { type OverlayKind, overlayKinds } from '../../chart/controls/overlay-kinds';
import { createOverlayStore, overlaySettings, overlayUnit } from '../../chart/controls/overlays';
import { createSupportSettings, supportSettingKey } from '../../chart/controls/support-settings';
import type { SupportResistanceSettings } from '../../chart/indicators/chart-price-indicators';
import type { FigureTypes } from '../../chart/layers/figures';
import { drawChartADX } from '../../chart/sub-panels/chart-adx';
import { drawChartRsi } from '../../chart/sub-panels/chart-rsi';
import { drawChartSqueeze } from '../../chart/sub-panels/chart-squeeze';
import { drawChartStochastic } from '../../chart/sub-panels/chart-stochastic';
import { subPanelLayer } from '../../chart/sub-panels/sub-panel';
import type { OverlayChoice } from '../../chart/types';
import { $ } from '../../shell/lookup';
import { waveSettingsControl } from '../../tables-alerts/tables/cells';
import { overlayTitles } from '../../tables-alerts/tables/overlay-menu';
import { escapeOrder } from '../keys';
import type { Panel } from '../panel';

/** What the trader chose to see on the chart. */
interface ChartChoices {
  /** The overlays of each unit. */
  chartOverlays(): OverlayChoice;
  /** Keys of the units whose regression line is chosen. */
  selectedRegressions(): readonly string[];
  /** How supports and resistances are found, by unit. */
  supportSettings(): Readonly<Record<string, Partial<SupportResistanceSettings> | undefined>>;
  /** Periods of the medians, by unit. */
  medianPeriods(): Readonly<Record<string, { period?: unknown } | undefined>>;
  /**
   * Figures or candlestick patterns to draw on a unit: the names or ids that the trader ticked for this overlay, and
   * nothing while all are. The same list while it is unchanged.
   */
  figureTypes: FigureTypes;
  /** Shows the choices in the rows of the tables, which are built after the chart, and hears those made there. */
  connectRows(): void;
}

declare module '../panel' {
  interface Panel {
    chartChoices?: ChartChoices;
    /** The journal's risk follows the unit whose indicators are set. */
    syncRiskUnit?(): void;
  }
}

/** Lets the trader choose what the chart draws of each unit, in the table's rows and in the chart's own menu. */
export function wireOverlays(panel: Panel): void {
  panel.keys.escape(escapeOrder.menu, 'row menu', closeRowMenu);
  const { chart } = panel;
  if (!chart) return;
  const rows = () => panel.tables?.rows ?? [];
  const chartKey = () => panel.chart?.unitKey() ?? '';
  const calls = { save: panel.settings.save, changed: panel.scheduleChartRender };

  const store = createOverlayStore({
    save: calls.save,
    changed(key, kind, chosen) {
      rows()
        .find(({ frame }) => frame.key === key)
        ?.overlays.show(kind, chosen);
      controls.syncOverlayControls();
      showFigures(key, kind, chosen);
      panel.scheduleChartRender();
    },
  });
  const unitKey = () => controls.unitKey;
  const supports = createSupportSettings({ ...calls, store, unitKey: () => unitKey() });
  const periods = setupPeriodIndicatorSettings({ ...calls, store, unitKey: () => unitKey() });
  const controls = createOverlayControls({
    store,
    describe: kind => overlayTitles[kind],
    addSettings: waveSettingsControl,
    unitShown() {
      supports.renderSupportControls();
      periods.sync();
      panel.syncRiskUnit?.();
    },
    kindShown: () => figures.renderPatternSettings({ showPatterns: true }),
  });
  const figures = createFigureSettings({
    ...calls,
    store,
    kind: () => controls.kind,
    chartUnit: () => overlayUnit(chartKey()),
  });

  /** Who switches figures on can pick among them at once. */
  function showFigures(frameKey: string, kind: OverlayKind, chosen: boolean): void {
    if (!hasFigures(kind)) return;
    if (chosen && controls.kind !== kind) controls.showKind(kind);
    figures.renderPatternSettings(chosen ? { frameKey, showPatterns: true } : undefined);
  }

  function showInRows(): void {
    for (const { frame, overlays } of rows())
      for (const kind of overlayKinds) overlays.show(kind, store.isChosen(frame.key, kind));
  }

  $('chart-frame')!.addEventListener('change', () => controls.followChart(chartKey()));

  panel.chartChoices = {
    chartOverlays: () => store.overlays,
    selectedRegressions: () => store.regressions,
    supportSettings: supports.byUnit,
    medianPeriods: () => periods.read().median,
    figureTypes: figures.chosenTypes,
    connectRows() {
      showInRows();
      for (const { frame, overlays } of rows())
        overlays.onChoice((kind, chosen) => store.choose(frame.key, kind, chosen));
    },
  };
  for (const subPanel of [
    drawChartRsi,
    drawChartADX(() => periods.read().adx),
    drawChartStochastic(() => periods.read().stochastic),
    drawChartSqueeze,
  ])
    chart.layer(subPanelLayer(subPanel));

  panel.settings.add({
    name: 'overlays',
    // After the chart's unit, which the menu follows.
    order: 55,
    keys: [...overlaySettings, ...figureSettingKeys, supportSettingKey, chartPeriodSettingsKey, 'chartFrame'],
    restore(stored) {
      const { chartFrame } = stored;
      store.restore(stored, overlayUnit(typeof chartFrame === 'string' ? chartFrame : chartKey()));
      supports.take(stored[supportSettingKey]);
      figures.take(stored);
      periods.restore(stored[chartPeriodSettingsKey]);
      showInRows();
      controls.followChart(chartKey());
      figures.renderPatternSettings();
    },
    follow(stored) {
      store.follow(stored);
      supports.take(stored[supportSettingKey]);
      periods.take(stored[chartPeriodSettingsKey]);
      showInRows();
      controls.syncOverlayControls();
      figures.follow(stored);
      panel.scheduleChartRender();
    },
  });
  keepMenuOpen(panel);
}

/** The menu of the indicators is open again in the next window when it was left open. */
function keepMenuOpen({ settings, scheduleChartRender }: Panel): void {
  const menu = $<HTMLDetailsElement>('chart-unit-menu')!;
  settings.add({
    name: 'indicator menu',
    keys: ['chartUnitMenuOpen'],
    restore({ chartUnitMenuOpen }) {
      let open = chartUnitMenuOpen === true;
      menu.open = open;
      menu.addEventListener('toggle', () => {
        // The page tells of the restored state too, a moment later.
        if (menu.open === open) return;
        open = menu.open;
        settings.save({ chartUnitMenuOpen: open });
        scheduleChartRender();
      });
    },
  });
}

/** Closes the open overlay menu of a table row. */
function closeRowMenu(): boolean {
  const menu = document.querySelector<HTMLDetailsElement>('.unit-overlay-menu[open]');
  if (!menu) return false;
  menu.open = false;
  menu.querySelector('summary')?.focus();
  return true;
}
