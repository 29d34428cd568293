/*
 * Compares the move from 20:00 to 02:00 with the one from 03:00 to 07:00, New York time, and
 * reports them when they share a direction. This happens within 30 minutes of the 09:30 opening,
 * before or after. Once the opening minute is complete, its price also gives a pull-back level,
 * and an archive may add frequencies.
 */
import { barAtTime } from '../../market-time/candles/bars';
import { calendarDay, inNewYork } from '../../market-time/time/clock';
import { calendarDate } from '../../market-time/time/wall-time';
import type { Bar } from '../../market-time/types';
import { isCompleteMinute, minuteLength } from './minutes';
import type { JournalSessionContext, SequenceHistory, SessionHistoryYear, SessionSequence } from './types';
import { coveredBars } from './window-reading';

const reach = 30 * minuteLength;
/** A pull-back of 0.10 % of the opening price. */
const pullBack = 0.001;
/**
 * The pattern and its baseline must both reach this number, or no frequencies are given.
 */
const leastCases = 25;

/**
 * Without bars the change is 0, which later makes the product 0 and rules out a sequence.
 */
function changeOf(bars: readonly Bar[]): number {
  return bars.length ? bars.at(-1)!.c - bars[0].o : 0;
}

function historyOf(side: number, archive: SessionHistoryYear | undefined): SequenceHistory | undefined {
  const name = side > 0 ? 'up' : 'down';
  const pattern = archive?.patterns[name];
  const baseline = archive?.patterns[`baseline:${name}`];
  if (!archive || !pattern || !baseline || Math.min(pattern[0], baseline[0]) < leastCases) return undefined;
  const [n, hits, closes] = pattern;
  const [baseN, baseHits, baseCloses] = baseline;
  return {
    n,
    through: archive.through,
    hit: hits[1] / n,
    close: closes[1] / n,
    baseHit: baseHits[1] / baseN,
    baseClose: baseCloses[1] / baseN,
  };
}

/** Whether Asia and Europe went the same way, told around the New York opening. */
export function nySequence(
  bars: readonly Bar[],
  { asOf, date }: Pick<JournalSessionContext, 'asOf' | 'date'>,
  archive: SessionHistoryYear | undefined,
): SessionSequence | undefined {
  const today = calendarDate(date)!;
  // Hours may be fractions: 9.5 becomes 570 minutes, or 09:30.
  const at = (hour: number, day = today) => inNewYork(day, hour * 60);
  const nyOpen = at(9.5);
  if (Math.abs(asOf - nyOpen) > reach) return undefined;
  const asiaChange = changeOf(coveredBars(bars, at(20, today - calendarDay), at(2)));
  const europeChange = changeOf(coveredBars(bars, at(3), at(7)));
  if (!(asiaChange * europeChange > 0)) return undefined;
  const side = asiaChange > 0 ? 1 : -1;
  // Before 09:31 the opening price stays unknown, even if a bar for that minute is already in the
  // list.
  const opening = nyOpen + minuteLength <= asOf ? barAtTime(bars, nyOpen) : undefined;
  const open = opening && isCompleteMinute(opening) ? opening.o : undefined;
  // The level lies against the common direction: from an opening of 21,000 it is 20,979 after a
  // rise and 21,021 after a fall.
  return {
    side,
    asiaChange,
    europeChange,
    nyOpen,
    open,
    level: open === undefined ? undefined : open * (1 - side * pullBack),
    history: historyOf(side, archive),
  };
}
