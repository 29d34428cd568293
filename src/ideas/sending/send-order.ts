import { marketNow } from '../../feeds/market-clock';
import type { LiveMarketState, MarketState } from '../../feeds/types';
import type { EntryOrderDecision } from '../../journal/trade/types';
import { type ActionResult, refused, unsent } from '../../trading/action-result';
import { biasChanged } from '../../trading/risk/orders/order-block';
import type { IdeaAccounts, Still, TradeIdeaScope } from '../accounts/types';
import type { SizedIdea } from '../model/types';
import { type ExecutionCheck, validateTradeIdeaExecution } from './execution-check';

/** What an idea needs on its way to a broker. */
export interface IdeaRoute {
  sendBracket: IdeaAccounts['sendBracket'];
  /** Decides the idea's entry again. May raise. */
  entryPolicyFor(idea: SizedIdea, state: MarketState): EntryOrderDecision | undefined;
}

function inspect(route: IdeaRoute, { key, state }: TradeIdeaScope, idea: SizedIdea): ExecutionCheck {
  const isReplay = key === 'replay';
  const quote = state.last;
  let currentPolicy: EntryOrderDecision | undefined;
  try {
    if (idea.orderType === 'market' || idea.entryPolicy) currentPolicy = route.entryPolicyFor(idea, state);
  } catch {
    return { allowed: false, error: 'Politique d’entrée actuelle indisponible : réévalue la proposition.' };
  }
  return validateTradeIdeaExecution(idea, {
    price: quote?.price,
    quoteTime: quote?.time,
    asOf: isReplay ? (state.replayTime ?? quote?.time) : marketNow(state as LiveMarketState),
    tickSize: state.contract?.tickSize,
    currentPolicy,
  });
}

/** Places an idea with its target and its stop. Quote and entry are checked now, and again after every wait. */
export async function sendTradeIdeaOrder(
  route: IdeaRoute,
  scope: TradeIdeaScope,
  idea: SizedIdea,
  active: Still,
  click?: Event,
): Promise<ActionResult> {
  if (!active()) return unsent(biasChanged);
  if (scope.key !== 'replay') {
    if (scope.simulated) return refused('Simulation uniquement : aucun ordre réel ne peut être transmis.');
    if (scope.drawdownConditional)
      return refused(
        'Drawdown réel non confirmé : la quantité reste indicative et aucun ordre ne peut être transmis.',
      );
  }
  const check = inspect(route, scope, idea);
  if (!check.allowed) return refused(check.error);
  const { side, entry, stop, target, quantity } = idea;
  const order = { side, entry, stop, target, quantity, type: check.orderType };
  return route.sendBracket(scope, order, () => active() && inspect(route, scope, idea).allowed, click);
}
