import type { SupportResistanceSettings } from '../../chart/indicators/chart-price-indicators';
import type { ExtendedDay } from '../../chart/indicators/session-poc';
import { curvesLayer } from '../../chart/layers/curves';
import { type FigureTypes, figuresLayer } from '../../chart/layers/figures';
import { guidesLayer } from '../../chart/layers/guides';
import { regressionsLayer } from '../../chart/layers/regressions';
import { type SessionSeparators, separatorsLayer } from '../../chart/layers/separators';
import { structureLayer } from '../../chart/layers/structure';
import { trendsLayer } from '../../chart/layers/trends';
import { volumeLayer } from '../../chart/layers/volume';
import { zonesLayer } from '../../chart/layers/zones';
import { $ } from '../../shell/lookup';
import type { Panel } from '../panel';

declare module '../panel' {
  interface Panel {
    /** The vertical session lines, while they are switched on. */
    sessionSeparators?(): SessionSeparators | undefined;
    /** Keys of the units whose regression line is chosen. */
    selectedRegressions?(): readonly string[];
    /** How supports and resistances are found, by unit. */
    supportSettings?(): Readonly<Record<string, Partial<SupportResistanceSettings> | undefined>>;
    /** Periods of the medians, by unit. */
    medianPeriods?(): Readonly<Record<string, { period?: unknown } | undefined>>;
    /**
     * Figures or candlestick patterns to draw on a unit: the names or ids that the trader ticked for this overlay, and
     * nothing while all are. The same list while it is unchanged.
     */
    figureTypes?: FigureTypes;
    /** The extended-hours day of the shown stock, while the chart shows those hours. */
    extendedDay?: ExtendedDay;
  }
}

/** Puts the technical layers on the main chart. */
export function wireChartLayers(panel: Panel): void {
  const { chart } = panel;
  if (!chart) return;
  const isTicked = (id: string) => Boolean($<HTMLInputElement>(id)?.checked);
  const layers = [
    zonesLayer(),
    separatorsLayer(() => panel.sessionSeparators?.()),
    volumeLayer({
      view: chart.view,
      footprint: () => isTicked('chart-footprint'),
      bubbles: () => isTicked('chart-volume-bubbles'),
    }),
    curvesLayer(time => panel.extendedDay?.(time)),
    regressionsLayer(() => panel.selectedRegressions?.() ?? []),
    guidesLayer(() => ({
      supports: panel.supportSettings?.() ?? {},
      medians: panel.medianPeriods?.() ?? {},
    })),
    trendsLayer(),
    structureLayer(() => panel.structureChart?.()),
    figuresLayer((overlay, unitKey) => panel.figureTypes?.(overlay, unitKey)),
  ];
  for (const layer of layers) chart.layer(layer);
}
