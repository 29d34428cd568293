/*
 * Words the place of the price against a volume-weighted average, once as a cue for the voice and
 * once as an argument of the journal. `vwapForVoice` works out the distance from a level and a
 * price, while `sessionVwapChoice` takes distance and direction ready from the row. Both draw the
 * level as a line in the same colour.
 */
import type { UnitVolumeLevel } from '../../market-time/levels/unit-volume-levels';
import { number } from '../../shell/formats';
import { visualCue } from '../analysis/visual-cues';
import { audioNumber, signed, spokenPrice } from '../formats';
import type { ChartChoice, JournalRow } from '../types';
import { spokenFrame } from '../units';
import type { SpokenCue } from './spoken-forms';

const color = '#64e1f3';

/** Where a price stands against the average price of the shown bar of a unit. */
export function vwapForVoice(
  row: Pick<JournalRow, 'key' | 'label'>,
  level: UnitVolumeLevel | undefined,
  price: number | undefined,
): SpokenCue | undefined {
  if (!level || !Number.isFinite(level.price)) return undefined;
  const { key, label } = row;
  const name = level.name === 'VWAP Globex' ? level.name : `VWAP sur ${spokenFrame(label)}`;
  // Without a price the distance is NaN, which fails both tests below: the level is told, but no
  // position.
  const distance = price! - level.price;
  let text = `${name}, ${spokenPrice(level.price)}.`;
  if (distance) {
    const side = distance > 0 ? 'au-dessus' : 'en dessous';
    text += ` Le dernier prix est ${side}, de ${audioNumber(Math.abs(distance))} points.`;
  } else if (distance === 0) text += ' Le dernier prix est sur la VWAP.';
  // The signature holds the side alone. At a level of 20 000, prices of 20 010 and 20 030 both
  // give "1", and 19 990 gives "-1".
  return {
    signature: Number.isFinite(distance) ? String(Math.sign(distance)) : '',
    text,
    visual: visualCue(row, `${level.name} · ${number(level.price)}`, {
      vwap: level.points && { frame: { key, label }, points: level.points },
      lines: [{ price: level.price, label: level.name, color }],
      fitLevels: true,
    }),
  };
}

/**
 * Direction 0 covers a small distance as well as none, so the text beside it may show points other
 * than 0.
 */
function positionText(direction: number): string {
  if (!direction) return 'prix à un tick ou moins';
  return direction > 0 ? 'prix au-dessus' : 'prix en dessous';
}

/** The side on which the price stands of the session's average price, as an argument. */
export function sessionVwapChoice(row: JournalRow): ChartChoice | undefined {
  if (!row.sessionVwap) return undefined;
  const { label, price, distance, direction } = row.sessionVwap;
  const position = positionText(direction);
  const text = `${label} ≈ ${number(price)} · ${position} (${signed(distance)} pts)`;
  return {
    key: 'vwap',
    text,
    visual: visualCue(row, text, { lines: [{ price, label, color }], fitLevels: true }),
    direction,
    speech: `${label} à ${spokenPrice(price)}, ${position}.`,
    argument: { factors: ['vwap'], frame: row.key },
  };
}
