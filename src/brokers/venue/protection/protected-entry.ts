/*
 * Checks the TP and SL distances prepared for a scope, turns them into lots and sends them
 * together with an entry. The distances become ticks per lot, and for IBKR also prices around a
 * reference. Submission prices the entry twice: once for the question to the trader, and again
 * inside the desk's run, because the quote or the account can change while the question is open.
 * The prepared levels live on the desk, and the entry leaves only while they are still the same
 * array and the scope still qualifies.
 */
import type { Contract } from '../../../feeds/types';
import { roundToTick } from '../../../market-time/levels/price-grid';
import { number } from '../../../shell/formats';
import { counted } from '../../../shell/french';
import { type ActionResult, accepted, refused, unsent } from '../../../trading/action-result';
import { allocateBracket } from '../../../trading/risk/orders/bracket-allocation';
import { contractCapError } from '../../../trading/risk/orders/order-rules';
import { directionOf, fromRelaySide } from '../../../trading/sides';
import { domStopMarketError } from '../../../trading/stop-trigger';
import { bracketTicks } from '../../../trading/targets/distances';
import type { BracketLevel } from '../../../trading/targets/types';
import { ibkrEntryReference, ibkrProtectionPrice } from '../quotes';
import { brokerEntryProtection, contextOf, type RelayDesk } from '../relay-desk';
import { scopeKey, tickOf } from '../scope';
import { sentence } from '../sentence';
import type {
  Active,
  BrokerChartContext,
  EntryLot,
  EntryTiers,
  Planned,
  RelayEntry,
  RelayScope,
} from '../types';
import { microText, stockText, unsyncedText } from './fields';

const unitSuffixes: Record<string, string> = { points: 'pts', ticks: 'ticks', percent: '%', usd: '$ US' };

/** A number of ticks that the relays can hold. */
const fitsTicks = (ticks: number): boolean => Number.isInteger(ticks) && Math.abs(ticks) <= 2_147_483_647;

/** TP1 20 ticks · SL1 10 pts. */
const brokerEntryProtectionText = (levels: readonly BracketLevel[]): string =>
  sentence(...levels.map(({ tag, value, unit }) => `${tag} ${number(value)} ${unitSuffixes[unit]}`));

/** What the trader reads of the levels prepared for his next entry. */
export const preparedText = (levels: readonly BracketLevel[]): string =>
  `Préparé pour l’entrée · ${brokerEntryProtectionText(levels)}`;

/** One line for each lot. */
const lotLines = (lots: readonly EntryLot[]): string[] =>
  lots.map(({ quantity, targetTicks, stopTicks }) =>
    sentence(
      `${quantity} ct`,
      !!targetTicks && `TP ${counted(targetTicks, 'tick')}`,
      !!stopTicks && `SL ${counted(stopTicks, 'tick')}`,
    ),
  );

/**
 * The typed levels, when each is a distance. `existing` is given for an open position: there a level that works already
 * may lie at or beyond the entry, and none counts in per cent.
 */
export function checkDistances(
  levels: BracketLevel[],
  existing?: ReadonlyMap<string, unknown>,
): Planned<{ levels: BracketLevel[] }> {
  // With `existing` given, even as an empty map, percent is refused. A value of zero or less
  // passes only for a tag in that map: a stop moved beyond the entry has a negative distance. The
  // finite check comes first because NaN <= 0 is false and would slip through the second.
  const wrong = levels.find(
    ({ tag, value, unit }) =>
      !Number.isFinite(value) ||
      (value <= 0 && !existing?.has(tag)) ||
      !unitSuffixes[unit] ||
      (unit === 'percent' && existing) ||
      (unit === 'ticks' && !fitsTicks(value)),
  );
  // Only the first wrong level is named. An empty list passes, which is what lets
  // saveBrokerEntryProtection clear the setting.
  return wrong ? { error: `Vérifie la distance de ${wrong.tag}.` } : { levels };
}

