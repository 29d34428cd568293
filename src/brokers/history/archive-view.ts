import type { RelayHistoryPage } from '../../feeds/relays/history-page';
import type { HistoryCoverage } from '../../feeds/relays/history-walk';
import { slotStart } from '../../market-time/candles/external-chart-history';
import { calendarDay, inNewYork, newYorkDate } from '../../market-time/time/clock';
import { frames } from '../../market-time/time/frames';
import { coverageTime, moment, whole } from '../../shell/formats';

/** The units in which IBKR keeps history. */
export const archiveUnits = frames.filter(({ minutes }) => minutes !== undefined && minutes >= 1);

const shownBars = 140;
const shortDate = moment({ dateStyle: 'medium' });

/**
 * The time under which a bar is shown. Days come dated by their 00:00 UTC, which in New York is still the evening before.
 */
const shownTime = (unit: string, time: number) =>
  unit === '1d' ? inNewYork(slotStart(time, calendarDay), 0) : time;

/** What the dialog draws and says of the bars of a page that end at a position; nothing when there are none. */
export function archiveView(
  { bars, delayed }: Pick<RelayHistoryPage, 'bars' | 'delayed'>,
  unit: string,
  position: number,
) {
  const isDaily = unit === '1d';
  const shown = bars
    .slice(Math.max(0, position + 1 - shownBars), position + 1)
    .map(bar => ({ ...bar, time: shownTime(unit, bar.time) }));
  const last = shown.at(-1);
  if (!last) return undefined;
  const write = isDaily ? shortDate : coverageTime;
  const end = write(last.time);
  const reach = `${write(shown[0].time)} au ${end}${isDaily ? '' : ' NY'}`;
  return {
    bars: shown,
    showDates: isDaily || newYorkDate(shown[0].time) !== newYorkDate(last.time),
    /** The time of the last bar. */
    end,
    /** The reach of the view and how fresh it is. */
    caption: delayed ? `${reach} · IBKR · différé` : reach,
  };
}

/** How far the download of a unit has come. */
export function downloadText(unit: string, { complete, count, oldest }: HistoryCoverage): string {
  const parts = [
    complete ? 'Historique disponible chargé' : 'Chargement de l’historique complet…',
    `${whole(count)} bougies`,
  ];
  if (oldest !== undefined) parts.push(`jusqu’au ${shortDate(shownTime(unit, oldest))}`);
  return parts.join(' · ');
}

/** The end of the page after the shown one; nothing when the page doesn't tell where it starts. */
export function newerPageEnd({
  before,
  start,
  period,
}: Pick<RelayHistoryPage, 'before' | 'start' | 'period'>): number | undefined {
  if (!Number.isFinite(start)) return undefined;
  return Number.isFinite(period) ? start! + 2 * period! : 2 * before - start!;
}

/** The end of the page whose last bars are those of a calendar date. */
export function dateEnd(unit: string, date: number): number {
  // The next day's bar is dated before New York's midnight.
  return unit === '1d' ? date + calendarDay : inNewYork(date, 1440);
}
