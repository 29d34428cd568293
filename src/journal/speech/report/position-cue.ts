/*
 * Puts an open position into words: its side and size, the indicative levels of the outlook and
 * what the exit context says about holding it. spokenPosition starts from the pass and hands
 * trade.exit to positionManagementCueForVoice, which writes the advice and has positionLines
 * prepare the drawing. Without a usable exit context only the management is missing; the position
 * is still told.
 */
import { number } from '../../../shell/formats';
import { visualCue } from '../../analysis/visual-cues';
import { type SpokenCue, voiceLevels } from '../../arguments/spoken-forms';
import type { JournalPass } from '../../pass/record';
import type { ExitContext } from '../../sizing/position-exit-context';
import type { CueLine, JournalRow, ProtectionLevel } from '../../types';
import { joinSentences, sideWord, spokenQuantity } from './subject';

/** What the market says for or against holding a position. */
export interface ManagementCue extends SpokenCue {
  /**
   * The code of the exit context, which is also part of the signature.
   */
  code: string;
}

/** The open position as the report tells it. */
export interface SpokenPosition {
  /** "Position ouverte Long, 2 contrats." */
  text: string;
  /** The stop and the target of the outlook; no orders. */
  levels: readonly ProtectionLevel[];
  management?: ManagementCue;
}

function positionLines({ reclaim, range }: ExitContext): CueLine[] {
  const lines: CueLine[] = [];
  if (reclaim) {
    // A bound that was regained and lost again stays on the chart; only its label changes.
    const label = reclaim.active ? 'Borne réintégrée' : 'Borne reprise puis perdue';
    lines.push({ label, price: reclaim.level, color: '#83d9ff' });
    lines.push({ label: 'Extrême de la fausse cassure', price: reclaim.extreme, color: '#ffd082' });
  }
  if (range) {
    const { low, high } = range;
    lines.push({ label: 'Borne basse du range court', price: low, color: '#8de0bd' });
    // Halfway between the bounds: 19 980 and 20 020 give 20 000.
    lines.push({ label: 'Milieu du range court · repère', price: (low + high) / 2, color: '#b7c7da' });
    lines.push({ label: 'Borne haute du range court', price: high, color: '#f4a6af' });
  }
  // Drops zero, negative and infinite prices, and NaN too, since it fails both comparisons. A
  // bound that is NaN thus takes the midpoint with it.
  return lines.filter(({ price }) => price > 0 && price < Infinity);
}

/** Tells what an open position has gained or lost and whether the market speaks for leaving it. */
export function positionManagementCueForVoice(
  assessment: ExitContext | undefined,
  row: Pick<JournalRow, 'key' | 'label'> | undefined,
  side: number,
): ManagementCue | undefined {
  // The side must be exactly 1 or -1; a flat position or an empty message gives no cue.
  if (!assessment?.message || Math.abs(side) !== 1) return undefined;
  const { code, message, allowed, profitPoints, reclaim } = assessment;
  let progress: string | undefined;
  // Number.isFinite does not narrow the type, hence the separate test for undefined.
  if (profitPoints !== undefined && Number.isFinite(profitPoints)) {
    // The sign is spoken as a word and the number without it: -12 becomes "moins 12", and 0 gets
    // no sign.
    const sign = profitPoints ? (profitPoints > 0 ? 'plus ' : 'moins ') : '';
    progress = `Écart brut depuis l’entrée moyenne : ${sign}${number(Math.abs(profitPoints))} points.`;
  }
  const text = joinSentences([progress, message]);
  const stage = allowed ? 'sortie à évaluer' : 'suivi de la structure';
  // The signature leaves out the profit, so a moving price alone does not change it; a new code,
  // side or confirmation of the reclaim does.
  return {
    code,
    signature: [side, code, reclaim?.confirmedAt].join(':'),
    text,
    visual: visualCue(row, `Position ${sideWord(side)} · ${stage}`, {
      unit: 'Gestion · clôtures 1 min',
      lines: positionLines(assessment),
      summary: [text],
    }),
  };
}

/** Reads the open position of a pass with the stop and the target of the outlook. */
export function spokenPosition({ market, bias, trade }: JournalPass): SpokenPosition | undefined {
  const position = trade?.position;
  // The position is told only while the market is live and has a quote.
  if (!position || !market.live || !market.quote) return undefined;
  const { side, entry, quantity } = position;
  // The levels come from the 15-minute plan when there is a general bias, otherwise from the
  // technical one.
  const { tp, sl } = bias.general ? bias.unitPlan('15m', true) : bias.technical;
  // NaN stands for a missing price and fails the test below, so that level is dropped while the
  // type stays a plain number.
  const levels = [
    { tag: 'TP indicatif', price: tp?.price ?? Number.NaN },
    { tag: 'SL indicatif', price: sl?.price ?? Number.NaN },
  ].filter(({ price }) => price > 0);
  // A quantity that is not above zero is left out, and the sentence names the side alone.
  const size = quantity > 0 ? `, ${spokenQuantity(market, quantity)}` : '';
  return {
    text: `Position ouverte ${sideWord(side)}${size}.`,
    levels: voiceLevels(levels, entry, side),
    management: positionManagementCueForVoice(trade.exit, bias.main, side),
  };
}
