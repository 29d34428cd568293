/*
 * Carries out the writes that reach the simulated IBKR relay: cancels, margin previews, single
 * orders, brackets, moves and the exits of positions. A cancel is done first, as it needs only an
 * order id. The other actions need a resolved contract, and all of those but a preview also need a
 * confirmation and the account's current revision. The inner functions share the contract and the
 * held quantity read at the start, and a failed `demand` ends the call before anything is placed.
 */
import { cents, direction, onGrid } from '../../broker/matching';
import type { OrderRequest } from '../../broker/types';
import type { IbkrCapability } from '../../switches/relay-orders';
import type { Tws } from './ibkr';
import { initialMargin, maintenanceShare, type TwsAccount } from './ibkr-accounts';
import { shownPrice } from './ibkr-orders';
import { attached, type Tranche } from './ibkr-protections';
import { demand, type Fields } from './requests';

/** The names of the book's kinds of orders on IBKR's wire. */
export const ibkrTypes = {
  market: 'MKT',
  limit: 'LMT',
  stop: 'STP',
  'stop-limit': 'STP LMT',
  trailing: 'TRAIL',
} as const;

const kinds = Object.keys(ibkrTypes) as OrderRequest['kind'][];

/** Carries out one body of "/ibkr-order" for an account that may trade. `rejected`: TWS turns it down afterwards. */
export function actOnIbkr(
  tws: Tws,
  { id: account, rate }: TwsAccount,
  body: Fields,
  rejected: boolean,
): Fields {
  const { book, orders, protections, previews, faults } = tws;
  const { market } = book;
  if (body.action === 'cancel') {
    orders.cancel(orders.own(account, body.id));
    return { id: body.id };
  }
  // Finds only contracts that were resolved before; an id the relay hasn't met is refused.
  const contract = tws.contracts.byId(body.conId);
  demand(contract, 'Contrat IBKR inconnu du relais.', 400);
  const { symbol } = contract;
  const position = book.position(account, symbol);
  // Signed: below 0 for a short, 0 when flat.
  const held = position?.quantity ?? 0;
  const need = (name: IbkrCapability) =>
    demand(
      !faults.relayOrders.lacks.includes(name),
      'Ce relais IBKR ne prend pas en charge cette action.',
      400,
    );

  function request(): OrderRequest {
    // Goes from the wire name back to the book's kind; an unknown name gives undefined and is
    // refused below.
    const kind = kinds.find(known => ibkrTypes[known] === body.type);
    const isSound =
      kind && (body.side === 'BUY' || body.side === 'SELL') && body.exchange === contract!.exchange;
    demand(isSound && typeof body.ticket === 'string', 'Ordre IBKR invalide.', 400);
    const side = body.side === 'BUY' ? 'buy' : 'sell';
    const price = body.price as number;
    // For a trailing order `price` is a distance, not a level: a sell with 25 while the last price
    // is 20,000 starts with its stop at 19,975.
    const prices = {
      market: {},
      limit: { limit: price },
      stop: { stop: price },
      'stop-limit': { stop: price, limit: body.limit as number },
      trailing: { stop: onGrid(market.quote(symbol).last + direction(side) * price, contract!.tickSize!) },
    }[kind];
    // The ticket becomes the order's tag, by which a later send finds its preview.
    return { account, symbol, side, kind, size: body.quantity as number, tag: body.ticket, ...prices };
  }

  function preview(): Fields {
    const order = request();
    const after = held + direction(order.side) * order.size;
    // Margin ignores direction, so a reversal can lower it: from 2 long, selling 3 leaves 1 short,
    // and the change is minus one contract's margin.
    const change = (initialMargin(market, symbol, after) - initialMargin(market, symbol, held)) * rate;
    const { fee, commission } = market.terms(symbol)!;
    const margin = {
      initialChange: cents(change),
      maintenanceChange: cents(change * maintenanceShare),
      commission: cents((fee + commission) * order.size),
    };
    const id = book.newId();
    // The answer holds only the id; the margin waits in the list with the time from which it
    // counts as priced.
    previews.push({ id, order, margin, pricedAt: market.now() + faults.relayOrders.previewDelay });
    return { id };
  }

  const needPreview = (ticket: unknown) =>
    demand(
      previews.some(({ order }) => order.tag === ticket && order.account === account),
      'Demande un aperçu de marge avant cet envoi.',
    );

  function single(): Fields {
    const order = request();
    const after = held + direction(order.side) * order.size;
    // From 3 long, selling 2 or 3 reduces; selling 4 would leave 1 short and doesn't. From flat
    // nothing reduces.
    const reduces = after * held >= 0 && Math.abs(after) < Math.abs(held);
    demand(reduces || !body.reduceOnly, 'Cet ordre de réduction ouvrirait une position.');
    const isHeldBack =
      faults.relayOrders.loneExits && body.reduceOnly && orders.working(account, symbol).length;
    demand(!isHeldBack, 'Des ordres ouverts réservent déjà la position.');
    // An order that would bring the position to exactly 0 is marked with that expectation.
    return { id: orders.place(order, after ? {} : { expectedQuantity: 0 }, { rejected })[0] };
  }

  function bracket(): Fields {
    need(body.entryBrackets ? 'multiEntryBrackets' : body.entryBracket ? 'entryBrackets' : 'ideaBrackets');
    needPreview(body.previewTicket);
    const order = request();
    // Without `entryBrackets` the body itself serves as the only tier, with its own quantity,
    // target and stop.
    const tiers = (body.entryBrackets ?? [body]) as Tranche[];
    demand(!held && !orders.working(account, symbol).length, 'Le compte doit être à plat et sans ordre.');
    demand(tiers.reduce((sum, tier) => sum + tier.quantity, 0) === order.size, 'Paliers invalides.', 400);
    // Every tier is checked before the first is placed, so a bad one leaves no half-built bracket.
    // Levels are measured from the entry's price, or from the last price for a market order, which
    // shows none.
    for (const tier of tiers) protections.check(symbol, direction(order.side), tier, shownPrice(order));
    const place = (tier: Tranche, size: number) =>
      orders.place(
        { ...order, size, ...attached(tier) },
        { entryBracket: true },
        { rejected, exitMarks: 'entryBracketParentId' },
      );
    if (!body.entryBrackets) {
      const ids = place(tiers[0], order.size);
      return { id: ids[0], ids };
    }
    // Each contract gets an entry and exits of its own: tiers of 2 and 1 make three brackets of
    // size 1.
    const brackets = tiers.flatMap(tier => Array.from({ length: tier.quantity }, () => place(tier, 1)));
    return { id: brackets[0][0], brackets };
  }

  function modify(): Fields {
    need('orderChanges');
    const row = orders.own(account, body.id);
    const { order, amend, marks, awaits } = row;
    const price = body.price as number;
    demand(
      order.status === 'working' && order.kind !== 'market' && order.kind !== 'trailing',
      'Ordre non modifiable.',
    );
    // A move has no ticket: its repetition is known by its price.
    if ((amend?.price ?? shownPrice(order)) === price) return { id: row.id };
    // Refuses a move while another is pending, or when the caller saw another price than the order
    // shows now.
    demand(!amend && shownPrice(order) === body.previous, 'Le prix de cet ordre a changé.');
    demand(price > 0 && onGrid(price, contract!.tickSize!) === price, 'Prix invalide.', 400);
    // Only exits of an open position are measured against the market. Those that still wait for
    // their entry have no position to give them a direction.
    if (marks.protection && !awaits)
      protections.check(
        symbol,
        Math.sign(held),
        order.kind === 'limit' ? { target: price } : { stop: price },
      );
    orders.move(row, price);
    return { id: row.id };
  }

  if (body.action === 'preview') return preview();
  demand(body.confirm === true, 'Confirmation requise.', 400);
  // The revision rises when orders appear or end, so a caller with an outdated view must refresh
  // first. Previews are answered above this, since they place nothing.
  demand(
    body.revision === orders.revision(account),
    'Le compte IBKR a changé. Actualise puis relance l’ordre.',
  );
  if (body.action === 'send') needPreview(body.ticket);
  if (body.action === 'send' || body.action === 'direct') return single();
  if (body.action === 'bracket') return bracket();
  if (body.action === 'modify') return modify();
  demand(body.action === 'protect' || body.action === 'add-protected', 'Action IBKR inconnue.', 400);
  // Compares the signed quantity, so a position that was closed, resized or reversed since is
  // refused.
  demand(position && body.positionQuantity === held, 'La position IBKR a changé.');
  if (body.action === 'add-protected') {
    need('protectedAdd');
    return protections.add(position, request(), body, rejected);
  }
  if (!body.positionBrackets) return protections.set(position, body);
  need('positionBrackets');
  return protections.setTiers(position, body.positionBrackets as Tranche[]);
}
