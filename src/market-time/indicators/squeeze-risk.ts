import { minute, sessionClock } from '../time/clock';
import type { Bar } from '../types';
import { squeezeSeries } from './wave-squeeze';

/** How often a market as calm as this one made a large move soon after. */
export type SqueezeRiskReading =
  | { ready: false; text: string }
  | {
      ready: true;
      calibrated: false;
      text: string;
      /** Comparable past moments. */
      n: number;
      /** The large move, in points. */
      threshold: number;
      compression: string;
    }
  | {
      ready: true;
      calibrated: true;
      text: string;
      n: number;
      threshold: number;
      compression: string;
      hits: number;
      frequency: number;
      interval: { low: number; high: number };
      /** The excursion that nine cases in ten did not pass, in points. */
      p90: number;
    };

const historyBars = 20_000;
/** Bars that a squeeze value with its momentum rests on. */
const leastBars = 40;
const leastCases = 30;
const longestHorizon = 10_080;

/** Ends of the parts of a New York day that are compared with each other, in minutes. */
const slotEnds = [6 * 60, 9.5 * 60, 11 * 60, 13 * 60, 15 * 60, 17 * 60];
/** Ends of the classes of the width ratio. */
const bucketEnds = [0.6, 0.8, 1];

const oneDecimal = new Intl.NumberFormat('fr-CA', { maximumFractionDigits: 1 });
const twoDecimals = new Intl.NumberFormat('fr-CA', { minimumFractionDigits: 2, maximumFractionDigits: 2 });

/** The class of a value: the number of ends at or below it. */
const classOf = (ends: readonly number[], value: number) => ends.filter(end => value >= end).length;

const slotOf = (bar: Bar) => classOf(slotEnds, sessionClock(bar.time + minute).minute);

/** The 95 % Wilson score interval of `wins` out of `n`; none without a case. */
export function wilsonInterval(wins: number, n: number): { low: number; high: number } | undefined {
  if (!(n > 0)) return undefined;
  const z = 1.96;
  const lower = (count: number) =>
    Math.max(0, (count + z ** 2 / 2 - z * Math.sqrt((count * (n - count)) / n + z ** 2 / 4)) / (n + z ** 2));
  return { low: lower(wins), high: 1 - lower(n - wins) };
}

/** For each bar, how many bars in a row before it started exactly one minute after the one before them. */
function minuteRuns(bars: readonly Bar[]): number[] {
  let run = 0;
  return bars.map((bar, index) => (run = bar.time - bars[index - 1]?.time === minute ? run + 1 : 0));
}

/**
 * The chance of a move of `multiple` average ranges within `horizon` minutes, counted over the past moments of the
 * same one-minute bars that were as calm at the same time of day. It tells no direction.
 */
export function squeezeRisk(bars: readonly Bar[], horizon = 10, multiple = 2): SqueezeRiskReading {
  const refuse = (text: string): SqueezeRiskReading => ({ ready: false, text });
  if (horizon > 0 && horizon < 1)
    return refuse(
      'L’unité choisie est sous la minute : les données de 1 minute ne permettent pas de chiffrer ce risque.',
    );
  const validHorizon = Number.isInteger(horizon) && horizon >= 1 && horizon <= longestHorizon;
  if (!validHorizon || !(multiple >= 0.5 && multiple <= 10))
    return refuse(
      'Horizon automatique indisponible : sélectionne une unité temporelle des indicateurs et un seuil de 0,5 à 10 ATR.',
    );

  const history = bars.slice(-historyBars);
  const runs = minuteRuns(history);
  if (history.length < leastBars || runs.at(-1)! < leastBars - 1)
    return refuse('Calme avant la tempête · 40 bougies de 1 minute clôturées et continues requises.');
  const values = squeezeSeries(history);
  const now = values.at(-1);
  if (!now || !(now.atr > 0) || now.ratio === undefined)
    return refuse('Compression non mesurable sur les données disponibles.');

  const bucket = classOf(bucketEnds, now.ratio);
  const slot = slotOf(history.at(-1)!);
  const excursions: number[] = [];
  for (let index = leastBars - 1; index + horizon < history.length; index++) {
    const value = values[index];
    if (!value || !(value.atr > 0) || value.ratio === undefined) continue;
    if (value.on !== now.on || classOf(bucketEnds, value.ratio) !== bucket) continue;
    if (runs[index + horizon] < leastBars - 1 + horizon || slotOf(history[index]) !== slot) continue;
    const { c } = history[index];
    let move = 0;
    for (const { h, l } of history.slice(index + 1, index + 1 + horizon)) move = Math.max(move, h - c, c - l);
    if (Number.isNaN(move)) continue;
    excursions.push(move / value.atr);
    // The windows that are measured never overlap.
    index += horizon;
  }

  const n = excursions.length;
  const threshold = now.atr * multiple;
  const compression = now.on ? (['forte', 'marquée'][bucket] ?? 'modérée') : 'absente';
  const introduction = `Calme avant la tempête · horizon ${oneDecimal.format(horizon)} min · compression ${compression} · seuil de mouvement ${oneDecimal.format(threshold)} pts (${oneDecimal.format(multiple)} ATR 20)`;
  if (n < leastCases)
    return {
      ready: true,
      calibrated: false,
      text: `${introduction} · historique comparable insuffisant (${n}/${leastCases} cas) : risque d’explosion non chiffré.`,
      n,
      threshold,
      compression,
    };

  const hits = excursions.filter(excursion => excursion >= multiple).length;
  const frequency = hits / n;
  const interval = wilsonInterval(hits, n)!;
  const p90 = excursions.sort((a, b) => a - b)[Math.floor((n - 1) * 0.9)] * now.atr;
  const [share, low, high] = [frequency, interval.low, interval.high].map(part =>
    twoDecimals.format(100 * part),
  );
  return {
    ready: true,
    calibrated: true,
    text: `${introduction} · seuil atteint dans ${share} % des ${n} cas comparables · intervalle indicatif 95 % : ${low}–${high} % · excursion P90 ramenée à l’ATR actuel : ${oneDecimal.format(p90)} pts. Fréquence de l’historique chargé (20 000 bougies maximum), sans direction prédite.`,
    n,
    threshold,
    compression,
    hits,
    frequency,
    interval,
    p90,
  };
}
