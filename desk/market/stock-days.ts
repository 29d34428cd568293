import { nyCashClose } from '../../src/market-time/time/cash-calendar';
import { calendarDay, dateText, globexSession, inNewYork } from '../../src/market-time/time/clock';
import { createInstruments } from '../relays/instruments';
import type { ServiceWorld } from '../world';
import type { TapeBar } from './tape';

/** The days of the stocks that the relay charts, as other providers know them: the same prices, each at its date. */
export function createStockDays(world: ServiceWorld): (symbol: string) => TapeBar[] {
  const find = createInstruments(world);
  return symbol => {
    const now = world.clock.now();
    const instrument = find(symbol);
    if (instrument?.kind !== 'stock') return [];
    return instrument
      .bars({ days: 1 }, now - 2 * 365 * calendarDay, now, 640)
      .map(bar => ({ ...bar, time: globexSession(bar.time).date }))
      .filter(({ time }) => nyCashClose(dateText(time), time) !== undefined && inNewYork(time, 570) <= now);
  };
}