/** Shares an entry's contracts among its levels, with their distances in ticks. */
function brokerEntryProtectionLots(
  levels: readonly BracketLevel[],
  contract: Pick<Contract, 'tickSize' | 'tickValue'>,
  quantity: number,
  reference: number | undefined,
): Planned<{ lots: EntryLot[] }> {
  const groups = allocateBracket(quantity, levels);
  if (!groups.length) return { error: 'Indique un nombre entier de contrats.' };
  // The key may be undefined because a group can lack a TP or an SL. Nothing is stored under
  // undefined, so looking up the absent side gives no ticks.
  const ticksOf = new Map<string | undefined, number>();
  // A level that no group uses is left out, so its distance can't refuse the entry.
  for (const level of levels.filter(({ tag }) => groups.some(({ tp, sl }) => tp === tag || sl === tag))) {
    // Written as a negated comparison so that an undefined or NaN reference fails along with zero
    // and negative ones.
    if (level.unit === 'percent' && !(reference! > 0))
      return {
        error: 'Une cotation ou un prix d’entrée valide est requis pour les distances en pourcentage.',
      };
    // The whole quantity goes in, since dollars are shared by all contracts: $100 over 3 contracts
    // at $2 a point is 16.67 points, or 67 ticks of 0.25.
    const ticks = bracketTicks(level, contract, quantity, reference);
    // Both halves are needed: NaN is not below 1, but it fails the integer test in fitsTicks.
    if (ticks < 1 || !fitsTicks(ticks))
      return { error: `${level.tag} doit donner une distance d’au moins un tick valide.` };
    ticksOf.set(level.tag, ticks);
  }
  const lots = groups.map(({ quantity, tp, sl }) => ({
    quantity,
    targetTicks: ticksOf.get(tp),
    stopTicks: ticksOf.get(sl),
  }));
  return { lots };
}

/** A scope whose next entry can take a TP and an SL along. */
export interface EntryPlan {
  mode: 'entry';
  scope: RelayScope;
}

/** Whether the next entry of a context can take them along. */
export function brokerEntryProtectionPlan(
  context: BrokerChartContext | undefined,
  grouped: boolean,
): Planned<EntryPlan> {
  if (context?.equity) return { error: stockText };
  if (context?.micro) return { error: microText };
  if (!context?.scope || !context.canSend) return { error: unsyncedText };
  if (grouped || context.position?.quantity || context.orders.length)
    return {
      error: 'Prépare le TP/SL sur un compte individuel à plat, sans ordre actif sur cette échéance.',
    };
  // Only IBKR has this condition; its snapshot must report entryBrackets before levels can be
  // prepared.
  if (context.provider === 'IBKR' && !context.snapshot?.entryBrackets)
    return { error: 'Le TP/SL avant l’entrée requiert la mise à jour du relais IBKR.' };
  return { mode: 'entry', scope: context.scope };
}

/** Keeps the levels for the scope's next entries; none clears them. */
export function saveBrokerEntryProtection(
  desk: RelayDesk,
  scope: RelayScope,
  typed: Planned<{ levels: BracketLevel[] }>,
): ActionResult {
  // The scope is looked up again because the account may have gained a position or an order since
  // the settings were opened.
  if (brokerEntryProtectionPlan(contextOf(desk, scope), desk.grouped()).error)
    return refused('Le compte, l’échéance ou les ordres ont changé. Rouvre Régler TP/SL.');
  if (typed.error !== undefined) return refused(typed.error);
  const { levels } = typed;
  // The array itself is stored. submitProtectedEntry compares it by identity, so a newly saved
  // array counts as a change even when its values are equal.
  if (levels.length) desk.entryProtections.set(scopeKey(scope), levels);
  else desk.entryProtections.delete(scopeKey(scope));
  desk.changed();
  return accepted(levels.length ? preparedText(levels) : 'Réglage TP/SL de l’entrée effacé.');
}

