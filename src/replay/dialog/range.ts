import { globexSession, hour, inNewYork, isWeekend, minute, newYorkDate } from '../../market-time/time/clock';
import { replayStart } from '../../market-time/time/wall-time';
import { secondReplayLimit } from '../data/frames';
import { nyText } from '../data/times';
import type { FileReach } from './types';

/** The range as the form has it; what can't be read is not a number. */
export interface AskedRange {
  start: number;
  minutes: number;
  /** From a broker, in bars of one second. */
  bySecond: boolean;
  /** With tick files. */
  reach?: FileReach;
}

const friday = 5;

/** An hour before the last price; without one an hour ago, and over the weekend on Friday at 15:00. */
export function suggestedStart(lastTime: number | undefined, now: number): number {
  const suggested = Math.min(lastTime ?? now, now) - hour;
  const date = newYorkDate(suggested);
  const isOver = new Date(date).getUTCDay() === friday && !globexSession(suggested).open;
  if (lastTime !== undefined || !(isWeekend(date) || isOver)) return suggested;
  return inNewYork(globexSession(inNewYork(date, 12 * 60)).date, 15 * 60);
}

/** The minutes of a choice of the duration list. */
export function selectedDuration(choice: string, start: number, endText: string, now: number): number {
  if (choice === 'roll') return Infinity;
  if (choice !== 'custom') return Number(choice);
  const end = replayStart(endText);
  return end === null || end > now ? Number.NaN : (end - start) / minute;
}

/** Where a replay of some files ends at the latest. */
export const rangeEndLimit = ({ end, maximumEnd = Infinity }: FileReach): number => Math.min(end, maximumEnd);

/** The start of the last range of some files that lasts so many minutes. */
export function latestFileStart(reach: FileReach, minutes: number): number {
  if (!Number.isFinite(minutes)) return reach.defaultStart;
  return Math.max(reach.first, rangeEndLimit(reach) - minutes * minute);
}

/** Says where a range will end, given where its source does; empty when that isn't known. */
export function endPreview(
  { start, minutes, bySecond, reach }: AskedRange,
  limit: number | undefined,
): string {
  if (bySecond && minutes > secondReplayLimit)
    return 'Le Replay IBKR en 1 s accepte jusqu’à 24 h par chargement.';
  const end = Math.min(start + minutes * minute, limit ?? Number.NaN);
  if (Number.isNaN(end)) return '';
  if (end <= start) return 'Le début doit précéder la fin de la plage ou le prochain rollover.';
  const text = `Fin demandée le ${nyText(end)} NY`;
  if (reach?.maximumEnd === undefined) return text;
  if (end === reach.maximumEnd) return `${text} · rollover CME`;
  if (end !== reach.end) return text;
  return `${text} · fin des données disponibles. Limite CME ${nyText(reach.maximumEnd)} NY`;
}

/** Why a range can't be loaded with a balance. */
export function rangeRefusal(range: AskedRange, balance: number, now: number): string | undefined {
  const { start, minutes, bySecond, reach } = range;
  if (!(start < now)) return 'Choisis une heure passée et non ambiguë en heure de New York.';
  if (!(Number.isFinite(balance) && balance >= 0)) return 'Indique un solde de départ valide en dollars US.';
  if (!(minutes > 0)) return 'Choisis une fin passée et postérieure au début, en heure de New York.';
  if (bySecond && minutes > secondReplayLimit)
    return 'Choisis une plage de 24 h ou moins pour le Replay IBKR en 1 s.';
  if (start >= (reach?.maximumEnd ?? Infinity))
    return 'Le début du replay doit précéder le prochain rollover CME.';
  return undefined;
}
