import type { Bar } from '../../../market-time/types';
import { number } from '../../../shell/formats';
import { type SpokenCue, voiceLevels } from '../../arguments/spoken-forms';
import type { JournalPass } from '../../pass/record';
import type { JournalReaders } from '../../readers';
import { closedBiasHistory } from '../../statistics/closed-history';
import type { TradeSide } from '../../trade/types';
import type { CueLine, JournalRow, PriceBounds, ProtectionLevel } from '../../types';
import { visualCue } from '../../visual-cues';
import { joinSentences, sideWord, spokenQuantity } from './subject';

/** What the exit of an open position is judged by. */
export interface PositionMoment {
  positionSide: TradeSide;
  price: number;
  /** Bars of one minute. */
  bars: readonly Bar[];
  now: number;
  tickSize?: number;
  /** The mean price of the entries. */
  average: number;
}

/** Whether the market speaks for leaving an open position. */
export interface PositionAssessment {
  code: string;
  /** French sentence. */
  message: string;
  /** An exit may be proposed. */
  allowed: boolean;
  profitPoints?: number;
  /** The short range, and its bound that was broken and taken back. */
  range?: PriceBounds;
  reclaim?: { level: number; extreme: number; active: boolean; confirmedAt: number };
}

/** What the market says for or against holding a position. */
export interface ManagementCue extends SpokenCue {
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

function positionLines({ reclaim, range }: PositionAssessment): CueLine[] {
  const lines: CueLine[] = [];
  if (reclaim) {
    const label = reclaim.active ? 'Borne réintégrée' : 'Borne reprise puis perdue';
    lines.push({ label, price: reclaim.level, color: '#83d9ff' });
    lines.push({ label: 'Extrême de la fausse cassure', price: reclaim.extreme, color: '#ffd082' });
  }
  if (range) {
    const { low, high } = range;
    lines.push({ label: 'Borne basse du range court', price: low, color: '#8de0bd' });
    lines.push({ label: 'Milieu du range court · repère', price: (low + high) / 2, color: '#b7c7da' });
    lines.push({ label: 'Borne haute du range court', price: high, color: '#f4a6af' });
  }
  return lines.filter(({ price }) => price > 0 && price < Infinity);
}

/** Tells what an open position has gained or lost and whether the market speaks for leaving it. */
export function positionManagementCueForVoice(
  assessment: PositionAssessment | undefined,
  row: Pick<JournalRow, 'key' | 'label'> | undefined,
  side: number,
): ManagementCue | undefined {
  if (!assessment?.message || Math.abs(side) !== 1) return undefined;
  const { code, message, allowed, profitPoints, reclaim } = assessment;
  let progress: string | undefined;
  if (profitPoints !== undefined && Number.isFinite(profitPoints)) {
    const sign = profitPoints ? (profitPoints > 0 ? 'plus ' : 'moins ') : '';
    progress = `Écart brut depuis l’entrée moyenne : ${sign}${number(Math.abs(profitPoints))} points.`;
  }
  const text = joinSentences([progress, message]);
  const stage = allowed ? 'sortie à évaluer' : 'suivi de la structure';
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
export function spokenPosition(
  { market, bias, trade }: JournalPass,
  { positionAssessment }: Pick<JournalReaders, 'positionAssessment'>,
): SpokenPosition | undefined {
  const position = trade?.position;
  if (!position || !market.live || !market.quote) return undefined;
  const { side, entry, quantity } = position;
  const { sources, now, tickSize, quote } = market;
  const { tp, sl } = bias.general ? bias.unitPlan('15m', true) : bias.technical;
  const levels = [
    { tag: 'TP indicatif', price: tp?.price ?? Number.NaN },
    { tag: 'SL indicatif', price: sl?.price ?? Number.NaN },
  ].filter(({ price }) => price > 0);
  const minutes = sources.chart('1m') ?? sources.of('1m');
  const assessment = positionAssessment?.({
    positionSide: side,
    price: quote.price,
    bars: minutes ? closedBiasHistory(minutes) : [],
    now,
    tickSize,
    average: entry,
  });
  const size = quantity > 0 ? `, ${spokenQuantity(market, quantity)}` : '';
  return {
    text: `Position ouverte ${sideWord(side)}${size}.`,
    levels: voiceLevels(levels, entry, side),
    management: positionManagementCueForVoice(assessment, bias.main, side),
  };
}
