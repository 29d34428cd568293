import type { ShowOnChart, VisualCue } from '../types';

/** Who offers something to look at: the journal, a proposed trade, or the arguments of a trade idea. */
export type FocusTool = 'journal' | 'proposal' | 'trade';

/** Pictures that stand beside the focus, with the time up to which they were true. */
export interface FocusLayers {
  asOf: number;
  /** They only belong to the live end of the chart. */
  live?: boolean;
  layers: readonly VisualCue[];
}

/** What the chart shows of all that was offered. */
export interface ShownFocus {
  cue?: VisualCue;
  /** The focus first, then the pictures that it brings. */
  live: readonly VisualCue[];
  /** Pictures that were opened by themselves, as chosen reasons and entries of a log. */
  reasons: readonly VisualCue[];
}

/** Chooses what the chart leads the trader's eye to. */
export interface ChartFocus {
  /** Takes what a tool wants to show, or nothing more from it; `reveal` brings the chart back to its live end. */
  offer(tool: FocusTool, cue: VisualCue | undefined, reveal?: boolean): void;
  /** The journal's own offers. */
  show: ShowOnChart;
  addLayers(name: string, read: () => FocusLayers | undefined): void;
  /** Completes every focus but the steps of a forecast, also where there is none. */
  merge(run: (cue: VisualCue | undefined) => VisualCue | undefined): void;
  /** Chosen once in every chart pass; `live` while the chart follows its live end. */
  choose(now: number, live: boolean): ShownFocus;
  /** The last choice. */
  readonly shown: ShownFocus;
}

/** What the choice needs of the chart. */
export interface ChartFocusNeeds {
  forecastsVisible(): boolean;
  toLive(tool: FocusTool): void;
  requestChart(): void;
}

/** Title of the notice in place of a forecast. */
export const missingForecastTitle = 'Prévision indisponible';
const forecastTitles = [missingForecastTitle, 'Projection historique du biais'];
const averageName = /^[ES]MA \d/;

/** Whether a picture belongs to a forecast, which the trader may hide. */
function isForecastFocus({ forecastKind, forecast, lines = [], title = '' }: VisualCue): boolean {
  return Boolean(
    forecastKind ||
      forecast ||
      lines.some(({ kind }) => kind === 'recognition-target') ||
      forecastTitles.includes(title),
  );
}

/** The journal takes the chart for what can only be followed there. */
function claimsChart({ forecastKind, fitLevels, averages, lines = [] }: VisualCue): boolean {
  const hasAverages = Boolean(averages?.length) || lines.some(({ label = '' }) => averageName.test(label));
  return forecastKind !== undefined || Boolean(fitLevels && hasAverages);
}

const nothing: ShownFocus = { live: [], reasons: [] };

/** The focus of one chart; nothing is offered at first. */
export function createChartFocus({ forecastsVisible, toLive, requestChart }: ChartFocusNeeds): ChartFocus {
  const offers = new Map<FocusTool, VisualCue>();
  const readers: (() => FocusLayers | undefined)[] = [];
  const mergers: ((cue: VisualCue | undefined) => VisualCue | undefined)[] = [];
  let chosen: FocusTool = 'journal';
  let shown = nothing;

  function offer(tool: FocusTool, cue: VisualCue | undefined, reveal = false): void {
    const before = offers.get(tool);
    if (cue === before && !reveal) return;
    if (cue) {
      const { forecastKind: kind, frame } = cue;
      const isNextForecast = kind !== undefined && (kind !== before?.forecastKind || frame !== before.frame);
      if (reveal || (tool === 'journal' && isNextForecast)) toLive(tool);
      if (reveal || tool === 'proposal' || (tool === 'journal' && claimsChart(cue))) chosen = tool;
      offers.set(tool, cue);
    } else offers.delete(tool);
    requestChart();
  }

  function liveFocus(): VisualCue | undefined {
    const base = offers.get(chosen) ?? offers.get('trade') ?? offers.get('proposal') ?? offers.get('journal');
    const cue = base?.forecastKind ? base : mergers.reduce((focus, merge) => merge(focus), base);
    return cue && (forecastsVisible() || !isForecastFocus(cue)) ? cue : undefined;
  }

  return {
    offer,
    show: (cue, reveal) => offer('journal', cue, reveal),
    addLayers: (_name, read) => void readers.push(read),
    merge: run => void mergers.push(run),
    choose(now, live) {
      const cue = live ? liveFocus() : undefined;
      const added = readers.map(read => read()).filter(found => found && found.asOf <= now);
      shown = {
        cue,
        live: cue ? [cue, ...(cue.layers ?? [])] : [],
        reasons: added.flatMap(found => (found!.live && !live ? [] : found!.layers)),
      };
      return shown;
    },
    get shown() {
      return shown;
    },
  };
}
