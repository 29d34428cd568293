/*
 * Runs the reference regression over one of two histories and words the outcome for the trader.
 * `backtestOnArchive` sends a query to the archive client and hands back its result with a status;
 * `backtestOnChart` computes from the displayed bars and feeds its records to the audit as they
 * come. Both take the same market and the same signal and progress callback.
 */
import { displayChartSeries } from '../../chart/series/displayed-series';
import type { MarketState } from '../../feeds/types';
import { candleBounds } from '../../market-time/time/clock';
import type { Frame } from '../../market-time/types';
import { number } from '../../shell/formats';
import { counted, plural } from '../../shell/french';
import type { ArchiveClient } from '../archive/client';
import type { AuditMinutes, ForecastAudit } from '../audit/audit';
import { MIN_SAMPLE } from '../audit/errors/completed';
import { backtestRegressionReference } from '../audit/reference/chart-run';
import type { AuditContext } from '../audit/types';
import { count } from './formats';
import { referencePrice } from './market';
import type { Backtest } from './types';

/** The shown market on a unit of a minute or more. */
export interface TestedMarket {
  state: MarketState;
  context: AuditContext;
  unit: Frame;
  frameMinutes: number;
  horizonMinutes: number;
  minutes: AuditMinutes;
}

type Run = Parameters<Backtest>[0];

/** Runs the reference over the NQ archive, in its worker. */
export async function backtestOnArchive(
  market: TestedMarket,
  request: ArchiveClient['requestModelAudit'],
  { signal, onProgress }: Run,
) {
  const { state, context, frameMinutes, horizonMinutes, minutes } = market;
  const { scope, symbol, now: asOf } = context;
  // The archive's errors are brought to today's price level by this price, so without one the run
  // stops before any request.
  const price = referencePrice(state, minutes, asOf);
  if (!price)
    throw new Error(
      'Un cours de référence NQ valide est nécessaire pour comparer les erreurs de 2008 à 2026.',
    );
  const query = { scope, symbol, frameMinutes, horizonMinutes, asOf, referencePrice: price, limit: 5000 };
  const result = await request(query, onProgress, signal);
  // The request may still resolve after the trader has cancelled; this check keeps that late
  // result from being returned as a finished run.
  if (signal.aborted) throw new DOMException('Analyse interrompue', 'AbortError');
  const status = `${counted(result.sampledCases, 'prévision historique évaluée')} sur l’archive NQ 1 min. Erreurs ramenées au cours de référence ${number(price)} ; il s’agit de la régression de référence, pas d’une validation du Journal complet.`;
  const tooFew =
    ' Historique comparable insuffisant : ajoute un fichier historique ; des données en ticks sont nécessaires pour une analyse intrabougie.';
  // A small sample is not an error: the result is returned all the same, with the warning added to
  // its status.
  return { result, status: result.sampledCases < MIN_SAMPLE ? status + tooFew : status };
}

/** Runs the reference over the chart's bars, logs its records and tells what it found. */
export async function backtestOnChart(
  market: TestedMarket,
  audit: ForecastAudit,
  { signal, onProgress }: Run,
): Promise<string> {
  const { state, context, unit, frameMinutes, horizonMinutes, minutes } = market;
  // A unit without a displayed series gives two empty lists, and the run goes on with no bars.
  const { indicatorHistory = [], closed = [] } = displayChartSeries(state, unit.key, context.now) ?? {};
  // The limit holds for each list, so at most 24,000 bars go in. The indicator history comes
  // first, ahead of the closed bars.
  const bars = [...indicatorHistory.slice(-12_000), ...closed.slice(-12_000)];
  const setting = `${unit.label}, horizon ${horizonMinutes} min`;
  // Forecasts start from the bars of the chosen unit, while `actualBars` brings the minutes for
  // the outcomes. A bar's end is worked out from its unit, as the run needs to know when its close
  // was available.
  const { records, historyBars, missing } = await backtestRegressionReference({
    ...context,
    frameMinutes,
    horizonMinutes,
    signal,
    bars: bars.map(bar => ({ time: bar.time, c: bar.c, endTime: candleBounds(unit, bar).end })),
    actualBars: minutes(),
    onProgress: ({ done, total }) => onProgress(`${done}/${total} origines · ${setting}`),
    onRecord: audit.observe,
  });
  // Records were handed over one by one during the run; the audit is flushed before the sentence
  // tells of them.
  await audit.flush();
  return `Référence : ${counted(records.length, 'origine')} non chevauchante${plural(records.length)} sur ${count(historyBars)} bougies ${setting} ; ${count(missing)} clôture(s) exacte(s) absente(s). Ce test ne reconstruit pas le Journal passé.`;
}
