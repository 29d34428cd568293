import { minute } from '../../market-time/time/clock';
import { missing, newsClock, number } from '../../shell/formats';
import { counted } from '../../shell/french';
import { consensusReferenceFrames } from '../analysis/bias-weights';
import { unusualRatio } from '../analysis/history-analysis';
import { audioNumber, journalPercent, journalSignedPercentNumber, ratioFormat, signed } from '../formats';
import type { ConsensusTimeframe, EntryConfluence } from '../outlook/types';
import type { CandleReading } from '../readings/candle-trend';
import type { ExtremesReading, PriceDistance } from '../readings/extremes';
import type { PriceImpulse } from '../readings/price-impulse';
import type { JournalLevel, JournalRow } from '../types';
import { frameName } from '../units';
import { directionLabel, rsiZoneName } from '../words';

/** A multiple of the usual value: 2,1×. */
export function formatRatio(value: number | undefined): string {
  return Number.isFinite(value) ? `${ratioFormat(value)}×` : missing;
}

/** How far a price is from a level: +12,5 pts (+0,06 %). */
export function distanceText(distance: PriceDistance | undefined): string {
  if (!distance) return missing;
  const { points, percent } = distance;
  const move = `${signed(points)} pts`;
  return percent === undefined ? move : `${move} (${journalSignedPercentNumber(percent)} %)`;
}

/** Says that a unit moves or trades far more than usual; nothing when it doesn't. */
export function activity({
  label,
  rangeRatio,
  volumeRatio,
}: Pick<JournalRow, 'label' | 'rangeRatio' | 'volumeRatio'>): string | undefined {
  const isWide = rangeRatio! >= unusualRatio;
  const isBusy = volumeRatio! >= unusualRatio;
  if (isWide && isBusy)
    return `${label} · Volatilité à ${formatRatio(rangeRatio)} la moyenne et volume à ${formatRatio(volumeRatio)}.`;
  if (isWide) return `${label} · La volatilité atteint ${formatRatio(rangeRatio)} sa moyenne.`;
  return isBusy ? `${label} · Le volume atteint ${formatRatio(volumeRatio)} sa moyenne.` : undefined;
}

/** The last candle of a unit and its place in the trend; empty without one. */
export function candleText(candle: CandleReading | undefined): string {
  if (!candle) return '';
  const { side, body, trend, retracement } = candle;
  if (!side) return 'Dernière bougie neutre';
  const text = `Bougie ${directionLabel(side).toLowerCase()} (${signed(body)} pts)`;
  if (!trend) return text;
  if (side === trend) return `${text} · dans la tendance`;
  const against = `${text} · contre-tendance ${directionLabel(trend).toLowerCase()}`;
  return retracement === undefined ? against : `${against} · retracement ${journalPercent(retracement)}`;
}

const bandPlaces = new Map([
  [1, 'au-dessus de la bande haute'],
  [-1, 'sous la bande basse'],
  [0, 'dans les bandes'],
]);

/** The RSI and the Bollinger bands of a unit in one line; `detailed` adds the prices of the bands. */
export function extremesText(
  { oscillator, rsiSide, rsiExit, bands, bandSide }: Omit<ExtremesReading, 'distances'>,
  detailed = false,
): string {
  let text = 'RSI —';
  if (oscillator !== null) {
    text = `RSI ${ratioFormat(oscillator)} · ${rsiZoneName(rsiSide)}`;
    if (rsiExit) text += ` · sortie de la zone de ${rsiZoneName(rsiExit)}`;
  }
  text += ` · Bollinger ${bandPlaces.get(bandSide!) ?? missing}`;
  if (detailed && bands) text += ` (${number(bands.lower)}–${number(bands.upper)})`;
  return rsiSide && rsiSide === bandSide ? `${text} · RSI et Bollinger concordants` : text;
}

/** The two levels of a family that are nearest to a price. */
export function nearestLevels(
  levels: readonly JournalLevel[],
  family: string,
  price: number | undefined,
): readonly JournalLevel[] {
  const distance = (level: JournalLevel) => Math.abs(level.price - price!);
  return levels
    .filter(level => level.family === family)
    .sort((a, b) => distance(a) - distance(b))
    .slice(0, 2);
}

/** A strong move of the last minutes in the journal's words. */
export interface JournalPriceImpulse {
  direction: number;
  /** The move still goes on. */
  provisional: boolean;
  label: string;
  /** Points and minutes. */
  move: string;
  /** The line that is shown, and the longer one with hours and usual size. */
  reading: string;
  detail: string;
  tone: 'bull-strong' | 'bear-strong';
  speech: string;
}

/** Words a strong move; it describes the market and is no part of the bias. */
export function journalPriceImpulse(impulse: PriceImpulse | undefined): JournalPriceImpulse | undefined {
  if (!impulse) return undefined;
  const { direction, strength, points, percent, multiple, from, to, provisional } = impulse;
  const force = strength === 'extreme' ? 'extrême' : 'forte';
  const label = `Impulsion ${directionLabel(direction).toLowerCase()} ${force}`;
  const minutes = (to - from) / minute;
  const isWhole = Number.isInteger(minutes);
  const shown = Math.round(minutes);
  const move = `${signed(points)} pts en ${isWhole ? '' : '≈ '}${shown} min`;
  const reading = `${label} · ${move} (${journalPercent(percent)})${provisional ? ' · en cours' : ''}`;
  const detail = [reading, `De ${newsClock(from)} à ${newsClock(to)} NY`];
  if (multiple !== undefined)
    detail.push(`${formatRatio(multiple)} l’amplitude médiane des périodes précédentes de 15 min`);
  const duration = `${isWhole ? '' : 'environ '}${counted(shown, 'minute')}`;
  return {
    direction,
    provisional,
    label,
    move,
    reading,
    detail: detail.join(' · '),
    tone: direction > 0 ? 'bull-strong' : 'bear-strong',
    speech: `${label}, ${audioNumber(Math.abs(points))} points en ${duration}${provisional ? ', mouvement en cours' : ''}.`,
  };
}

const sideNames = new Map([
  [1, 'LONG'],
  [-1, 'SHORT'],
  [0, 'neutre'],
]);

/** Which reference units carry the entry of a unit; empty where the unit has no side. */
export function journalConfluenceDetail(
  confluence: EntryConfluence | undefined,
  timeframes: readonly ConsensusTimeframe[] = [],
): string {
  if (!confluence?.direction) return '';
  const { key: ownKey, direction, aligned, total, required } = confluence;
  const units = consensusReferenceFrames
    .filter(key => key !== ownKey)
    .toReversed()
    .map(key => {
      const name = key === '1d' ? '1 J' : frameName(key).replace(/ continu$/, '');
      const unit = timeframes.find(timeframe => timeframe.key === key);
      return `${name} ${sideNames.get(unit?.direction as number) ?? 'indisponible'}`;
    });
  return `${units.join(' · ')}. Appuis ${sideNames.get(direction)} ${aligned}/${total}. Seuil ${required}/${total}.`;
}
