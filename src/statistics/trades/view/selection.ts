import { sessionClock } from '../../../market-time/time/clock';
import { type CalendarMonth, calendarMonth, type DayRow, dayRows } from '../figures/calendar';
import {
  type DurationBin,
  durationIndex,
  replayDurationStats,
  sortByDuration,
} from '../figures/duration-bins';
import { replayPeriodTrades } from '../figures/periods';
import { summarizeReplayTrades } from '../figures/summary';
import { type MetricTile, metricTiles, type TileFigures } from '../figures/tiles';
import type { Closing } from '../types';
import type { TradeFilters, TradeReading } from './source';

/** Where the trader has gone within the filtered closings. Empty texts: the latest month, and no day. */
export interface Place {
  month: string;
  day: string;
  page: number;
}

/** All that the dialog shows for one state of its source and filters. */
export interface TradeSelection<Row extends Closing = Closing> extends TileFigures {
  accountName?: string;
  status: string;
  exportable: boolean;
  tiles: MetricTile[];
  bins: DurationBin[];
  month: CalendarMonth;
  /** The latest day first. */
  sessions: [day: string, row: DayRow][];
  /** The chosen day, while it has closings. */
  day: string;
  /** The closings of that day, or all, in the chosen order. */
  journal: Row[];
}

/** Applies the filters to a reading and computes every figure. */
export function selectTrades<Row extends Closing>(
  reading: TradeReading<Row>,
  filters: TradeFilters,
  place: Place,
  now: number,
): TradeSelection<Row> {
  const { direction, duration, unit, from, to } = filters;
  const { known, accountName } = reading;
  const candidates = reading
    .closings(filters)
    .filter(row => !direction || row.direction === Number(direction));
  const closings = replayPeriodTrades(candidates, filters.period, filters.hour).filter(
    row => !duration || durationIndex(row) === Number(duration),
  );
  const summary = summarizeReplayTrades(closings);
  const days = dayRows(closings);
  const geometric = reading.geometric(closings, unit);
  const figures = { summary, days, geometric, beta: reading.beta(filters), unit, known };
  const sessions = [...days].sort(([a], [b]) => (a < b ? 1 : -1));
  const day = days.has(place.day) ? place.day : '';
  const reversed = !!from && !!to && from > to;

  function message(): string {
    if (reversed) return 'La date de fin doit suivre la date de début.';
    if (!closings.length) return known ? 'Aucune clôture pour cette sélection.' : '';
    const { wins, defeats, flat } = summary;
    return `${closings.length} clôture(s) · ${wins} gagnante(s) · ${defeats} perdante(s) · ${flat} à zéro`;
  }

  return {
    ...figures,
    accountName,
    status: [accountName, reading.status, message(), reading.warning].filter(Boolean).join(' · '),
    exportable: known && !reversed,
    tiles: metricTiles(figures),
    bins: replayDurationStats(closings),
    month: calendarMonth(days, place.month || (sessions[0]?.[0] ?? sessionClock(now).date).slice(0, 7)),
    sessions,
    day,
    journal: sortByDuration(closings.filter(row => !day || row.day === day).reverse(), filters.sort),
  };
}
