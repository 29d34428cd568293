import { inNewYork } from '../../market-time/time/clock';
import { calendarDate } from '../../market-time/time/wall-time';
import { minuteLength } from './minutes';
import type { JournalSessionContext, SessionWindow } from './types';

const cashOpen = 9 * 60 + 30;
const regularClose = 16 * 60;
const closingWindow = 'NY MOC';
const closingMinutes = 10;

const londonHour = new Intl.DateTimeFormat('en-GB', {
  timeZone: 'Europe/London',
  hour: '2-digit',
  hourCycle: 'h23',
});

/**
 * The session windows that hold the time of a context: its slices, where the first minutes of a session and the last
 * ones before the stock market's close stand apart. `cashClose` is the minute of that close; a holiday has none.
 */
export function activeWindows(
  { asOf, date, globexStart, spans }: JournalSessionContext,
  cashClose: number | undefined,
): SessionWindow[] {
  const at = (minute: number) => inNewYork(calendarDate(date)!, minute);
  const isWithin = (start: number, minutes: number) => asOf >= start && asOf < start + minutes * minuteLength;
  let windows: SessionWindow[] = spans.filter(({ label }) => label !== closingWindow);
  const replace = (replaced: string, label: string, start: number, minutes: number) => {
    if (!isWithin(start, minutes)) return;
    windows = windows.filter(window => window.label !== replaced);
    windows.push({ label, start, scheduledEnd: start + minutes * minuteLength });
  };

  // London opens at 08:00 of its own clock: at 04:00 New York while only one of the two is on summer time.
  const europe = [at(180), at(240)].find(time => isWithin(time, 30) && londonHour.format(time) === '08');
  if (europe !== undefined) replace('Europe Session', 'Open Europe', europe, 30);
  if (cashClose !== undefined) replace('NY / London', 'Open NY', at(cashOpen), 30);
  replace('Aussie Session', 'Open Globex', globexStart, 15);

  if (cashClose !== undefined) {
    const start = at(cashClose - closingMinutes);
    const shortened = cashClose !== regularClose;
    if (isWithin(start, closingMinutes))
      windows.push({ label: closingWindow, start, scheduledEnd: at(cashClose), shortened });
  }
  return windows;
}
