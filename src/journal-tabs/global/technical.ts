/*
 * Judges each unit of a profile from closed windows and joins them into the technical block. A
 * unit's quality is the share of the indicator weights that voted, times the freshness of the
 * quote. It then decides how much the unit counts in the block. The reader keeps its window
 * builder from call to call, while the weights, the quote and the time are taken anew on every
 * read.
 */
import { weightedBias } from '../../journal/analysis/bias-score';
import type { AnalyzeUnit } from '../../journal/pass/unit-analysis';
import { applyRegimeBias } from '../../journal/readings/regime';
import { candleBounds, minute } from '../../market-time/time/clock';
import type { GlobalProfile } from './profiles';
import { createUnitWindows, type MarketSeries, type UnitWindows } from './unit-windows';

/** What the indicators of one unit say. */
export interface TechnicalUnitReading {
  key: string;
  label: string;
  weight: number;
  score: number;
  /** The share of the indicators that voted, lessened by the age of the quote. */
  quality: number;
  /**
   * Counted even when the unit is unusable, so the reader can see how many are there.
   */
  bars: number;
  asOf?: number;
  status: string;
}

/** The technical block of the global analysis. */
export interface GlobalTechnicalReading {
  units: TechnicalUnitReading[];
  score: number;
  quality: number;
  asOf?: number;
  status: string;
}

/** The shown market, as far as it is read. */
export interface TechnicalMarket {
  series: MarketSeries;
  last?: { price: number; time: number };
  historyQuote?: { price: number; time: number };
  contract?: { tickSize?: number };
}

const labels: Record<string, string> = { month: 'Mensuel', week: 'Hebdomadaire', '1d': 'Daily' };

/** The French name of a unit. */
export const globalUnitLabel = (key: string): string =>
  labels[key] ?? `${key.slice('cont-'.length)} min continu`;

const sum = (values: number[]) => values.reduce((total, value) => total + value, 0);
const unusable = (status: string) => ({ score: 0, quality: 0, status });

/** Reads the units of a profile with the journal's own indicators and weights, on closed bars only. */
export function createGlobalTechnicalReader(
  analyze: AnalyzeUnit,
  technicalWeights: () => Readonly<Record<string, number>>,
): (profile: GlobalProfile, market: TechnicalMarket, now: number) => GlobalTechnicalReading {
  // Made once for each reader, so that windows already built can be reused by the next read.
  const windowsOf = createUnitWindows();
  return (profile, market, now) => {
    const weights = technicalWeights();
    // The live quote goes first; the historical one is used when there is none.
    const told = market.last ?? market.historyQuote;
    // A quote later than now is refused, which keeps a replay from using a price of its future.
    const quote = told && Number.isFinite(told.price) && told.time <= now ? told : undefined;
    // Halves with every freshMinutes: for "5m", a quote 5 minutes old gives 0.5 and one 10 minutes
    // old 0.25. Without a usable quote it is 0, and so is the quality of every unit.
    const freshness = quote ? 2 ** (-Math.max(0, now - quote.time) / (profile.freshMinutes * minute)) : 0;

    // Gives the part of a unit that depends on its indicators. A gap or too few bars ends it early
    // with quality 0, before the analysis is called.
    function judge(key: string, { closed, incomplete }: UnitWindows) {
      if (incomplete) return unusable('Fenêtre continue complète absente.');
      if (closed.length < 20) return unusable('Au moins 20 bougies clôturées requises.');
      const options = { time: now, tickSize: market.contract?.tickSize };
      // Falls back to the last close, which exists because at least 20 bars were required above.
      const row = analyze(`global-${key}`, { closed }, quote?.price ?? closed.at(-1)!.c, options);
      const votes: Record<string, number | undefined> = { ...row.biasVotes };
      const bias = applyRegimeBias(weightedBias(votes, weights), row.regimeShift);
      // Goes by the names that have a weight, so a vote without a weight adds nothing and a
      // weighted indicator that is silent lowers the coverage.
      const voted = sum(Object.keys(weights).map(name => (Number.isFinite(votes[name]) ? weights[name] : 0)));
      // The 1 prevents a division by zero when all weights are 0; the coverage is then 0.
      const coverage = voted / (sum(Object.values(weights)) || 1);
      // No direction means no usable bias, whatever the number of votes.
      const quality = bias.direction === undefined ? 0 : coverage * freshness;
      const status = !quality
        ? 'Indicateurs ou cotation indisponibles.'
        : row.regimeShift?.active
          ? 'Rupture prix-volume confirmée · nouveau régime local.'
          : 'Indicateurs techniques seuls, hors nouvelles et fondamentaux.';
      return { score: 100 * bias.score, quality, status };
    }

    const units = profile.units.map(([key, weight]): TechnicalUnitReading => {
      const windows = windowsOf(key, market.series, now);
      const last = windows.closed.at(-1);
      // A daily bar's end is worked out from its bounds; the other units carry their own end time.
      const asOf = last && (key === '1d' ? candleBounds({ key }, last).end : last.endTime);
      return {
        key,
        label: globalUnitLabel(key),
        weight,
        bars: windows.closed.length,
        asOf,
        ...judge(key, windows),
      };
    });
    // Weights are in per cent and qualities are fractions: 60 and 30 at 0.4 and 10 at 0 give 36,
    // hence a block quality of 0.36. The score is divided by this same sum, so an unusable unit
    // lowers the quality without pulling the score towards zero.
    const counted = sum(units.map(unit => unit.weight * unit.quality));
    const available = units.filter(({ quality }) => quality > 0).length;
    return {
      units,
      quality: counted / 100,
      score: counted ? sum(units.map(unit => unit.weight * unit.quality * unit.score)) / counted : 0,
      asOf: told?.time,
      status: `${available}/${units.length} unités techniques disponibles. Fenêtres continues sans chevauchement, recalculées à chaque minute clôturée ; pas de bougies futures.`,
    };
  };
}
