import type { RelayHistory } from '../../chart/history/navigation-bar';
import type { MarketState } from '../../feeds/types';
import { aggregatedIndicatorHistory } from '../../market-time/candles/aggregation';
import { minuteHistory } from '../../market-time/candles/bars';
import type { Bar } from '../../market-time/types';
import { guard } from '../../shell/guard';
import { unitFrame } from '../unit-window';
import type { TradeReasonsPanel } from './panel';
import { isSameScope } from './past-view';
import { reconstructConsensusArguments } from './reconstruct';
import type { LogScope, PastProposal } from './types';

/** What the past reasons need. */
export interface PastReasonsNeeds {
  panel: Pick<TradeReasonsPanel, 'setHistoryReconstruction'>;
  market(): MarketState | undefined;
  /** A market as the logs name it. */
  scopeOf(market: MarketState): LogScope | undefined;
  relay(): RelayHistory | undefined;
  /** The reasons needed older bars: the chart should show them, too. */
  reached(entry: PastProposal): void;
}

/** Every closed bar that is known of a unit; copies may stand in several lists. */
function knownBars(
  market: MarketState,
  { frame: key, start }: PastProposal,
  relay: RelayHistory | undefined,
): readonly Bar[] {
  const frame = unitFrame(key);
  // The windows of a sliding unit are those that ended with the proposal.
  if (frame?.rolling && frame.minutes) {
    const minutes = market.series.get('1m');
    const sessionMinutes = minutes?.indicatorHistory ?? (minutes && [...minuteHistory(minutes)]);
    return aggregatedIndicatorHistory(frame, { sessionMinutes }, undefined, start);
  }
  const { indicatorHistory, chartArchive, closed = [] } = market.series.get(key) ?? {};
  const paged = market.replayTime === undefined ? relay?.bars(market, key) : undefined;
  return [...(paged ?? []), ...(indicatorHistory ?? chartArchive ?? []), ...closed];
}

/** Makes the reasons of a proposal that was logged without them, from the bars of its unit before it. */
export async function loadPastReasons(
  entry: PastProposal,
  { panel, market, scopeOf, relay, reached }: PastReasonsNeeds,
): Promise<void> {
  const shown = market();
  const { contract } = shown ?? {};
  if (!shown || !contract) return;
  const { frame: key, start: asOf } = entry;
  const isRelevant = () =>
    market() === shown && isSameScope(entry, scopeOf(shown)) && asOf <= (shown.replayTime ?? Date.now());
  const rebuild = () =>
    guard('past reasons', () =>
      reconstructConsensusArguments(key, knownBars(shown, entry, relay()), {
        asOf,
        tickSize: contract.tickSize,
        equity: contract.secType === 'STK',
        regularHours: shown.regularHours,
      }),
    ) ?? [];

  if (!isRelevant()) return;
  const reasons = rebuild();
  const live = shown.replayTime === undefined && shown.feedProvider !== 'zirivez' ? shown : undefined;
  const { minutes = 0, rolling } = unitFrame(key) ?? {};
  const source = live && !reasons.length && minutes >= 1 && !rolling ? relay() : undefined;
  // Without a list the panel says that older bars are on their way.
  if (!panel.setHistoryReconstruction(entry, source ? undefined : reasons) || !source) return;

  await source.extend(live!, key);
  if (!isRelevant()) return;
  const found = rebuild();
  if (panel.setHistoryReconstruction(entry, found) && found.length) reached(entry);
}
