/*
 * Writes the French text that goes with a finished run: one line of key figures, and one line for
 * each entry filter in use. The trade count, the net PnL and the fees are summed from the trades
 * handed in, so they move with the user's filtering, while the filter lines read only the stored
 * outcome. Each filter's settings and its refusals are found under the same name, with the
 * suffixes Filter and Blocked.
 */
import { html, type TemplateResult } from 'lit-html';
import { counted, plural } from '../../shell/french';
import { candleFilters, candleStages } from '../form/candle-filters';
import { money, pnlValue, thresholdFormat } from '../formats';
import { testFrames } from '../frames';
import type { BacktestOutcome } from '../launch/types';
import type { BacktestTrade } from '../run/types';

/**
 * The ratio entry serves a filter without a measure, which activeFilters accepts for volatility
 * alone.
 */
const units = { points: ' pts', percent: ' %', ratio: '×' };

/** The figures of the filtered trades, then the counters and the notes of the whole run. */
export function runSummary({ execution, result }: BacktestOutcome, trades: BacktestTrade[]): TemplateResult {
  const { resolution } = execution.config;
  const sum = (name: 'net' | 'fees') => trades.reduce((total, trade) => total + trade[name], 0);
  // The resolution is in milliseconds, so 60,000 reads "OHLC 60 s"; 0 stands for a run on single
  // trades.
  const source = resolution ? `OHLC ${resolution / 1000} s` : 'Ticks';
  const rest = [
    `frais ${money(sum('fees'))}`,
    `${result.blocked} ${result.blocked < 2 ? 'signal bloqué' : 'signaux bloqués'}`,
    counted(result.ambiguous, 'bougie ambiguë'),
    `${counted(result.missing, 'évaluation')} sans données`,
    ...execution.coverage,
  ];
  return html`${execution.instrument} · ${source} · ${counted(trades.length, 'trade')} · PnL net ${pnlValue(sum('net'))} · ${rest.join(' · ')}`;
}

function biasSummary({ execution: { config }, result }: BacktestOutcome): string[] {
  const lists = [...Object.values(config.biasSelection ?? {}), ...Object.values(config.biasStrengths ?? {})];
  // A frame whose list is empty asks nothing of the bias, so only a non-empty list earns the line.
  if (!lists.some(list => list.length)) return [];
  const { selection, opposite, unavailable } = result.biasBlocked;
  const use = config.biasEntryEnabled ? 'signal d’entrée sur le changement de biais' : 'filtre d’entrée';
  return [
    `Biais du Journal du marché · ${use} · ${counted(selection, 'entrée')} hors sélection bloquée${plural(selection)} · ${counted(opposite, 'entrée')} à contre-biais bloquée${plural(opposite)} · ${counted(unavailable, 'entrée bloquée')} faute de biais disponible · Test complet`,
  ];
}

/** One line for each entry filter that the run used, with what it has blocked. */
export function filterSummaries(outcome: BacktestOutcome): string[] {
  const candles = candleFilters.flatMap(({ name, title }) => {
    const filter = outcome.execution.config[`${name}Filter`];
    if (!filter) return [];
    const { threshold, unavailable } = outcome.result[`${name}Blocked`];
    const frame = testFrames.find(([key]) => key === filter.frame)![1];
    const stage = candleStages.find(([key]) => key === filter.bar)![1];
    // The bound tells what passes, not what is blocked. A value equal to the threshold is let in
    // by candleRestriction, hence ≤ and ≥ rather than strict signs.
    const bound = `${filter.comparison === 'maximum' ? '≤' : '≥'} ${thresholdFormat(filter.threshold)}${units[filter.measure ?? 'ratio']}`;
    return `${title} · ${frame} · ${stage} ${bound} · ${counted(threshold, 'entrée bloquée')} hors seuil · ${counted(unavailable, 'entrée bloquée')} faute de donnée disponible · Test complet`;
  });
  return [...biasSummary(outcome), ...candles];
}