const texts = {
  IBKR: {
    type: 'Le TP/SL préparé pour IBKR s’utilise avec une entrée au marché, limite ou stop marché.',
    update:
      'Mets à jour le relais IBKR pour utiliser plusieurs contrats ou une entrée Stop Market avec TP/SL.',
  },
  Rithmic: {
    type: 'Choisis une entrée au marché, limite ou stop pour utiliser le TP/SL préparé.',
    update: 'Mets à jour le relais Rithmic pour utiliser plusieurs paliers TP/SL.',
  },
};
/**
 * No name is needed for a market entry, whose null price is worded separately, nor for TRAIL,
 * which is refused before the question.
 */
const orderNames: Record<string, string> = { LMT: 'Limit', STP: 'Stop Market', 'STP LMT': 'Stop Limit' };
/**
 * Marks refusals that come from a missing quote or a relay without tiers, as opposed to those
 * about the levels or the stop price.
 */
const technical = (text: string): ActionResult => ({ ...refused(text), technical: true });

/** Rithmic counts from the fill. IBKR wants prices, which are counted from a fresh quote or the order's own price. */
function priceTiers(
  desk: RelayDesk,
  scope: RelayScope,
  entry: RelayEntry,
  levels: readonly BracketLevel[],
): EntryTiers | ActionResult {
  const isIbkr = scope.provider === 'IBKR';
  const side = fromRelaySide(entry.side);
  // Kept as a function and handed on with the tiers, so that its caller reads the reference of
  // that moment rather than the one used here.
  const readReference = () => ibkrEntryReference(contextOf(desk, scope));
  const quote = isIbkr ? readReference()?.price : ibkrProtectionPrice(desk.context());
  // A limit entry can do without a quote because its own price serves as the base. A stop entry
  // can't: its trigger is compared with the market just below.
  if (isIbkr && entry.type !== 'LMT' && quote === undefined)
    return technical('Attends une cotation récente de cette échéance pour envoyer l’entrée IBKR.');
  const stopError = isIbkr && entry.type === 'STP' && domStopMarketError(side, entry.price, quote);
  if (stopError) return refused(stopError);

  // The limit wins over the trigger price, and the quote serves only an entry that has neither,
  // such as a market order.
  const base = entry.limit ?? entry.price ?? quote;
  const shared = brokerEntryProtectionLots(levels, scope.state.contract!, entry.quantity, base);
  if (shared.error !== undefined) return refused(shared.error);
  const { lots } = shared;
  // For IBKR, one contract at market or at a limit needs no tier support; a larger quantity or a
  // stop entry does. For Rithmic only the number of lots matters.
  const needsTiers = isIbkr ? entry.quantity !== 1 || entry.type === 'STP' : lots.length > 1;
  if (needsTiers && !desk.broker(scope.provider).takesTiers(scope.key))
    return technical(texts[scope.provider].update);
  // Rithmic gets the distances in ticks and no prices, so the brackets stay empty.
  if (!isIbkr) return { lots, brackets: [], readReference };

  const tick = tickOf(scope);
  // `towards` is 1 for the target and -1 for the stop, and the side flips both. A sale at 21_001
  // with 20 ticks of 0.25 has its target at 20_996; a stop of 67 ticks lies at 21_017.75. A side
  // without ticks gives null.
  const at = (ticks: number | undefined, towards: number) =>
    ticks ? roundToTick(base! + towards * directionOf(side) * ticks * tick, tick) : null;
  const brackets = lots.map(({ quantity, targetTicks, stopTicks }) => ({
    quantity,
    target: at(targetTicks, 1),
    stop: at(stopTicks, -1),
  }));
  // A wide distance can push a price to zero or below, and a missing base gives NaN; both fail the
  // comparison. Null stands for an absent side and passes.
  return brackets.every(({ target, stop }) => [target, stop].every(price => price === null || price > 0))
    ? { lots, brackets, readReference }
    : refused('Une cotation ou un prix limite valide est requis pour préparer le TP/SL.');
}

