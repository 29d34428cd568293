import {
  displayedJournalConsensusTimeframes,
  verifiedConsensusMinuteKeys,
} from '../outlook/consensus-options';
import type { CausalSource, ConsensusTimeframe } from '../outlook/types';
import type { JournalPass, PassMarket } from '../pass/record';
import type { AnalyzeUnit } from '../pass/unit-analysis';
import type { JournalReaders } from '../readers';
import type { JournalSource } from '../types';

/** The bars of a unit that the feed made itself. Those that a relay's minutes were folded into may lack some of them. */
export function nativeSource(
  { state, replay, sources }: Pick<PassMarket, 'state' | 'replay' | 'sources'>,
  key: string,
): JournalSource | undefined {
  if (replay || !verifiedConsensusMinuteKeys.has(key) || state?.feedProvider === 'rithmic') return undefined;
  if (state?.feedProvider !== 'ibkr') return sources.of(key);
  const closed = state.brokerChartArchives?.get(key)?.bars;
  return closed?.length ? { closed } : undefined;
}

/** The units that the trader added to the consensus, read at the time of the pass. */
export function addedConsensusUnits(
  { market, context, session }: JournalPass,
  chosen: readonly string[],
  analyze: AnalyzeUnit,
  { tradeCandles }: Pick<JournalReaders, 'tradeCandles'>,
): readonly ConsensusTimeframe[] {
  const { now, live, quoted, replay, tickSize, sources, equity, state } = market;
  // As the journal reads its own units, or the same unit would have two sides.
  const frame = { time: now, tickSize, equity, regularHours: state?.regularHours, sessionVwap: session.vwap };
  const read = (key: string, source: CausalSource) => {
    const { closed, current } = source;
    const price = (current ?? closed[closed.length - 1])?.c;
    return analyze(key, source, price, { ...frame, includeProvisional: current !== undefined });
  };
  const shown = live ? context.consensus.timeframes : [];
  const { optionalTimeframes } = displayedJournalConsensusTimeframes(chosen, shown, {
    sourceFor: key => (verifiedConsensusMinuteKeys.has(key) ? tradeCandles?.(key, now) : sources.of(key)),
    nativeSourceFor: key => nativeSource(market, key),
    readUnit: read,
    readTicks: (key, closed) => read(key, { closed }),
    now,
    replay,
    live: quoted,
  });
  return optionalTimeframes;
}
