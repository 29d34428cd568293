import { ndxConstituents } from '../market-time/nasdaq-roster';

/** The built-in weight of each member of the Nasdaq-100, in per cent. */
export const ndxNewsWeights: ReadonlyMap<string, number> = new Map(
  ndxConstituents.map(([symbol, , weight]) => [symbol, weight]),
);

/** The symbols of the ten heaviest issuers of the Nasdaq-100; an observed weight goes before the built-in one. */
export function topNasdaqNewsSymbols(weights?: ReadonlyMap<string, number>): ReadonlySet<string> {
  const issuers = new Map<string, number>();
  for (const [symbol, builtIn] of ndxNewsWeights) {
    const observed = weights?.get(symbol);
    const weight = observed! >= 0 && observed! <= 100 ? observed! : builtIn;
    // Both classes of Alphabet are one issuer.
    const issuer = symbol === 'GOOG' ? 'GOOGL' : symbol;
    issuers.set(issuer, (issuers.get(issuer) ?? 0) + weight);
  }
  const heaviest = [...issuers]
    .filter(([, weight]) => weight > 0)
    .sort(([a, weightA], [b, weightB]) => weightB - weightA || (a < b ? -1 : 1))
    .slice(0, 10);
  return new Set(heaviest.flatMap(([issuer]) => (issuer === 'GOOGL' ? ['GOOGL', 'GOOG'] : issuer)));
}
