import { chartFeedNames } from '../../feeds/feed-names';
import type { FeedKey, MarketState } from '../../feeds/types';
import type { Bar } from '../../market-time/types';
import type { AuditMinutes } from '../audit/audit';
import { closedAuditBars } from '../audit/record';
import type { AuditContext, TimedClose } from '../audit/types';
import { keepClosedMinutes } from '../closed-minutes';

/** Every feed and contract, and every replay run, has a history of its own. */
export function modelAuditContext(
  state: MarketState | undefined,
  now: number,
  frame: string,
  feed: FeedKey,
): AuditContext | undefined {
  if (!state?.contract) return undefined;
  const symbol = state.contract.name || 'Contrat';
  if (state.replayTime === undefined)
    return { symbol, frame, now, source: chartFeedNames[feed], scope: `live:${feed}:${symbol}` };
  return { symbol, frame, now, source: 'Replay', scope: `replay:${state.statsId ?? ''}:${symbol}` };
}

/** The closed minutes that settle forecasts. They are merged only when one is due. */
export function createAuditMinutes(): (state: MarketState | undefined, now: number) => AuditMinutes {
  const read = keepClosedMinutes(
    ['indicatorHistory', 'sessionMinutes', 'closed'],
    (lists, now): AuditMinutes => {
      let merged: TimedClose[] | undefined;
      return () =>
        (merged ??= closedAuditBars(([] as Bar[]).concat(...lists.map(list => list.slice(-30_000))), now));
    },
  );
  return (state, now) => read(state?.series.get('1m'), now);
}

/** The price to which the archive's errors are brought: the last one, else the last close. */
export function referencePrice(
  { last }: MarketState,
  minutes: AuditMinutes,
  now: number,
): number | undefined {
  const price = last && last.price > 0 && last.time <= now ? last.price : minutes().at(-1)?.c;
  return price! > 0 ? price : undefined;
}
