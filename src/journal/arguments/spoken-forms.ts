import type { Bar } from '../../market-time/types';
import { audioNumber, journalPercentNumber, journalSignedPercent, signed as signedPoints } from '../formats';
import type { CandleReading } from '../readings/candle-trend';
import type { ProtectionLevel, VisualCue } from '../types';
import { directionLabel } from '../words';

/** A sentence with its picture; another signature means that there is something new to say. */
export interface SpokenCue {
  signature: string;
  text: string;
  visual: VisualCue;
}

/** A move as it is spoken: "plus 12,5 points, soit plus 0,06 pour cent". Without a base it has no second half. */
export function spokenMove(
  points: number,
  base: number | undefined,
  signed = false,
  percentFormat: (value: number) => string = journalPercentNumber,
  pointsFormat: (value: number) => string = audioNumber,
): string {
  const size = Math.abs(points);
  const side = signed && points ? (points > 0 ? 'plus ' : 'moins ') : '';
  const move = `${side}${pointsFormat(size)} ${size > 1 ? 'points' : 'point'}`;
  if (!base || !Number.isFinite(base)) return move;
  return `${move}, soit ${side}${percentFormat((100 * size) / Math.abs(base))} pour cent`;
}

/** Adds to the stops and targets of a trade how far from the entry they are: a gain is "plus". */
export function voiceLevels<Level extends ProtectionLevel>(
  levels: readonly Level[],
  entry: number | undefined,
  direction: number,
): readonly Level[] {
  if (!(entry! > 0)) return levels;
  return levels.map(level => {
    const points = (level.price - entry!) * direction;
    return {
      ...level,
      distance: spokenMove(points, entry, true),
      distanceLabel: `${signedPoints(points)} pts (${journalSignedPercent(points / entry!)})`,
    };
  });
}

/** What a candle did and how it stands against the trend. */
export function spokenCandle(
  { side, body, trend, forming, divergent, retracement }: CandleReading,
  bar?: Bar,
): string {
  const subject = forming ? 'La bougie en cours' : 'La dernière bougie clôturée';
  const sideWord = side ? directionLabel(side).toLowerCase() : 'neutre';
  const move = bar
    ? `${subject}. Variation ${spokenMove(body, bar.o, true)}. Volatilité haut-bas ${spokenMove(bar.h - bar.l, bar.o)}.`
    : `${subject} est ${sideWord}.`;
  if (!side || !trend) return move;
  if (!divergent)
    return `${move} Son corps est dans le sens de la tendance; la forme et la progression des bougies déterminent la force de cette reprise.`;
  const against = `${move} Elle va à contre-courant de la tendance ${directionLabel(trend).toLowerCase()}.`;
  if (retracement === undefined) return against;
  return `${against} Retrait d’environ ${journalPercentNumber(100 * retracement)} pour cent du mouvement récent.`;
}

const timeUnits: readonly (readonly [name: string, seconds: number])[] = [
  ['jour', 86_400],
  ['heure', 3600],
  ['minute', 60],
  ['seconde', 1],
];

/** The two largest parts of a duration: "1 jour et 5 minutes". Empty below a second. */
export function spokenDuration(ms: number): string {
  let rest = Math.floor(ms / 1000);
  const parts: string[] = [];
  for (const [name, seconds] of timeUnits) {
    const count = Math.floor(rest / seconds);
    if (!(count > 0)) continue;
    parts.push(`${count} ${name}${count > 1 ? 's' : ''}`);
    rest -= count * seconds;
  }
  return parts.slice(0, 2).join(' et ');
}
