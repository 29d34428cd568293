import type { MarketState } from '../../feeds/types';
import type { LadderContext, LadderRoute } from './types';

/** The route that trades a market at one moment, with its account. */
export interface ActiveRoute {
  market: MarketState;
  route: LadderRoute;
  context: LadderContext;
}

/** The register of the ways from the ladder to an account. */
export function createRoutes(getMarket: () => MarketState | undefined) {
  const routes: LadderRoute[] = [];

  function active(): ActiveRoute | undefined {
    const market = getMarket();
    if (!market) return undefined;
    for (const route of routes) {
      const context = route.context(market);
      if (context) return { market, route, context };
    }
    return undefined;
  }

  return {
    all: (): readonly LadderRoute[] => routes,
    add(route: LadderRoute): void {
      routes.push(route);
      routes.sort((a, b) => a.rank - b.rank);
    },
    active,
    /** The account as it is now, provided that it is still the one that the trader sees. */
    confirm(drawn: ActiveRoute | undefined): LadderContext | undefined {
      const now = active();
      return drawn && isSameAccount(drawn, now) ? now?.context : undefined;
    },
  };
}

/** Both stand for the same account and instrument in the same market, or for none. */
export function isSameAccount(a: ActiveRoute | undefined, b: ActiveRoute | undefined): boolean {
  return a?.market === b?.market && a?.route === b?.route && a?.context.key === b?.context.key;
}

/** The routes of a window's ladder. */
export type Routes = ReturnType<typeof createRoutes>;
