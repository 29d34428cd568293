/*
 * Answers two paths with the state of other markets: minute bars of four futures read from the
 * tape, and two index prices drawn around fixed levels. A table maps each path to its function,
 * and a path that isn't in it gives undefined, so the caller can answer 404.
 */
import { Random } from '../random';
import type { ServiceWorld } from '../world';

const minute = 60_000;
const roots = ['MES', 'MYM', 'MGC', 'MCL'];

/** What the relay tells of the markets around the Nasdaq-100; nothing for another path. */
export function marketContext({ clock, contracts, faults, tape }: ServiceWorld) {
  function comparisons(now: number) {
    const rows = roots.map(symbol => {
      const { id, name } = contracts.available.find(
        ({ activeContract, symbolId }) => activeContract && symbolId === `F.US.${symbol}`,
      )!;
      const instrument = contracts.instrument(id)!;
      const market = instrument.tape ?? tape;
      const bars = market.bars(instrument, { ms: minute }, now - 780 * minute, now, 780);
      return { symbol, contractName: name, bars };
    });
    return { provider: 'IBKR', rows };
  }

  function index(symbol: string, level: number, now: number) {
    // The arguments of the draw change only with the minute, not within it. A draw of 1 moves 18.4
    // by 0.2 percent, to about 18.44.
    const price = level * (1 + 0.002 * new Random(71, level, Math.floor(now / minute)).normal());
    return { symbol, secType: 'IND', price, time: now - 900, mode: 1, timeBasis: 'exchange' };
  }

  const answers: Record<string, (now: number) => object> = {
    '/ibkr-correlations': comparisons,
    '/ibkr-macro-markets': now => ({
      quotes: { VIX: index('VIX', 18.4, now), DXY: index('DXY', 99.3, now) },
    }),
  };
  return (path: string): object | undefined => {
    const answer = answers[path]?.(clock.now());
    return answer && { connected: !faults.relays.twsClosed, ...answer };
  };
}
