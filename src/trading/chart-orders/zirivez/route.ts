/*
 * Takes an order from the chart and either submits it at once or stages it there as a draft to be
 * confirmed. The order is first prepared together with the levels that the chart is to show, and a
 * refusal at any step is shown instead of going on. A staged draft keeps its prepared operation
 * for sending; moving its levels prepares the order again and yields a whole new draft, so what is
 * sent matches the levels last accepted.
 */
import type { Side } from '../../sides';
import type { Refusal, ZirivezDraft, ZirivezEntryDraft } from '../../zirivez/types';
import { choicePrice } from '../menu/order-choices';
import type { ChartDraft, ChartOrder, EntryBracket } from '../types';
import { showRefusal, type ZirivezVenueContext } from './context';

/** A prepared VevozudU operation as it waits on the chart. Its summary goes to the message line. */
export function zirivezChartDraft(
  context: ZirivezVenueContext,
  draft: ZirivezDraft,
  price: number,
  side: Side,
  text: string,
): ChartDraft {
  const entry = draft.kind === 'entry' ? draft : undefined;
  // The text doubles as a flag: when it isn't empty it also disables the confirm button.
  const missing = entry?.ocoPending ? ' · Place le TP et le SL sur le graphique pour envoyer l’OCO.' : '';
  context.showZirivezMessage(draft.summary + missing);
  return {
    price,
    side,
    line: { label: 'Ordre VevozudU à confirmer', tag: 'VevozudU' },
    confirm: { text: entry?.requireOco ? 'Envoyer OCO' : text, enabled: !missing },
    send: event => context.submit(draft, event),
  };
}

function entryDraft(
  context: ZirivezVenueContext,
  draft: ZirivezEntryDraft,
  order: ChartOrder,
  price: number,
  bracket: EntryBracket | undefined,
): ChartDraft {
  // An order with both prices is previewed at its stop, as `stop` is asked before `limit`.
  const { side, quantity, limit, stop } = order;
  return {
    ...zirivezChartDraft(context, draft, price, side, 'Envoyer à VevozudU'),
    preview: { side, quantity, price: stop ?? limit },
    bracket,
    withBracket(moved) {
      const again = context
        .controller()
        ?.prepare({ ...order, levels: moved.levels, chartBracketPrice: price });
      // Without a controller `again` is undefined: that passes this test too, and the result is
      // undefined without a message.
      if (again?.error === undefined) return again && entryDraft(context, again, order, price, moved);
      showRefusal(context, again);
      return undefined;
    },
  };
}

/** Prepares an entry, with the levels that the chart is to show of it. */
function prepareEntry(context: ZirivezVenueContext, order: ChartOrder, price: number | undefined) {
  const controller = context.controller();
  const source = controller && context.protectionSource(controller.accountId);
  const { levels: saved, ticked } = context.bracket();
  const { requireOco = false } = order;
  const platform = source === 'platform';
  // A ticked market order under local protection skips the chart bracket, unless an OCO is
  // required.
  const localMarket = source === 'local' && ticked && order.type === 'market' && !requireOco;
  // A platform source rules the chart bracket out even for an OCO; with another source
  // `requireOco` forces it.
  const visual = !platform && !localMarket && (context.board.visualBracket() || requireOco);
  // An OCO takes the saved tags that end in 1, such as TP1 and SL1, even when the bracket isn't
  // ticked.
  const levels = requireOco ? saved.filter(({ tag }) => tag.endsWith('1')) : ticked ? saved : [];

  function prepare(): ZirivezEntryDraft | Refusal {
    if (!visual || !controller) return context.prepareZirivezOrder(order);
    if (!requireOco) return controller.prepare({ ...order, levels });
    if (price === undefined) return { error: 'Attends un prix de référence pour placer le TP et le SL.' };
    return controller.prepare({ ...order, levels, chartBracketPrice: price });
  }
  // Undefined levels, unlike an empty list, keep `routeZirivezOrder` from building a bracket.
  return { draft: prepare(), visual, levels: platform ? undefined : levels };
}

/** Takes an order of the chart to the order desk, or puts it on the chart to be confirmed. */
export function routeZirivezOrder(context: ZirivezVenueContext, order: ChartOrder): void {
  const market = context.market();
  // May stay undefined: a direct submission goes without it, while staging is refused.
  const price = choicePrice(order) ?? (market?.last ?? market?.historyQuote)?.price;
  // A visual order is staged even when orders are sent directly, since its levels are to be seen
  // on the chart first.
  const { draft, visual, levels } = prepareEntry(context, order, price);
  if (draft.error !== undefined) showRefusal(context, draft);
  else if (context.sendsDirectly() && !visual) context.submit(draft);
  else if (price === undefined)
    showRefusal(context, { error: 'Le dernier prix du contrat est indisponible.' });
  else {
    const { contract } = draft.scope;
    const bracket =
      levels && !draft.localLevels ? { order, price, levels, contract, explicit: visual } : undefined;
    // Asked before staging, so that a refused draft doesn't get onto the chart.
    const refusal = context.controller()?.refuseOverCap(draft);
    if (refusal) showRefusal(context, refusal);
    else context.board.stage(entryDraft(context, draft, order, price, bracket));
  }
}
