import { calendarDay, tradingDate } from '../../src/market-time/time/clock';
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

/**
 * The contracts of the simulated exchange, as they stand at the played moment. Those of the Nasdaq-100 roll in a long
 * run; the other markets keep the expiries of its start.
 */
export function createContracts(now: () => number, seed?: number) {
  /** The common price is that of this expiry: a roll moves no contract's own price. */
  const first = leadingQuarter(now());
  const others = createOtherMarkets(now(), seed);
  let listed: { day: number; lead: number; available: CatalogueContract[] } | undefined;

  function describe(product: (typeof products)[number], quarter: number, lead: number): CatalogueContract {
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
  }

  /** What is listed on the played trading day. */
  function today() {
    const day = tradingDate(now());
    if (listed?.day === day) return listed;
    const lead = leadingQuarter(now());
    // An expiry trades on for the week in which the next one has taken the lead.
    const oldest = leadingQuarter(now() - 5 * calendarDay);
    const quarters = Array.from({ length: lead + 3 - oldest }, (_, later) => oldest + later);
    const available = products.flatMap(product => quarters.map(quarter => describe(product, quarter, lead)));
    return (listed = { day, lead, available: [...available, ...others.available] });
  }

  const parse = (id: unknown) => {
    const [, code, letter, year] = String(id).match(/^CON\.F\.US\.(ENQ|MNQ)\.([HMUZ])(\d\d)$/) ?? [];
    const product = products.find(known => known.code === code);
    return product && { product, quarter: (2000 + +year) * 4 + letters.indexOf(letter) };
  };

  return {
    /** The expiries open to trading: the leading one and the two after it, in the week of the roll also the one before. */
    get available(): CatalogueContract[] {
      return today().available;
    },

    /** Any expiry of the two products, past ones too; of the other markets those open to trading. */
    find(id: unknown): CatalogueContract | undefined {
      const found = parse(id);
      if (!found) return others.available.find(contract => contract.id === id);
      return describe(found.product, found.quarter, today().lead);
    },

    /** What a contract reads off the tape; beside the leading expiry the others trade one contract at a time. */
    instrument(id: unknown): Instrument | undefined {
      const found = parse(id);
      if (!found) return others.instrument(id);
      const { product, quarter } = found;
      return {
        offset: (quarter - first) * carry,
        volume: quarter === today().lead ? product.volume : 'trades',
      };
    },
  };
}

export type Contracts = ReturnType<typeof createContracts>;
