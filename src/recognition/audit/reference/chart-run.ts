/*
 * Replays a regression forecast over a chart's closed candles. Origins are chosen first so that
 * their horizons don't overlap; then, oldest first, the window ending at an origin gives a
 * prediction and the closed minutes give the outcome by exact end time. The growing record list
 * feeds the band of the next record. An abort is noticed between two origins and ends the run with
 * an error, so records already handed to onRecord have no final result.
 */
import { minute } from '../../../market-time/time/clock';
import type { Bar } from '../../../market-time/types';
import { nextTask } from '../../../shell/next-task';
import { clamp } from '../../../shell/values/clamp';
import { withBand } from '../errors/band';
import { closedAuditBars, normalizeAuditRecord } from '../record';
import type { AuditContext, ForecastRecord, TimedClose } from '../types';
import { linearReferencePrediction } from './prediction';

/** Asks for the reference regression over the chart's bars. */
export interface ChartRun extends Omit<AuditContext, 'frame'> {
  bars: readonly Pick<Bar, 'time' | 'endTime' | 'c'>[];
  /** The closed minutes, which give the outcomes. */
  actualBars: readonly TimedClose[];
  frameMinutes: number;
  horizonMinutes: number;
  period?: number;
  limit?: number;
  signal?: AbortSignal;
  onProgress?(progress: { done: number; total: number }): void;
  onRecord?(record: ForecastRecord): void;
}

/** Scores the regression line at origins that don't overlap, each knowing only what had closed by then. */
export async function backtestRegressionReference(run: ChartRun) {
  const { scope, symbol, source, now, frameMinutes, horizonMinutes, period = 20, limit = 500 } = run;
  if (!(frameMinutes > 0 && horizonMinutes > 0 && Number.isFinite(now)))
    throw new Error('Unité ou horizon indisponible.');
  const history = closedAuditBars(run.bars, now, frameMinutes * minute).slice(-12_000);
  const closes = new Map(run.actualBars.map(({ endTime, c }) => [endTime, c]));
  // With the default period of 20 this asks for 21 candles.
  if (history.length <= period || !closes.size)
    throw new Error('Charge un historique de bougies clôturées (au moins 21) pour tester la référence.');
  const horizon = horizonMinutes * minute;
  const candidates: number[] = [];
  // A full window first exists at index period - 1. `free` is the target of the last origin taken:
  // with 5-minute candles and a horizon of 10, an origin at 10:00 rules out 10:05 and allows
  // 10:10.
  for (let index = period - 1, free = -Infinity; index < history.length; index++) {
    const { endTime } = history[index];
    // An origin whose target lies after `now` can't have an outcome yet.
    if (endTime < free || endTime + horizon > now) continue;
    candidates.push(index);
    free = endTime + horizon;
  }
  // Keeps the latest origins. The lower bound of 1 matters, since slice(-0) would return the whole
  // list.
  const origins = candidates.slice(-clamp(limit, 1, 1000));
  const records: ForecastRecord[] = [];
  for (const [done, index] of origins.entries()) {
    if (run.signal?.aborted) throw new DOMException('Analyse annulée.', 'AbortError');
    const { endTime: originTime, c: anchor } = history[index];
    const targetTime = originTime + horizon;
    // No nearby close is taken instead: a target without its exact minute stays as an unscorable
    // record and counts as missing.
    const actual = closes.get(targetTime);
    const scored = normalizeAuditRecord({
      scope,
      symbol,
      source,
      horizonMinutes,
      period,
      originTime,
      targetTime,
      anchor,
      frame: `${frameMinutes}m`,
      model: 'Régression linéaire · référence historique',
      modelVersion: `linear-close-${period}-v1`,
      reference: true,
      predicted: linearReferencePrediction(
        history.slice(index + 1 - period, index + 1),
        frameMinutes,
        horizonMinutes,
      ),
      originLabel: 'Test chronologique de référence, distinct du Journal et de Chart Recognition',
      ...(actual === undefined
        ? { unscorableReason: 'Clôture exacte absente à l’échéance.' }
        : { actual, observedAt: targetTime }),
    });
    if (scored) {
      // `records` holds earlier origins only, and their targets are no later than this origin, so
      // the band can't draw on a later outcome.
      const record = withBand(scored, records);
      records.push(record);
      run.onRecord?.(record);
    }
    if (done % 25 !== 0) continue;
    run.onProgress?.({ done: done + 1, total: origins.length });
    await nextTask();
  }
  // The loop reports only after origins 1, 26, 51 and so on, so the end needs its own report.
  run.onProgress?.({ done: origins.length, total: origins.length });
  return {
    records,
    missing: records.filter(record => record.unscorableReason).length,
    historyBars: history.length,
  };
}
