/*
 * Puts the layers for zones, volume, curves, trends and the like on the main chart. What a layer
 * needs from the panel is mostly handed over as a function, so the boxes and the trader's choices
 * are looked up when the layer asks. Features that set those members can therefore be wired after
 * this one, but `panel.chart` must exist before.
 */
import type { ExtendedDay } from '../../chart/indicators/session-poc';
import { curvesLayer } from '../../chart/layers/curves';
import { figuresLayer } from '../../chart/layers/figures';
import { guidesLayer } from '../../chart/layers/guides';
import { regressionsLayer } from '../../chart/layers/regressions';
import { type SessionSeparators, separatorsLayer } from '../../chart/layers/separators';
import { structureLayer } from '../../chart/layers/structure';
import { trendsLayer } from '../../chart/layers/trends';
import { volumeLayer } from '../../chart/layers/volume';
import { zonesLayer } from '../../chart/layers/zones';
import { $ } from '../../shell/lookup';
import type { Panel } from '../panel';

/**
 * Optional because other features set them. Where one is absent, the calls below yield undefined.
 */
declare module '../panel' {
  interface Panel {
    /** The vertical session lines, while they are switched on. */
    sessionSeparators?(): SessionSeparators | undefined;
    /** The extended-hours day of the shown stock, while the chart shows those hours. */
    extendedDay?: ExtendedDay;
  }
}

/** Puts the technical layers on the main chart. */
export function wireChartLayers(panel: Panel): void {
  const { chart } = panel;
  // A detached window has no chart, so nothing is added there.
  if (!chart) return;
  // Looks the box up at each call; one that isn't on the page counts as unticked.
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
    regressionsLayer(() => panel.chartChoices?.selectedRegressions() ?? []),
    guidesLayer(() => ({
      supports: panel.chartChoices?.supportSettings() ?? {},
      medians: panel.chartChoices?.medianPeriods() ?? {},
    })),
    trendsLayer(),
    structureLayer(() => panel.structureChart?.()),
    figuresLayer((overlay, unitKey) => panel.chartChoices?.figureTypes(overlay, unitKey)),
  ];
  for (const layer of layers) chart.layer(layer);
}
