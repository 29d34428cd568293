import { number } from '../../../shell/formats';
import { counted } from '../../../shell/french';
import { allocateBracket } from '../../risk/orders/bracket-allocation';
import { toZirivezSide } from '../../sides';
import { bracketTicks, validBracketTicks } from '../../targets/distances';
import type { BracketLevel } from '../../targets/types';
import { available, freshPrice, type Loaded, liveScope } from '../account/availability';
import type { Core } from '../account/state';
import { judgeOrder, showBlock } from '../checks/entry-checks';
import { entryRestriction } from '../checks/metrics';
import { localBracketBusy, quoteNeeded } from '../protection/local-bracket';
import { reduces, scopeLabel } from '../records';
import type { OrderBody, OrderTypeKey, Refusal, ZirivezEntryDraft, ZirivezOrderRequest } from '../types';
import { exitUnavailable } from './lane';
import { exitDraft } from './market-exit';
import { alignedPrice, orderTypes, priceFields, zirivezOrderLabel, zirivezOrderPrice } from './wire';

function requestedLevels({
  levels,
  tp,
  sl,
  bracketUnit: unit = 'ticks',
}: ZirivezOrderRequest): readonly BracketLevel[] {
  if (levels) return levels;
  return Object.entries({ TP1: tp, SL1: sl }).flatMap(([tag, value]) =>
    value === undefined ? [] : { tag, value, unit },
  );
}

/** Makes the draft of an order, judged on the last view. */
export function prepare(core: Core, order: ZirivezOrderRequest): ZirivezEntryDraft | Refusal {
  const exit = exitDraft(core, order, !!order.localBracket || requestedLevels(order).length > 0);
  if (exit) return exit;
  const connection = available(core);
  if (!connection) {
    const isClosing = core.lane.exits || core.connection?.manualClose;
    return { error: isClosing ? exitUnavailable(core) : 'Sélectionne un compte VevozudU autorisé.' };
  }
  const { scope, view } = connection;
  const restriction = entryRestriction(core);
  if (restriction) {
    core.services.showRiskBlock(restriction);
    return { error: `${restriction} La fermeture et l’annulation restent disponibles.`, reviewed: true };
  }
  const { quantity: size } = order;
  if (
    !Object.hasOwn(orderTypes, order.type) ||
    !['buy', 'sell'].includes(order.side) ||
    !Number.isSafeInteger(size) ||
    size < 1
  )
    return { error: 'Vérifie le type d’ordre et le nombre de contrats.' };
  const type = orderTypes[order.type as OrderTypeKey];
  const side = toZirivezSide(order.side);
  const field = priceFields[type];
  const price = alignedPrice(order.stop ?? order.limit ?? order.trail, scope.contract.tickSize);
  const payload: OrderBody = {
    contractId: scope.contract.id,
    type,
    side,
    size,
    ...(field && { [field]: price }),
  };

  const { block } = judgeOrder(core, scope, payload, view);
  if (block) return showBlock(core, block);
  if (type === (side === 0 ? orderTypes['join-ask'] : orderTypes['join-bid']))
    return { error: 'Join Bid s’utilise à l’achat et Join Ask à la vente.' };
  if (field && price === undefined) return { error: 'Indique un prix aligné sur le tick du contrat.' };
  if (order.chartBracketPrice !== undefined && view.position && view.position.type !== side + 1)
    return {
      error: 'Le bracket graphique s’applique à une entrée ou à un ajout dans le sens de la position.',
    };
  if (order.localBracket) return localBracketDraft(core, connection, order, payload);
  const isRestingExit = type !== orderTypes.market && reduces(payload, view.position);
  // A bracket would open a new position once the old one is gone.
  if (requestedLevels(order).length && !order.requireOco && isRestingExit) {
    const draft = nativeDraft(core, connection, { ...order, levels: [] }, payload);
    if (draft.error !== undefined) return draft;
    return { ...draft, summary: `${draft.summary} · Sortie sans bracket`, bracketLeftOut: true };
  }
  return nativeDraft(core, connection, order, payload);
}

