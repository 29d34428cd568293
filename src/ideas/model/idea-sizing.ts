/*
 * Works out how many contracts an idea may take and gathers the figures that explain it. The
 * order's own budget is computed first, then the entry restrictions, the account and the VaR go
 * into the journal's position sizing. The final maximum is the least of the two results and, where
 * one is needed, the margin preview. The suggestion and the trader's choice are then both held
 * under that maximum.
 */
import { closedBiasHistory } from '../../journal/candles/closed-history';
import { matchingSizingAccount } from '../../journal/grades/sizing-account';
import type { TradeBiasPlan, TradeIdeaSnapshot } from '../../journal/review/types';
import { lossesInBars } from '../../journal/sizing/position-sizing';
import { assessPositionSizing } from '../../journal/sizing/report';
import { positionSizingSettings } from '../../journal/sizing/settings';
import type {
  SizedContract,
  SizingAccount,
  SizingInput,
  SizingSettings,
  VarResult,
} from '../../journal/sizing/types';
import { journalTradeFrame } from '../../journal/trade/durations';
import type { TradeIdea } from '../../journal/trade/types';
import { hour, minute } from '../../market-time/time/clock';
import { ideaEntryRestriction, technicalBlock } from './opinion';
import { type OrderSizingInput, orderSizing } from './order-sizing';
import type { TradeIdeaSizing } from './types';

/** What the whole sizing of an idea is made from. */
export interface IdeaSizingInput
  extends OrderSizingInput,
    Pick<SizingInput, 'accounts' | 'probabilityPolicy' | 'quality' | 'continuation' | 'eligibility'> {
  idea: TradeIdea;
  plan?: TradeBiasPlan;
  /** What the broker's margin preview allows. */
  marginMaximum?: number;
  /** The quantity that the trader chose. */
  manualSize?: number;
  sourceFor: TradeIdeaSnapshot['sourceFor'];
  asOf: number;
}

/**
 * Fractions, negative numbers and NaN count as not given, while zero is kept as a real answer.
 */
const wholeCount = (value: number | undefined) =>
  Number.isInteger(value) && value! >= 0 ? value : undefined;

/** What a position like the idea lost in the loaded past. Without bars it is unavailable, never zero. */
export function tradeIdeaVaR(
  { side, entry: price, durationMs: horizonMs }: TradeIdea,
  contract: SizedContract | undefined,
  sourceFor: TradeIdeaSnapshot['sourceFor'],
  asOf: number,
  policy: SizingSettings | undefined,
): VarResult {
  // However long the trade, its losses are read from candles within the day.
  const frame = journalTradeFrame(Math.min(horizonMs, 4 * hour) / minute);
  const source = sourceFor(frame.key);
  const confidence = positionSizingSettings(policy).varConfidence;
  // Only the choice of candle uses the capped length: a trade of 6 hours looks up the frame for
  // 240 minutes, but its losses are still measured over 6 hours.
  const request = { confidence, horizonMs, frameMs: frame.minutes * minute, asOf, side, price, contract };
  return lossesInBars(source ? closedBiasHistory(source) : [], request);
}

function accountsOf({ scope, accounts = [], marginMaximum }: IdeaSizingInput): SizingAccount[] {
  if (!scope) return [];
  const matching = matchingSizingAccount(accounts, scope);
  // The matching account supplies the figures, but key and label stay those of the chosen scope.
  // An error from either side is kept, the scope's first.
  const account: SizingAccount = {
    ...(matching ?? scope),
    key: scope.key,
    label: scope.label,
    error: scope.error || matching?.error,
  };
  const previewed = wholeCount(marginMaximum);
  if (previewed === undefined) return [account];
  // A preview can only tighten the account's own limit: 5 previewed against 3 gives 3.
  return [{ ...account, marginMaximum: Math.min(previewed, wholeCount(account.marginMaximum) ?? Infinity) }];
}

/** The quantity of an idea: the least of what the budget, the grade and the verified margin allow. */
export function assessTradeIdeaSizing(input: IdeaSizingInput): TradeIdeaSizing {
  const { scope, idea, contract, plan, policy, quality, asOf, manualSize } = input;
  const budgeted = orderSizing(input);
  const restriction = ideaEntryRestriction(idea, plan, asOf);
  // The first objection decides: an entry restriction, then a technical block, then the
  // eligibility that the caller passed.
  const assessment = assessPositionSizing({
    ...input,
    accounts: accountsOf(input),
    varRisk: tradeIdeaVaR(idea, contract, input.sourceFor, asOf, policy),
    eligibility: restriction.allowed ? (technicalBlock(idea, plan) ?? input.eligibility) : restriction,
  });
  const row = assessment.accounts.at(0);
  // A needed margin without a usable preview counts as zero, so the idea gets no quantity; where
  // none is needed, this limit drops out.
  const byMargin = budgeted?.needsMargin ? (wholeCount(input.marginMaximum) ?? 0) : Infinity;
  // A missing budget or account row also counts as zero, so missing data leads to no position.
  const max = Math.min(Math.max(0, Math.floor(budgeted?.maximum ?? 0)), row?.quantity ?? 0, byMargin);
  const suggested = Math.min(budgeted?.suggested ?? 0, max);
  // In `quantity`, a manual choice of zero or an invalid one falls back on the suggestion. With a
  // maximum of 3, a choice of 2 stays 2 and 9 becomes 3.
  return {
    ...budgeted,
    max,
    suggested,
    quantity: Math.min(wholeCount(manualSize) || suggested, max),
    assessment,
    row,
    candleSequence: quality?.candleSequence,
    fibonacci: quality?.fibonacci,
    label: scope?.label,
    perContract: row?.effectiveRiskPerContract ?? budgeted?.perContract,
  };
}
