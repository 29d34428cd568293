import { nothing, render, type TemplateResult } from 'lit-html';
import { frames } from '../market-time/time/frames';
import type { Frame } from '../market-time/types';
import { $ } from '../shell/lookup';
import { paintText } from '../shell/paint';
import { drawPointsDistribution } from './figures';
import type { StatisticsHistory } from './history/history';
import { createHistoryChoices, hasMinutes } from './history/history-choices';
import { createHistoryJob, type HistoryCalculation, type HistoryResult } from './history/history-job';
import type { StatisticsRecord } from './history/record';
import type { Direction, MovementUnit } from './movement';

/** What the reports need of the window around them. */
export interface ReportContext {
  history: StatisticsHistory;
  /** The NQ archive as far as it is known. */
  archive(): StatisticsRecord | undefined;
  redraw(): void;
}

/** Ids of the page's elements of one report. */
export interface ReportElements {
  /** Of its choices. */
  prefix: string;
  dialog: string;
  status: string;
  rows: string;
  bars: string;
}

/** The figures of a report, ready to be shown. */
export interface ReportFigures {
  status: string;
  rows: TemplateResult[];
  bins: number[];
  total: number;
}

/** Connects what the reports on the movements after breakouts and after crossings share: choices, analysis and drawing. */
export function createMovementReport<Data>(ids: ReportElements, context: ReportContext) {
  const dialog = $<HTMLDialogElement>(ids.dialog)!;
  const status = $(ids.status)!;
  const rows = $(ids.rows)!;
  const bars = $(ids.bars)!;
  const choices = createHistoryChoices(ids.prefix, context.archive);
  /** What the shown figures were made from. */
  let drawn: readonly unknown[] = [];

  const say = (message: string) => paintText(status, message);
  function clear(message: string): void {
    drawn = [];
    render(nothing, rows);
    render(nothing, bars);
    say(message);
  }
  const job = createHistoryJob<Data>({
    history: context.history,
    choices,
    exportButton: dialog.querySelector<HTMLButtonElement>('.dashboard-pdf-export')!,
    clear,
    say,
    redraw: context.redraw,
  });
  dialog.addEventListener('close', job.interrupt);

  /** The value of one of the report's choices. */
  const choice = (name: string) => $<HTMLSelectElement>(`${ids.prefix}-${name}`)!.value;

  const direction = (): Direction => (choice('direction') === 'bear' ? 'bear' : 'bull');
  const measure = (): MovementUnit => (choice('measure') === 'percent' ? 'percent' : 'points');

  return {
    choice,
    direction,
    measure,
    unit: (shown: string): Frame | undefined => frames.find(({ key }) => key === (choice('unit') || shown)),

    /** Where the figures come from: the live bars, a finished analysis, or nothing to draw from yet. */
    source(
      frame: Frame,
      settings: readonly (string | number)[],
      calculate: (period: string) => HistoryCalculation<Data>,
    ): 'live' | HistoryResult<Data> | undefined {
      const source = choices.historicalSource(frame);
      if (source !== 'live' && hasMinutes(frame)) {
        const period = choice('period') || 'all';
        return job.importedJob(source, period, [frame.key, ...settings], calculate(period));
      }
      job.cancel();
      if (source === 'live') return 'live';
      clear('Choisis les données du graphique pour cette unité ou une unité d’au moins 1 minute.');
      return undefined;
    },

    /** Draws the figures that `compute` gives, unless they were made from the same inputs. */
    draw(inputs: readonly unknown[], compute: () => ReportFigures): void {
      const key = [direction(), measure(), ...inputs];
      if (key.length === drawn.length && key.every((input, index) => input === drawn[index])) return;
      drawn = key;
      const figures = compute();
      dialog.dataset.direction = direction();
      say(figures.status);
      render(figures.rows, rows);
      drawPointsDistribution(bars, figures.bins, figures.total, measure());
    },
  };
}

/** What the status line says of the live bars. */
export const historyLabel = ({ key }: Frame): string =>
  key === 'tick' ? '100 ticks captés en direct' : 'Historique VevozudU chargé';