function localBracketDraft(
  core: Core,
  { scope, view: { position, orders } }: Loaded,
  order: ZirivezOrderRequest,
  payload: OrderBody,
): ZirivezEntryDraft | Refusal {
  if (payload.type !== orderTypes.market)
    return { error: 'Le bracket local automatique s’applique aux entrées Market.' };
  const busy = localBracketBusy(core, scope);
  if (busy) return { error: busy };
  const last = freshPrice(core, scope);
  if (last === undefined) return { error: quoteNeeded };
  if (position && position.type !== payload.side + 1)
    return { error: 'Le bracket local s’applique à une entrée ou à un ajout dans le même sens.' };
  if (orders.length)
    return { error: 'Ce contrat a déjà des ordres ouverts. Vérifie-les avant d’envoyer un bracket local.' };
  const contracts = payload.size + (position?.size ?? 0);
  const localLevels = ['TP1', 'SL1'].flatMap(tag => {
    const level = requestedLevels(order).find(wanted => wanted.tag === tag);
    const usable =
      level && level.value > 0 && validBracketTicks(bracketTicks(level, scope.contract, contracts, last));
    return usable ? { ...level } : [];
  });
  if (localLevels.length < 2)
    return { error: 'Règle TP1 et SL1 à au moins un tick chacun pour le bracket local.' };
  const summary = `${scopeLabel(scope)} · ${zirivezOrderLabel(payload)} · TP1/SL1 locaux après exécution`;
  return {
    kind: 'entry',
    scope,
    payload,
    payloads: [payload],
    summary,
    localLevels,
    localPosition: position,
  };
}

function nativeDraft(
  core: Core,
  { scope }: Loaded,
  order: ZirivezOrderRequest,
  body: OrderBody,
): ZirivezEntryDraft | Refusal {
  const levels = requestedLevels(order);
  const reference = order.chartBracketPrice ?? zirivezOrderPrice(body) ?? liveScope(core, scope)?.lastPrice;
  const direction = body.side === 0 ? 1 : -1;
  const payloads: OrderBody[] = [];
  const slices: string[] = [];
  for (const { quantity, tp, sl } of allocateBracket(body.size, levels)) {
    const slice: OrderBody = { ...body, size: quantity };
    const distances: string[] = [];
    for (const tag of [tp, sl]) {
      const level = levels.find(wanted => wanted.tag === tag);
      if (!level) continue;
      const ticks = bracketTicks(level, scope.contract, body.size, reference);
      if (!validBracketTicks(ticks)) return { error: `${tag} doit représenter au moins un tick valide.` };
      if (tag === tp) slice.takeProfitBracket = { ticks: direction * ticks, type: orderTypes.limit };
      else slice.stopLossBracket = { ticks: -direction * ticks, type: orderTypes['stop-market'] };
      distances.push(`${tag} ${counted(ticks, 'tick')}`);
    }
    payloads.push(slice);
    slices.push(`${quantity} ct · ${distances.join(' / ')}`);
  }
  const [payload] = payloads;
  const price = zirivezOrderPrice(body) ?? body.trailPrice;
  const priced = price === undefined ? '' : ` @ ${number(price)}`;
  const brackets = levels.length ? ` · ${slices.join(' | ')}` : '';
  const complete = payloads.length === 1 && payload.takeProfitBracket && payload.stopLossBracket;
  return {
    kind: 'entry',
    scope,
    payload,
    payloads,
    summary: `${scopeLabel(scope)} · ${zirivezOrderLabel(body)}${priced}${brackets}`,
    requireOco: order.requireOco,
    ocoPending: !!order.requireOco && !complete,
    chartBracket: order.chartBracketPrice !== undefined,
  };
}
