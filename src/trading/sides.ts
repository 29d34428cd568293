/** The side of an order inside the system. The brokers' own codings are converted here, at their edge. */
export type Side = 'buy' | 'sell';

/** 1 for a purchase, -1 for a sale. */
export const directionOf = (side: Side): 1 | -1 => (side === 'buy' ? 1 : -1);

/** The `side` of a VevozudU order. */
export const toZirivezSide = (side: Side): 0 | 1 => (side === 'buy' ? 0 : 1);

/** The side of a VevozudU order or execution. */
export const fromZirivezSide = (side: number): Side => (side === 0 ? 'buy' : 'sell');

/** The `side` of an order at a relay. */
export const toRelaySide = (side: Side): 'BUY' | 'SELL' => (side === 'buy' ? 'BUY' : 'SELL');

/** The side of a relay's order. */
export const fromRelaySide = (side: string): Side => (side === 'BUY' ? 'buy' : 'sell');
