/*
 * Turns the dialog's selection and settings into the plain report that the pages are drawn from.
 * Results become text here: rows pass through `tradeCells`, and the filters become sentences in
 * which unset ones leave no trace. Curve, bins, month and sessions are handed on as they are, not
 * copied.
 */
import { tradeCells } from '../figures/cells';
import { amount, heldClock } from '../figures/formats';
import { resultOf } from '../figures/result';
import type { TradeSelection } from '../view/selection';
import type { TradeFilters } from '../view/source';
import type { StatsReport } from './report';

/** What the dialog knows besides its selection. */
export interface ReportSetting extends Pick<StatsReport, 'title' | 'open' | 'distribution'> {
  today: string;
  filters: TradeFilters;
  /** The text of what a filter has chosen. */
  label(name: keyof TradeFilters): string;
  /**
   * Paragraphs set ahead of the notes on the geometric mean and beta.
   */
  method: readonly string[];
}

/**
 * Drops undefined and empty parts, so an unset filter leaves no stray separator; with no parts
 * left it gives an empty string.
 */
const line = (...parts: (string | undefined)[]) => parts.filter(Boolean).join(' · ');

function filterLines({ sessions }: TradeSelection, { filters, label }: ReportSetting): string[] {
  const { direction, from, to, period, hour, duration } = filters;
  // The sessions are read as newest first: the last entry gives the start of the range and the
  // first its end. Without sessions both are undefined, and the empty line is filtered out.
  const [first, last] = [sessions.at(-1)?.[0], sessions[0]?.[0]];
  return [
    line(label('session'), direction && `Sens ${label('direction')}`, `Unité ${label('unit')}`),
    line(
      from && `Du ${from}`,
      to && `Au ${to}`,
      period && label('period'),
      hour && `Sorties à ${label('hour')} NY`,
      duration && `Durée ${label('duration')}`,
    ),
    line(first && (first === last ? `Clôtures de la séance du ${first}` : `Clôtures du ${first} au ${last}`)),
  ].filter(Boolean);
}

/** The report of what the dialog shows, with the closings of all its pages. */
export function statsReport(selection: TradeSelection, setting: ReportSetting): StatsReport {
  // `geometric` and `beta` each carry a note when ready and a reason when not; either way one
  // paragraph joins the methodology. `excursions` counts a closing when both its MAE and its MFE
  // are finite, so one with a single figure is left out.
  const { summary, unit, journal, geometric, beta } = selection;
  return {
    title: setting.title,
    subtitle: line(selection.accountName, `Export du ${setting.today} · Heures de New York`),
    filters: filterLines(selection, setting),
    metrics: [
      ...selection.tiles,
      ['Gagnantes / perdantes / à zéro', `${summary.wins} / ${summary.defeats} / ${summary.flat}`],
    ],
    // Binds the selection's unit, so that the pages can write a result without knowing it.
    amount: value => amount(value, unit),
    curve: summary.curve,
    bins: selection.bins,
    month: selection.month,
    sessions: selection.sessions,
    open: setting.open,
    distribution: setting.distribution,
    distributionUnit: unit === 'usd' ? 'USD' : 'pts × ct',
    journalDay: selection.day,
    journalSort: setting.label('sort'),
    excursions: journal.filter(({ mae, mfe }) => Number.isFinite(mae) && Number.isFinite(mfe)).length,
    methodology: [
      ...setting.method,
      geometric.ready ? geometric.note : `Moyenne géométrique indisponible : ${geometric.reason}`,
      beta.ready ? beta.note : `Bêta indisponible : ${beta.reason}`,
    ],
    rows: journal.map(closing => ({ cells: tradeCells(closing, unit, heldClock), tone: resultOf(closing) })),
  };
}
