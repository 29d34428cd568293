import { isWholeBar, soundPrices } from '../../market-time/candles/bars';
import { globexBounds } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import type { DailyBarsAnswer } from '../../recognition/archive/client';
import type { JournalSettings, JournalSource } from '../types';
import { type BiasScorer, studyWindow } from './bias-study';
import { commentaryScoresForHistory } from './history-scores';
import type { DailyBiasContext, DailyBiasCoverage } from './types';

/** The time of the reading, the trader's weights and, in tests, another classifier. */
export interface DailyContextOptions {
  asOf: number;
  settings?: JournalSettings;
  evaluate?: BiasScorer;
}

/** The bar with its end when it is one whole futures day that had closed by a time. */
function closedSession(bar: Bar, asOf: number): Bar | undefined {
  if (!isWholeBar(bar) || !soundPrices(bar) || !(bar.v === undefined || (bar.v >= 0 && bar.v < Infinity)))
    return undefined;
  const { start, end } = globexBounds(bar.time);
  const isDay = bar.time === start && (bar.endTime ?? end) === end;
  return isDay && end <= asOf ? { ...bar, endTime: end } : undefined;
}

/** The closed days of the archive and of the live series, by their start; those of the series are preferred. */
function closedSessions(archive: DailyBarsAnswer, source: JournalSource | undefined, asOf: number): Bar[] {
  const days = new Map<number, Bar>();
  const add = (bar: Bar) => {
    const day = closedSession(bar, asOf);
    if (day) days.set(day.time, day);
  };
  for (const bar of archive.bars) add(bar);
  if (source && !source.partial && !source.incomplete)
    for (const bar of source.closed) if (bar.time !== source.current?.time) add(bar);
  return [...days.values()].sort((a, b) => a.time - b.time);
}

const isoTime = (time: number | undefined) => (time === undefined ? undefined : new Date(time).toISOString());

function insufficientHistory({ available, lookback, end, archiveError }: DailyBiasCoverage): string {
  const known = end ? `Dernière clôture connue : ${end}.` : 'Aucune session quotidienne valide disponible.';
  return [
    `Historique journalier insuffisant : ${available}/${lookback} sessions Globex clôturées.`,
    known,
    archiveError,
  ]
    .filter(Boolean)
    .join(' ');
}

/**
 * The daily bias as the studies of the past read it: from whole futures days that had closed, never from the forming one
 * or from a bar that only calls itself daily.
 */
export function journalDailyContext(
  archive: DailyBarsAnswer,
  source: JournalSource | undefined,
  { asOf, settings, evaluate = commentaryScoresForHistory }: DailyContextOptions,
): DailyBiasContext {
  if (!Number.isFinite(asOf))
    return {
      bars: [],
      biasPending: false,
      biasError: 'Date de référence requise pour le biais journalier.',
    };
  const sessions = closedSessions(archive, source, asOf);
  const bars = sessions.slice(-studyWindow);
  const last = bars[bars.length - 1];
  const { pending = false, error } = archive;
  const biasCoverage: DailyBiasCoverage = {
    start: isoTime(sessions[0]?.time),
    end: isoTime(last?.endTime),
    available: sessions.length,
    lookback: studyWindow,
    archiveError: error,
  };
  const context = { bars, biasCoverage, biasPending: false };
  if (bars.length < studyWindow)
    return pending
      ? { ...context, biasPending: true }
      : { ...context, biasError: insufficientHistory(biasCoverage) };
  try {
    const { direction } = evaluate(bars, settings)('1d', last.c, last.endTime!);
    if (direction === undefined)
      throw new Error('Direction journalière indisponible sur les sessions clôturées.');
    return { ...context, biasDirection: direction };
  } catch (failure) {
    const reason = (failure instanceof Error && failure.message) || 'erreur inconnue';
    return { ...context, biasError: `Calcul du biais journalier indisponible : ${reason}` };
  }
}
