import type { Bar } from '../../market-time/types';
import type { Lookup } from '../../shell/lookup';
import { paintAttribute, paintText } from '../../shell/paint';
import type { Settings } from '../../shell/settings';
import { createSharedChoice } from '../../shell/shared-choice';
import { type CorrelationChoice, choiceRecord, colorBySelection, storedChoice } from './choice';
import { createChoiceList } from './choice-list';
import type { ComparedLine, ComparisonLine } from './comparison-lines';
import { createComparisonHistory } from './history';
import { comparisonStatus, sourceIssue } from './issues';
import { createCorrelationLegend } from './legend';
import { closedBars, shownBars } from './requests';
import { type CorrelationContext, createSourceReader, type ReadFallback } from './sources';
import { createStudyTable } from './study-table';
import { type CorrelationSummary, summarizeCorrelations } from './summary';

/** What the comparison of markets needs. */
export interface CorrelationNeeds {
  $: Lookup;
  settings: Pick<Settings, 'add' | 'save'>;
  /** Asks for a panel pass. */
  update(): void;
  /** The relay's bars, for what VevozudU can't give. */
  readFallback?: ReadFallback;
}

/** The compared contracts as they stood at one moment. */
export interface CorrelationSync {
  /** What the chart draws beside its own contract. */
  plot: readonly ComparedLine[];
  /** What the compared contracts say to the main one, whose closed candles of five minutes these are. */
  read(primary: readonly Bar[], minutes: number): CorrelationSummary | undefined;
  /** The same, shown to the trader. */
  study(primary: readonly Bar[], minutes: number): CorrelationSummary | undefined;
}

/** The comparison of the shown contract with other markets. */
export interface MarketCorrelation {
  /** Follows the shown market; called in every pass. */
  sync(context: CorrelationContext): CorrelationSync;
  /** Writes the legend of the lines that the chart drew. */
  drawLegend(lines?: readonly ComparisonLine[]): void;
  enabled(): boolean;
  hasSelected(label: string): boolean;
}

/** What the views of the study show: the last report, and why some contracts are missing in it. */
export interface ShownStudy {
  choice: CorrelationChoice;
  colors: ReadonlyMap<string, string>;
  report?: CorrelationSummary;
  issues: ReadonlyMap<string, string | undefined>;
}

/** Builds the comparison of markets with its dialog and its legend. */
export function setupMarketCorrelation({
  $,
  settings,
  update,
  readFallback = () => undefined,
}: CorrelationNeeds): MarketCorrelation {
  const button = $('chart-open-correlation')!;
  const status = $('chart-correlation-status')!;
  const history = createComparisonHistory(update);
  const readSources = createSourceReader(history, readFallback);
  const chosen = createSharedChoice(settings, {
    name: 'correlation',
    key: 'chartCorrelation',
    parse: storedChoice,
    store: choiceRecord,
    changed(choice) {
      shown = { ...shown, choice, colors: colorBySelection(choice.selected) };
      update();
    },
  });
  const list = createChoiceList($, chosen, update);
  const drawTable = createStudyTable($);
  const legend = createCorrelationLegend($('chart-correlation-legend')!);
  let shown: ShownStudy = {
    choice: chosen.value,
    colors: colorBySelection(chosen.value.selected),
    issues: new Map(),
  };
  let lines: readonly ComparisonLine[] = [];
  /** What the last report is about. */
  let subject = '';

  function sync(context: CorrelationContext): CorrelationSync {
    const { now, contract, replay } = context;
    const { choice, colors } = shown;
    const labels = choice.enabled ? choice.selected : [];
    const sources = readSources(context, labels, colors);
    const issues = new Map(labels.map(label => [label, sourceIssue(label, sources, context)]));
    const about = JSON.stringify([
      contract?.id,
      replay,
      labels,
      sources.listed.map(({ id }) => id),
      sources.relayContracts.map(({ name }) => name),
    ]);
    shown = { ...shown, issues };
    if (about !== subject) {
      subject = about;
      shown.report = undefined;
      drawTable(shown);
    }
    paintAttribute(button, 'aria-pressed', String(choice.enabled));
    paintText(status, comparisonStatus(choice, sources, history.loading));
    list.draw(choice, colors, context, sources);

    function read(primary: readonly Bar[], minutes: number) {
      if (!primary.length || !sources.study.length) return undefined;
      const peers = sources.study.map(source => ({ ...source, bars: closedBars(source) }));
      return summarizeCorrelations(primary, peers, now, minutes);
    }
    return {
      plot: sources.plot.map(source => ({ ...source, bars: shownBars(source.bars, source.span) })),
      read,
      study(primary, minutes) {
        shown.report = read(primary, minutes);
        drawTable(shown);
        legend(shown, lines);
        return shown.report;
      },
    };
  }

  return {
    sync,
    drawLegend(drawn = []) {
      lines = drawn;
      legend(shown, lines);
    },
    enabled: () => shown.choice.enabled,
    hasSelected: label => shown.choice.enabled && shown.choice.selected.includes(label),
  };
}
