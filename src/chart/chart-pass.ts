import type { MarketState } from '../feeds/types';
import { number, quoteDateTime } from '../shell/formats';
import { guard } from '../shell/guard';
import { $ } from '../shell/lookup';
import { paintAttribute, paintText } from '../shell/paint';
import type { Chart } from './chart';
import { chartBars } from './chart-data';
import {
  type ChartMoment,
  chartCutoff,
  chartInput,
  chartUnit,
  createMemo,
  type ShownPrice,
} from './chart-input';
import { createSourceSteps, type SourceStep } from './chart-source';
import { displayChartSeries } from './series/displayed-series';
import { unitStudies } from './series/unit-studies';
import type { OverlayChoice, PassStage } from './types';

/** Work of one pass that is not drawing. */
export type PassHook = (moment: ChartMoment) => void;

/** Something that may take the chart's place; true when it has drawn instead. */
export type ChartScene = (moment: ChartMoment) => boolean;

/** What the pass needs. */
export interface ChartPassContext {
  chart: Chart;
  /** The market on screen. */
  market(): MarketState | undefined;
  unitKey(): string;
  barCount(): number;
  overlays(): OverlayChoice;
  /** The volume pane is shown. */
  volume(): boolean;
  /** Redraws the navigation and tells what the trader looks at. */
  renderChartHistory(moment: ChartMoment): void;
}

/** Redraws the main chart and all that hangs on it, at most once a display frame. */
export interface ChartPass {
  scheduleChartRender(): void;
  /** Runs `run` in every pass after the chart's own work of that stage. */
  hook(stage: PassStage, run: PassHook): void;
  /** Completes the displayed bars; each step works on the result of those with a lower order. */
  source(order: number, step: SourceStep): void;
  /** Asked in every pass, in the order of registration, before the studies. */
  scene(scene: ChartScene): void;
}

const noStudies = { series: new Map(), levelSources: [], vwapSources: [] };

/** The pass over a chart. A step that fails is missing in that frame and stops nothing else. */
export function createChartPass(context: ChartPassContext): ChartPass {
  const hooks = new Map<PassStage, PassHook[]>();
  const scenes: ChartScene[] = [];
  const steps = createSourceSteps();
  let memo = createMemo();
  let memoMarket: MarketState | undefined;
  let chartRenderPending = false;

  function run(): void {
    // First of all: a request that this pass makes asks for the next one.
    chartRenderPending = false;
    const { chart } = context;
    const moment = openMoment(context);
    const { market, now, unitKey, unit } = moment;
    if (memoMarket !== market) {
      memoMarket = market;
      memo = createMemo();
    }
    const stage = (name: PassStage, work?: () => void) => {
      if (work) guard(`chart ${name}`, work);
      for (const hook of hooks.get(name) ?? []) guard(`chart ${name} hook`, () => hook(moment));
    };

    stage('time');
    stage('source', () => {
      const source = displayChartSeries(market, unitKey, now);
      moment.source = steps.complete(source ?? moment.source, moment);
    });
    stage('notice');
    stage('price', () => {
      moment.last = market?.last ?? (market?.replayTime === undefined ? market?.historyQuote : undefined);
    });
    guard('chart price time', () => showLastTime(moment.last));
    stage('trading');
    stage('focus');
    stage('navigate', () => {
      context.renderChartHistory(moment);
      if (moment.endTime === undefined) return;
      moment.cutoff = chartCutoff(unit, chartBars(moment.source, 1, moment.endTime).at(-1), now);
    });
    stage('readings');
    if (scenes.some(scene => guard('chart scene', () => scene(moment)))) {
      chart.clear();
      return;
    }

    stage('studies', () => {
      const overlays = context.overlays();
      const studies = guard('chart units', () => unitStudies(moment, overlays, memo)) ?? noStudies;
      moment.input = chartInput(moment, overlays, studies, memo, context.volume());
    });
    stage('lines');
    stage('journal');
    stage('compare');
    stage('news');
    stage('draw', () => {
      if (moment.input) moment.layout = chart.draw(moment.input);
    });
    stage('after');
  }

  return {
    scheduleChartRender() {
      if (chartRenderPending) return;
      chartRenderPending = true;
      requestAnimationFrame(run);
    },
    hook: (stage, hook) => void hooks.set(stage, [...(hooks.get(stage) ?? []), hook]),
    source: steps.add,
    scene: scene => void scenes.push(scene),
  };
}

function openMoment(context: ChartPassContext): ChartMoment {
  const market = context.market();
  const unitKey = context.unitKey();
  const now = market?.replayTime ?? Date.now();
  return {
    unitKey,
    unit: chartUnit(unitKey),
    market,
    now,
    live: market?.replayTime === undefined,
    barCount: context.barCount(),
    source: { closed: [], revision: 0 },
    cutoff: now,
  };
}

/** Says when the last price was made, and which kind of price it is when that is worth saying. */
function showLastTime(last: ShownPrice | undefined): void {
  const line = $('chart-last-time');
  if (!line) return;
  const isKnown = Number.isFinite(last?.time);
  const parts = isKnown
    ? [last!.mode && number(last!.price), `${quoteDateTime(last!.time)} NY`, last!.mode]
    : [];
  paintText(line, parts.filter(Boolean).join(' · '));
  paintAttribute(line, 'datetime', isKnown ? new Date(last!.time).toISOString() : '');
}
