/*
 * Works out how many contracts an account can carry if the stop is hit, and how many of them to
 * suggest. The budget comes from the equity and the smallest known cushion, and the cost per
 * contract divides it into a maximum. The past results can then only lower that number, never
 * raise it.
 */
import type { IdeaLevel, TradeBiasPlan } from '../../journal/review/types';
import { contractCost } from '../../journal/sizing/contract-cost';
import { positionSizingSettings } from '../../journal/sizing/settings';
import type { SizedContract, SizingSettings } from '../../journal/sizing/types';
import type { OutcomeSample } from '../../journal/statistics/types';
import type { TradeIdea } from '../../journal/trade/types';
import { wilsonInterval } from '../../market-time/indicators/squeeze-risk';
import { isPropFirmAccount } from '../../trading/risk/prop-firm-account';
import type { TradeIdeaScope } from '../accounts/types';
import { isPrice } from './idea';
import type { OrderSizing } from './types';

type SizedPlan = Partial<Pick<TradeBiasPlan, 'direction' | 'extreme' | 'recent' | 'marketConfirmation'>>;

/** What the budget's sizing is made from. Without a plan and a sample it suggests one contract at most. */
export interface OrderSizingInput {
  scope?: TradeIdeaScope;
  contract?: SizedContract;
  idea: Pick<TradeIdea, 'side' | 'entry' | 'stop' | 'stops'>;
  plan?: SizedPlan;
  sample?: OutcomeSample;
  breakEven?: number;
  obstacle?: IdeaLevel;
  policy: SizingSettings | undefined;
}

/** One, two or three contracts: more than one only with the journal behind the side and a proven past. */
export function probabilitySize(
  side: number,
  plan: SizedPlan | undefined,
  sample: Pick<OutcomeSample, 'entered' | 'count'> | undefined,
  breakEven: number | undefined,
  obstacle?: IdeaLevel,
): number {
  // A missing plan has no direction equal to the side, so it counts as unclear and leaves the size
  // at one.
  const isClear =
    plan?.direction === side && !plan.extreme && !plan.recent && plan.marketConfirmation?.direction !== -side;
  if (!isClear || obstacle || !sample || sample.entered < 40) return 1;
  const { entered, count } = sample;
  // The lower bound of the win rate must beat the break-even rate. A missing break-even becomes 1,
  // which no rate can exceed, and the negated comparison also sends NaN to one contract.
  if (!((wilsonInterval(count.target, entered)?.low ?? 0) > (breakEven ?? 1))) return 1;
  const rate = count.target / entered;
  // Once the bound is cleared, 48 wins of 60 give 0.8 and three contracts, while 28 of 40 give 0.7
  // and two.
  if (entered >= 60 && rate >= 0.8) return 3;
  return rate >= 0.7 ? 2 : 1;
}

/** How many of the costs, taken in their order, fit into a budget. */
function fitting(costs: readonly number[], budget: number): number {
  let total = 0;
  // The total keeps growing past a cost that doesn't fit, so a cheaper one after it isn't counted:
  // costs of 40, 70 and 10 in a budget of 100 give 1.
  return costs.filter(cost => (total += cost) <= budget).length;
}

/** How many contracts the account's budget allows at the stop; nothing for an account that is blocked or unknown. */
export function orderSizing(input: OrderSizingInput): OrderSizing | undefined {
  const { scope, contract, idea, plan, sample, breakEven, obstacle } = input;
  if (!scope || scope.error || !isPrice(scope.equity)) return undefined;
  const settings = positionSizingSettings(input.policy);
  const { manualAvailableDrawdown, maxContracts, riskPercent, cushionPercent } = settings;
  const brokerCushion = Number.isFinite(scope.cushion) ? scope.cushion : undefined;
  // Infinity stands for an unknown cushion, so the smaller known one wins; if both are unknown, no
  // sizing is given.
  const cushion = Math.min(brokerCushion ?? Infinity, manualAvailableDrawdown ?? Infinity);
  if (cushion === Infinity) return undefined;

  // The stricter share decides, and a negative cushion gives a budget of 0 instead of a negative
  // quantity.
  const budget = Math.max(0, Math.min((scope.equity * riskPercent) / 100, (cushion * cushionPercent) / 100));
  const costAt = (stop: number) => contractCost(contract, Math.abs(idea.entry - stop), settings);
  const perContract = costAt(idea.stop);
  // A cost of NaN also fails this comparison and yields 0 contracts.
  const affordable = perContract > 0 ? Math.floor(budget / perContract) : 0;
  const capped = Math.min(maxContracts, scope.contracts ?? maxContracts, affordable);
  // With separate stops, the contracts are costed again one by one, which can reduce the capped
  // number but not raise it.
  const maximum = idea.stops ? fitting(idea.stops.slice(0, capped).map(costAt), budget) : capped;
  const propFirm =
    isPropFirmAccount(scope) || (scope.simulationOnly === true && settings.accountType === 'prop-firm');
  // The suggestion is 0 when the maximum is 0, although `probabilitySize` gives at least one.
  return {
    budget,
    perContract,
    maximum,
    suggested: Math.min(maximum, probabilitySize(idea.side, plan, sample, breakEven, obstacle)),
    needsMargin: !propFirm && scope.needsMargin === true,
    propFirm,
    brokerCushion,
    cushion,
    manualAvailableDrawdown,
    conditional: brokerCushion === undefined,
  };
}
