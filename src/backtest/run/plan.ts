import { supportsTradeBiasSignal } from '../../journal/bias-table/trade-bias-table';
import type { TestRule } from '../../tables-alerts/conditions/types';
import { createBacktestMarketBias, sideName } from '../bias/backtest-market-bias';
import { supportsFrame } from '../frames';
import { type ActiveFilter, activeFilters } from './candle-filters';
import type { BacktestConfig } from './types';

/** A configuration that was found sound, with what follows from it. */
export interface RunPlan {
  config: BacktestConfig;
  /** The biases make the entries, and the entry rules don't count. */
  byBias: boolean;
  /** The rules that count, and those of them that read the forming bar. */
  rules: readonly TestRule[];
  currentRules: readonly TestRule[];
  filters: readonly ActiveFilter[];
  /** Every unit that has to be rebuilt. */
  frames: readonly string[];
  /** The bias is asked at each entry. */
  asksBias: boolean;
  /** The fixed stop, or the target, acts only while the exit conditions hold. */
  stopNeedsExit: boolean;
  targetNeedsExit: boolean;
}

/** Checks a configuration before any bar is read. Fails in French. */
export function planRun(config: BacktestConfig): RunPlan {
  const byBias = config.biasEntryEnabled === true;
  if (byBias && !supportsTradeBiasSignal(config.biasSelection ?? {}, sideName(config.side)))
    throw new Error('Coche un biais directionnel compatible avec le sens du trade.');
  const stopNeedsExit = config.stop > 0 && config.stopJoin === 'and';
  const targetNeedsExit = config.target > 0 && config.targetJoin === 'and';
  if ((stopNeedsExit || targetNeedsExit) && !config.exit.length)
    throw new Error('Ajoute une condition de sortie pour utiliser le mode ET.');
  const filters = activeFilters(config);
  const rules = [...new Set([...(byBias ? [] : config.entry), ...config.exit])];
  const bias = createBacktestMarketBias(config);
  const frames = new Set([
    ...rules.map(({ frame }) => frame),
    ...(config.atrFactor > 0 ? [config.atrFrame] : []),
    ...(bias?.objects ? bias.frames : []),
    ...filters.map(({ frame }) => frame),
  ]);
  for (const frame of [...frames, ...(bias?.frames ?? [])])
    if (!supportsFrame(frame, config.resolution))
      throw new Error(`Unité ${frame} indisponible avec cette source d’exécution.`);
  if (!byBias && !config.entry.length) throw new Error('Ajoute une condition d’entrée.');
  const currentRules = rules.filter(({ bar }) => bar === 'current');
  return {
    config,
    byBias,
    rules,
    currentRules,
    filters,
    frames: [...frames],
    asksBias: bias?.objects ?? false,
    stopNeedsExit,
    targetNeedsExit,
  };
}
