import { leadIndexMonth, leadOilMonth } from '../../src/market-time/time/lead-month';
import type { CatalogueContract } from './contracts';
import { type Instrument, Tape } from './tape';

const monthLetters = 'FGHJKMNQUVXZ';
const quarters = 'HMUZ';

/** How a month (YYYYMM) is counted. */
const monthNumber = (text: string) => Number(text.slice(0, 4)) * 12 + Number(text.slice(4)) - 1;

/**
 * The futures beside those of the Nasdaq-100. `share` tells how closely a market goes with the index, `ratio` makes its
 * prices from the ticks of the tape, `perPoint` counts its own ticks in a point.
 */
const products = [
  {
    code: 'MES',
    title: 'Micro E-mini S&P 500',
    letters: quarters,
    lead: leadIndexMonth,
    share: 0.88,
    ratio: 0.302,
    perPoint: 4,
    tickValue: 1.25,
  },
  {
    code: 'MYM',
    title: 'Micro E-mini Dow Jones',
    letters: quarters,
    lead: leadIndexMonth,
    share: 0.7,
    ratio: 0.535,
    perPoint: 1,
    tickValue: 0.5,
  },
  {
    code: 'MGC',
    title: 'Micro Gold',
    letters: 'GJMQVZ',
    lead: leadOilMonth,
    share: -0.45,
    ratio: 0.467,
    perPoint: 10,
    tickValue: 1,
  },
  {
    code: 'MCL',
    title: 'Micro WTI Crude Oil',
    letters: monthLetters,
    lead: leadOilMonth,
    share: 0.25,
    ratio: 0.0695,
    perPoint: 100,
    tickValue: 1,
  },
];

/** The contracts of the other markets, as they stand at the played moment. */
export function createOtherMarkets(time: number, seed = 1) {
  const markets = products.map(({ code, title, letters, lead, share, ratio, perPoint, tickValue }, place) => {
    const first = monthNumber(lead(time));
    const months = Array.from({ length: 12 }, (_, later) => first + later)
      .filter(month => letters.includes(monthLetters[month % 12]))
      .slice(0, 3);
    const available = months.map((month, later): CatalogueContract => {
      const year = Math.floor(month / 12);
      const letter = monthLetters[month % 12];
      return {
        id: `CON.F.US.${code}.${letter}${String(year % 100).padStart(2, '0')}`,
        name: `${code}${letter}${year % 10}`,
        description: `${title}: ${letter}${year % 100}`,
        tickSize: 1 / perPoint,
        tickValue,
        activeContract: later === 0,
        symbolId: `F.US.${code}`,
      };
    });
    let tape: Tape | undefined;
    const instrument: Instrument = {
      offset: 0,
      ratio,
      perPoint,
      volume: 'nq',
      // Its years of days take a while, and most worlds never ask for them.
      get tape() {
        return (tape ??= new Tape(seed, { related: { seed: 100 + place, share } }));
      },
    };
    return { available, instrument };
  });
  return {
    available: markets.flatMap(({ available }) => available),
    instrument: (id: unknown): Instrument | undefined =>
      markets.find(({ available }) => available.some(contract => contract.id === id))?.instrument,
  };
}
