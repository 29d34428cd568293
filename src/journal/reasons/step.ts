/*
 * Gathers the material for a pass's reasons without making them: the ranking, the rows that
 * carried weight and the arguments from elsewhere. It needs a live market and somebody who wants
 * the result.
 */
import { rankingContext } from '../pass/ranking-context';
import type { JournalPass } from '../pass/record';
import type { JournalReaders } from '../readers';
import type { TradeReasonSource } from './types';

/** What the reasons of a pass are made from; nothing while nobody compares or follows the scenarios. */
export function readReasons(pass: JournalPass, readers: JournalReaders): TradeReasonSource | undefined {
  const { market, bias, trade } = pass;
  const { wanted, live, now, choices, contract } = market;
  const isWanted = wanted.has('predictions') || wanted.has('speech') || wanted.has('consensus-log');
  if (!isWanted || !live) return undefined;
  const ranking = rankingContext(pass);
  const weighed = ranking.frames?.filter(({ weight }) => weight > 0).map(({ row }) => row) ?? [];
  // The set holds a row once: a main row that was already weighed keeps its earlier place, any
  // other comes last. Rows without a bar and partial ones are left out.
  const rows = new Set([...weighed, bias.main].filter(row => row?.bar && !row.partial));
  return {
    asOf: now,
    scope: JSON.stringify([choices.horizon, choices.tradeMinutes, contract?.id, contract?.name]),
    rows: [...rows].filter(row => row !== undefined),
    ranking,
    others: [...(trade?.fibonacci ? [trade.fibonacci] : []), ...(readers.studyReasons?.(market) ?? [])],
  };
}
