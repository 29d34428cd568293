import { readStatisticsMinutes } from '../minutes/history-minutes';
import {
  intradaySlot,
  localMinuteReader,
  type SessionMinuteVisitor,
  sessionLength,
} from '../minutes/session-minutes';
import { calendarParts, withinDates } from '../selection/calendar';
import { horizons } from '../selection/choices';
import { dateMatches, hourOfSlot, passes, type Selection } from '../selection/selection';
import type { StoredMinutes } from '../selection/stored-minutes';
import { readVolumeArchive, type VolumeVisitor } from './volume-archive';
import { calendarPeriods, slotPeriods, trailingPeriods, type VolumeDay } from './volume-periods';
import { emptyVolumeResult, type Traded, type VolumeHistoryResult } from './volume-tally';

/** A candle in the making, with the times of the rows that gave its open and its close. */
interface VolumeSlot extends Traded {
  first: number;
  last: number;
}

function joinSlot(slot: VolumeSlot, open: number, close: number, volume: number, time: number): void {
  slot.volume += volume;
  slot.minutes++;
  if (time < slot.first) {
    slot.open = open;
    slot.first = time;
  }
  if (time >= slot.last) {
    slot.close = close;
    slot.last = time;
  }
}

/** The volumes of the chosen periods. `read` hands over the candles, their dates rising; one date is held at a time. */
export async function historicalVolumeStats(
  selection: Selection,
  read: (visit: VolumeVisitor) => unknown,
): Promise<VolumeHistoryResult> {
  const { start, end, width, group, filters } = selection;
  const result = emptyVolumeResult();
  const horizon = horizons.get(selection.duration);
  const slotWidth = width ?? (group === 'hour' && !horizon ? 60 : sessionLength);
  const periods = horizon
    ? trailingPeriods(result, selection, horizon)
    : (slotWidth < sessionLength ? slotPeriods : calendarPeriods)(result, selection);
  let current = '';
  /** Absent while the date is left out. */
  let day: (Omit<VolumeDay, 'slots'> & { slots: Map<number, VolumeSlot> }) | undefined;

  function turnTo(date: string): void {
    if (day) periods.add(day);
    if (date < current) throw new Error('Trie le fichier par date et heure avant l’analyse.');
    current = date;
    const parts = calendarParts(date);
    const included = withinDates(date, start, end) && (horizon || dateMatches(parts, filters));
    day = included ? { date, parts, slots: new Map() } : undefined;
  }

  await read((date, minute, open, close, volume = Number.NaN, time) => {
    if (date !== current) turnTo(date);
    if (!day || minute < 0 || minute >= sessionLength || !Number.isFinite(open + close)) return;
    if (!width && !passes(filters.hour, hourOfSlot(minute))) return;
    if (!Number.isFinite(volume) || volume < 0) {
      result.missing++;
      return;
    }
    const at = intradaySlot(minute, slotWidth);
    const slot = day.slots.get(at);
    if (slot) joinSlot(slot, open, close, volume, time);
    else day.slots.set(at, { open, close, volume, minutes: 1, first: time, last: time });
  });
  if (day) periods.add(day);
  periods.finish?.();
  return result;
}

/** Lets a reader of whole candles feed the volume statistics. */
export const volumesOf =
  (visit: VolumeVisitor): SessionMinuteVisitor =>
  (date, minute, open, _high, _low, close, time, volume) =>
    visit(date, minute, open, close, volume, time);

/** The volumes of a long history. It belongs in a thread, which is ended from outside. */
export function historyVolume(
  minutes: StoredMinutes,
  selection: Selection,
  report: (reached: number) => void,
): Promise<VolumeHistoryResult> {
  return historicalVolumeStats(selection, visit =>
    'page' in minutes
      ? readVolumeArchive(selection.start, selection.end, visit, report, minutes.page)
      : readStatisticsMinutes(minutes, report, undefined, localMinuteReader(volumesOf(visit))),
  );
}
