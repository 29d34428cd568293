import { leadIndexMonth } from '../../src/market-time/time/lead-month';
import { createOtherMarkets } from './other-markets';
import { type Instrument, tick } from './tape';

/** A tradable contract as the service's catalogue lists it. */
export interface CatalogueContract {
  id: string;
  name: string;
  description: string;
  tickSize: number;
  tickValue: number;
  activeContract: boolean;
  symbolId: string;
}

const products = [
  { code: 'ENQ', name: 'NQ', title: 'E-mini NASDAQ-100', tickValue: 5, volume: 'nq' },
  { code: 'MNQ', name: 'MNQ', title: 'Micro E-mini NASDAQ-100', tickValue: 0.5, volume: 'mnq' },
] as const;

/** How much dearer each later expiry trades, in ticks: the interest until then. */
const carry = 860;

const letters = 'HMUZ';

const monthName = new Intl.DateTimeFormat('en-US', { month: 'long', year: 'numeric', timeZone: 'UTC' });

/** The number of the quarter (since year 0) whose contract leads. */
function leadingQuarter(time: number): number {
  const month = leadIndexMonth(time);
  return Number(month.slice(0, 4)) * 4 + Number(month.slice(4)) / 3 - 1;
}

/** The contracts of the simulated exchange, as they stand at the played moment. */
export function createContracts(time: number, seed?: number) {
  const lead = leadingQuarter(time);
  const others = createOtherMarkets(time, seed);

  const describe = (product: (typeof products)[number], quarter: number): CatalogueContract => {
    const year = Math.floor(quarter / 4);
    const letter = letters[quarter % 4];
    const month = monthName.format(Date.UTC(year, (quarter % 4) * 3 + 2));
    return {
      id: `CON.F.US.${product.code}.${letter}${String(year % 100).padStart(2, '0')}`,
      name: `${product.name}${letter}${year % 10}`,
      description: `${product.title}: ${month}`,
      tickSize: tick,
      tickValue: product.tickValue,
      activeContract: quarter === lead,
      symbolId: `F.US.${product.code}`,
    };
  };

  const parse = (id: unknown) => {
    const [, code, letter, year] = String(id).match(/^CON\.F\.US\.(ENQ|MNQ)\.([HMUZ])(\d\d)$/) ?? [];
    const product = products.find(known => known.code === code);
    return product && { product, quarter: (2000 + +year) * 4 + letters.indexOf(letter) };
  };

  return {
    /** The expiries open to trading: the leading one and the two after it. */
    available: [
      ...products.flatMap(product => [0, 1, 2].map(later => describe(product, lead + later))),
      ...others.available,
    ],

    /** Any expiry of the two products, past ones too; of the other markets those open to trading. */
    find(id: unknown): CatalogueContract | undefined {
      const found = parse(id);
      if (!found) return others.available.find(contract => contract.id === id);
      return describe(found.product, found.quarter);
    },

    /** What a contract reads off the tape; beside the leading expiry the others trade one contract at a time. */
    instrument(id: unknown): Instrument | undefined {
      const found = parse(id);
      if (!found) return others.instrument(id);
      const later = found.quarter - lead;
      return { offset: later * carry, volume: later ? 'trades' : found.product.volume };
    },
  };
}

export type Contracts = ReturnType<typeof createContracts>;