function entryQuestion(account: string, scope: RelayScope, entry: RelayEntry, lots: string[]) {
  const { side, quantity, type, price, limit } = entry;
  const order = price === null ? 'au marché' : `${orderNames[type]} ${number(price)}`;
  const limited = limit === null ? '' : ` · Limit ${number(limit)}`;
  return {
    title: 'Entrée avec TP/SL',
    lines: [
      `${account} · ${scope.contract.symbol}`,
      `${side === 'BUY' ? 'Acheter' : 'Vendre'} ${quantity} ct ${order}${limited} ?`,
      ...lots,
    ],
    yes: 'Confirmer l’ordre',
  };
}

/** Sends an entry with the TP and SL prepared for its scope, after the trader has seen their distances. */
export async function submitProtectedEntry(
  desk: RelayDesk,
  entry: RelayEntry,
  levels: readonly BracketLevel[],
  still: Active,
): Promise<void> {
  const context = desk.context();
  const plan = brokerEntryProtectionPlan(context, desk.grouped());
  if (plan.error !== undefined) return desk.report(refused(plan.error));
  const { scope } = plan;
  if (entry.type === 'TRAIL' || (entry.type === 'STP LMT' && scope.provider === 'IBKR'))
    return desk.report(refused(texts[scope.provider].type));
  // Remembered from the start: an entry that skipped the question may leave only while direct
  // sending is still on. One that was confirmed doesn't depend on it.
  const direct = desk.sendsDirectly();
  // Reads the context of the original scope, not of whatever the desk shows by now, and runs again
  // at each later stage of the sending.
  function isFresh(): boolean {
    const now = contextOf(desk, scope);
    return (
      still() &&
      !desk.paused() &&
      brokerEntryProtection(desk, now) === levels &&
      (!direct || desk.sendsDirectly()) &&
      !brokerEntryProtectionPlan(now, desk.grouped()).error
    );
  }

  if (desk.paused())
    return desk.report(unsent('Reviens au graphique actuel pour envoyer une entrée avec TP/SL.'));
  const shown = priceTiers(desk, scope, entry, levels);
  // Only an ActionResult has an `outcome`, so this tells a refusal from priced tiers.
  if ('outcome' in shown) return desk.report(shown);
  // These lines are both the text of the question and the record of what was agreed, compared
  // again before sending.
  const seen = lotLines(shown.lots);
  // The contract is flat. The check before sending also counts what the account holds in others.
  const order = {
    positions: new Map(),
    contractId: '',
    side: fromRelaySide(entry.side),
    quantity: entry.quantity,
  };
  const refusal = contractCapError({ contracts: desk.contractCap(scope.key) }, order);
  if (refusal) return desk.report(refused(refusal));
  // Declining ends here without a report, as nothing was sent.
  if (!direct && !(await desk.ask(entryQuestion(context!.label, scope, entry, seen)))) return;
  await desk.run('entry', async wanted => {
    if (!isFresh()) return unsent('Le compte, l’échéance ou le réglage TP/SL a changé.');
    // Priced anew so that the IBKR prices follow the quote at sending time, not the one from
    // before the question.
    const tiers = priceTiers(desk, scope, entry, levels);
    if ('outcome' in tiers) return tiers;
    // Compares distances, not prices, so a moved quote alone doesn't stop the entry. A percent
    // level can: 1% of 21_000 is 840 ticks of 0.25, but 844 at 21_100. Without a question there is
    // nothing to compare.
    if (!direct && lotLines(tiers.lots).join() !== seen.join())
      return refused('La cotation a modifié les distances en ticks. Confirme les nouveaux niveaux.');
    // The broker receives the check as a function, so it can be asked again after any wait inside
    // `place`.
    return desk.broker(scope.provider).place(scope, entry, () => wanted() && isFresh(), tiers);
  });
}
