import { clockAhead, exchangeNow } from '../../feeds/market-clock';
import type { LiveMarketState } from '../../feeds/types';
import { steadyNow } from '../../shell/steady-clock';
import { futuresClosed, nearClose } from '../../trading/market-hours';

/** Figures that move only while futures trade, by the name of what they belong to. */
export type MovingFigures = Iterable<readonly [name: string, figure: number | undefined]>;

/** A figure that moves twice within so many ms is no late quote: the market trades. */
const liveliness = 15_000;

/**
 * Tells whether the futures market is closed. The relay's figures and the chart's price have the last word: a wrong
 * clock must keep nobody from leaving a position. `look` wants to be called each second.
 */
export function createMarketHours(chart: () => LiveMarketState | undefined, relay: () => MovingFigures) {
  const seen = new Map<string, { figure: number; movedAt: number }>();
  let tradedAt = Number.NEGATIVE_INFINITY;

  function note(name: string, figure: number | undefined): void {
    const before = seen.get(name);
    if (figure === undefined || figure === before?.figure) return;
    const movedAt = before ? steadyNow() : Number.NEGATIVE_INFINITY;
    if (before && movedAt - before.movedAt < liveliness) tradedAt = movedAt;
    seen.set(name, { figure, movedAt });
  }

  function exchangeTime(): number {
    const market = chart();
    return exchangeNow(market ? clockAhead(market) : 0);
  }

  return {
    look(): void {
      const { contract, last } = chart() ?? {};
      if (contract && contract.secType !== 'STK') note(`chart ${contract.name}`, last?.price);
      for (const [name, figure] of relay()) note(name, figure);
    },
    /** Whether the market is closed, or will be within so many ms. */
    isClosed: (within = 0): boolean => futuresClosed(exchangeTime(), steadyNow() - tradedAt, within),
    /** Whether it may be closed, though the time speaks against it. */
    mayBeClosed: (): boolean => nearClose(exchangeTime()),
  };
}

/** The hours of the futures market, as a broker's window knows them. */
export type MarketHours = ReturnType<typeof createMarketHours>;
