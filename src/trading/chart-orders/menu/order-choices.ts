import type { Side } from '../../sides';
import type { ChartOrderType, MenuOffer, OrderChoice } from '../types';

const typeNames: Record<ChartOrderType, string> = {
  market: 'Market',
  limit: 'Limit',
  'stop-market': 'Stop',
  'stop-limit': 'Stop Limit',
  trailing: 'Trailing Stop',
  'join-bid': 'Join Bid',
  'join-ask': 'Join Ask',
};

/** Type and side of a choice, as the menu names it. */
export const choiceName = ({ type, side }: OrderChoice): string =>
  `${typeNames[type]} ${side === 'buy' ? 'Buy' : 'Sell'}`;

/** The price at which an order stands on the chart. */
export const choicePrice = ({ stop, limit, trail }: OrderChoice): number | undefined =>
  stop ?? limit ?? trail;

/** The orders that make sense at a price: none of them would fill at once by mistake. */
export function chartOrderChoices(
  price: number,
  last: number | undefined,
  family: MenuOffer['family'] = 'replay',
): OrderChoice[] {
  const both: Side[] = ['buy', 'sell'];
  const isOpen = !Number.isFinite(last) || last === price;
  const limitSides: Side[] = isOpen ? both : [price < last! ? 'buy' : 'sell'];
  const stopSides: Side[] = isOpen ? both : [price > last! ? 'buy' : 'sell'];
  const of = (sides: Side[], choice: Omit<OrderChoice, 'side'>) => sides.map(side => ({ side, ...choice }));

  const common = [
    ...of(both, { type: 'market' }),
    ...of(limitSides, { type: 'limit', limit: price }),
    ...of(stopSides, { type: 'stop-market', stop: price }),
  ];
  const stopLimits = of(stopSides, { type: 'stop-limit', stop: price, limit: price });
  const trailing = of(stopSides, { type: 'trailing', trail: price });
  const joins = [...of(['buy'], { type: 'join-bid' }), ...of(['sell'], { type: 'join-ask' })];
  if (family === 'zirivez') return [...common, ...trailing, ...joins];
  if (family === 'relay') return [...common, ...stopLimits, ...(isOpen ? [] : trailing), ...joins];
  return [...common, ...stopLimits];
}
