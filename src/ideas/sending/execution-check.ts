import { tradeLead } from '../../journal/trade/current-policy';
import type { EntryOrderDecision } from '../../journal/trade/types';
import { isPrice } from '../model/idea';
import type { SizedIdea } from '../model/types';

/** The market at the moment of sending. */
export interface ExecutionContext {
  price?: number;
  quoteTime?: number;
  asOf?: number;
  tickSize?: number;
  /** The entry as it would be decided now. */
  currentPolicy?: EntryOrderDecision;
  maxQuoteAge?: number;
}

/** The idea unchanged, or in French why it must be judged again. */
export type ExecutionCheck =
  | { allowed: false; error: string }
  | { allowed: true; orderType: 'limit' | 'market'; marketImmediate: boolean; entry: number };

type Market = Required<Omit<ExecutionContext, 'currentPolicy'>> & Pick<ExecutionContext, 'currentPolicy'>;

const longestSignal = 300_000;
const dust = 1e-6;

const isSamePrice = (one: number | undefined, two: number | undefined, tickSize: number) =>
  isPrice(one) && isPrice(two) && Math.abs(one - two) <= dust * tickSize;

const isWithin = (time: number, asOf: number, age: number) => time <= asOf + tradeLead && asOf - time <= age;

const isImmediate = (policy: EntryOrderDecision | undefined) =>
  policy?.orderType === 'market' &&
  policy.marketImmediate &&
  policy.reference.kind === 'confirmed-immediate-trigger';

function termsRefusal(idea: SizedIdea, market: Market): string | undefined {
  const { side, entry, stop, target, quantity, orderType = 'limit', entryPolicy } = idea;
  const { price, quoteTime, asOf, tickSize, currentPolicy, maxQuoteAge } = market;
  const prices = [entry, stop, target];
  if (orderType !== 'limit' && orderType !== 'market')
    return 'Type d’entrée inconnu : réévalue une proposition limite ou au marché.';
  const isCount = Number.isSafeInteger(quantity) && quantity >= 1;
  if ((side !== 1 && side !== -1) || ![...prices, price, tickSize].every(isPrice) || !isCount)
    return 'Sens, prix, protections et quantité valides requis avant l’envoi.';
  if (!isPrice(maxQuoteAge) || !isWithin(quoteTime, asOf, maxQuoteAge))
    return 'Cotation récente requise avant l’envoi de cette idée.';
  if (prices.some(level => Math.abs(level / tickSize - Math.round(level / tickSize)) > dust))
    return 'Les prix de l’idée doivent respecter le tick du contrat.';
  if (!((entry - stop) * side > 0 && (target - entry) * side > 0))
    return 'TP et SL ne sont plus valides autour de l’entrée proposée.';
  if (entryPolicy) {
    if (
      !entryPolicy.allowed ||
      entryPolicy.orderType !== orderType ||
      !isSamePrice(entryPolicy.entry, entry, tickSize)
    )
      return 'Les métadonnées d’entrée ne correspondent plus à l’idée analysée. Réévalue la proposition.';
    if (!currentPolicy)
      return 'La politique d’entrée doit être recalculée avant l’envoi de cette proposition.';
  }
  if (currentPolicy && !currentPolicy.allowed)
    return currentPolicy.reason || 'La politique d’entrée actuelle ne permet plus cette proposition.';
  return undefined;
}

function limitRefusal(
  { side, entry, marketImmediate, entryPolicy }: SizedIdea,
  { price, tickSize, currentPolicy }: Market,
): string | undefined {
  if (marketImmediate)
    return 'Une autorisation au marché ne peut pas être réutilisée pour une idée limite modifiée.';
  if (
    entryPolicy &&
    (currentPolicy?.orderType !== 'limit' || !isSamePrice(currentPolicy.entry, entry, tickSize))
  )
    return 'La zone d’entrée limite a changé depuis l’analyse. Réévalue la proposition ; aucun prix ni type d’ordre n’est modifié automatiquement.';
  if ((price - entry) * side < tickSize * (1 - dust))
    return 'Le prix limite est devenu négociable immédiatement. Repositionne et réévalue l’entrée limite ; aucun ordre au marché n’est créé.';
  return undefined;
}

function marketRefusal(
  { side, entry, stop, target, durationMs, marketImmediate, entryPolicy }: SizedIdea,
  { price, asOf, tickSize, currentPolicy }: Market,
): string | undefined {
  if (!marketImmediate || !isImmediate(entryPolicy))
    return 'Marché refusé : une confirmation immédiate explicite du setup est requise.';
  if (!isImmediate(currentPolicy))
    return 'Marché refusé : la confirmation immédiate doit être recalculée et encore valide au moment de l’envoi.';
  const [analysed, current] = [entryPolicy?.reference, currentPolicy?.reference];
  const age = durationMs > 0 ? Math.min(durationMs, longestSignal) : longestSignal;
  const isSameTrigger =
    analysed?.time === current?.time && isSamePrice(analysed?.price, current?.price, tickSize);
  if (!isSameTrigger || !isWithin(analysed?.time ?? Number.NaN, asOf, age))
    return 'Le signal immédiat a changé. Réévalue et confirme une nouvelle proposition avant un ordre au marché.';
  if (!isSamePrice(currentPolicy?.entry, entry, tickSize) || !isSamePrice(price, entry, tickSize))
    return 'Le prix au marché a évolué depuis l’analyse. Réévalue la proposition afin de recalculer le risque et les protections.';
  if (!((price - stop) * side > 0 && (target - price) * side > 0))
    return 'Marché refusé : le prix a déjà atteint ou dépassé le SL ou le TP.';
  return undefined;
}

/** Whether an idea may leave as it was analysed. It never changes a price or turns a limit into a market order. */
export function validateTradeIdeaExecution(idea: SizedIdea, context: ExecutionContext): ExecutionCheck {
  const {
    price = NaN,
    quoteTime = NaN,
    asOf = NaN,
    tickSize = NaN,
    maxQuoteAge = 30_000,
    currentPolicy,
  } = context;
  const market = { price, quoteTime, asOf, tickSize, maxQuoteAge, currentPolicy };
  const { orderType = 'limit', entry } = idea;
  const marketImmediate = orderType === 'market';
  const error = termsRefusal(idea, market) ?? (marketImmediate ? marketRefusal : limitRefusal)(idea, market);
  return error ? { allowed: false, error } : { allowed: true, orderType, marketImmediate, entry };
}
