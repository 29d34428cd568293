/*
 * Condenses a finished journal pass into the one observation that the consensus log follows. Most
 * of it is copied at once, but the reasons stay a function, so that they are only built for
 * whoever asks. Where the pass has no grades, a plain summary of the bias takes their place, and a
 * market that isn't live then gives no direction at all.
 */
import { globexBounds } from '../../../market-time/time/clock';
import { ibkrEquityBounds } from '../../../market-time/time/equity-bounds';
import type { Span } from '../../../market-time/types';
import { closedBiasHistory } from '../../candles/closed-history';
import type { JournalPass, PassMarket } from '../../pass/record';
import type { JournalReaders } from '../../readers';
import { journalReasonModel } from '../../reasons/directional';
import { reconstructConsensusArguments } from '../../reasons/reconstruct';
import { consensusTradeReasonSnapshot } from '../../reasons/snapshot';
import type { LogScope, TradeReasonSnapshot } from '../../reasons/types';
import type { ConsensusObservation, EntryEvidence, ObservedSummary } from '../types';

const day = { key: '1d' };

function tradingSession({ equity, state, now, quote }: PassMarket): Span | undefined {
  // Anything but an equity follows the Globex session. An equity may have no session now; then the
  // one around its last quote counts, and without a quote there is none.
  if (!equity) return globexBounds(now);
  const sessionAt = (time: number) => ibkrEquityBounds(day, time, state?.regularHours);
  return sessionAt(now) ?? (quote && sessionAt(quote.time));
}

function entryEvidence({ grades, trade }: JournalPass): EntryEvidence | undefined {
  // Evidence from the grades goes first. The validated trade is the fallback and gives no entry
  // price, only a side and the level it refers to.
  if (grades?.tracked) return grades.tracked;
  const { validated } = trade ?? {};
  if (!validated) return undefined;
  const { side, setupLabel: kind, time, level: price } = validated;
  return { side: side === 'buy' ? 1 : -1, reference: { kind, time, price } };
}

/** Reads the reasons behind the consensus of a pass: those of the journal, else those of the closed bars. */
function reasonsOf(pass: JournalPass): (() => readonly TradeReasonSnapshot[] | undefined) | undefined {
  const { market, trade, grades, reasons } = pass;
  const summary = grades?.summary;
  // Without the journal's reasons, a summary and a trade there is no function at all, which
  // differs from one that returns undefined.
  if (!reasons || !summary || !trade) return undefined;
  const { now: asOf, tickSize, equity, state, sources } = market;
  const { setupFrame } = trade;
  return () =>
    consensusTradeReasonSnapshot(
      summary,
      () => journalReasonModel(reasons).reasons,
      () => {
        // Only closed bars are used here, and without a source for the setup's frame nothing is
        // reconstructed.
        const source = sources.execution(setupFrame);
        const regularHours = state?.regularHours;
        const moment = { asOf, tickSize, equity, regularHours };
        return source && reconstructConsensusArguments(setupFrame, closedBiasHistory(source), moment);
      },
    );
}

/** What a finished pass tells the consensus log. */
export function consensusRecord(
  pass: JournalPass,
  scope: LogScope | undefined,
  { technicalRisk }: Pick<JournalReaders, 'technicalRisk'>,
): ConsensusObservation {
  const { market, bias, context, grades } = pass;
  const { now, live, replay, quote } = market;
  const ungraded: ObservedSummary = {
    asOf: now,
    consensus: live
      ? { direction: bias.plan.direction, timeframes: context.consensus.timeframes }
      : { timeframes: [] },
  };
  // The log disregards a price whose time is later than the observation. A live quote stamped 200
  // ms ahead of the pass is therefore set back to the time of the pass, while a replay keeps the
  // quote's own time. The scope is left out when the market has no contract.
  return {
    scope: market.contract && scope,
    time: now,
    observed: live,
    summary: grades?.summary ?? ungraded,
    evidence: entryEvidence(pass),
    invalidatedSide: grades?.invalidatedSide,
    technicalRisk: live ? technicalRisk?.(now) : undefined,
    reasons: reasonsOf(pass),
    session: tradingSession(market),
    price: quote?.price,
    // A live price is known now, whatever the clock of its exchange says.
    priceTime: quote && (replay ? quote.time : Math.min(quote.time, now)),
  };
}
