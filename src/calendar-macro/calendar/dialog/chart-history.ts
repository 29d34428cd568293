/*
 * Turns the bars on the chart into a range of New York dates and loads the calendar history for
 * it. The returned function is called with the bars and starts a load only when the first or last
 * month changes; the retry button repeats the load for the latest range. Progress and failures
 * share one status line.
 */
import { globexBounds } from '../../../market-time/time/clock';
import type { Bar } from '../../../market-time/types';
import { monthName } from '../../../shell/formats';
import { of } from '../../../shell/french';
import { $ } from '../../../shell/lookup';
import { paintText } from '../../../shell/paint';
import type { CalendarData } from '../calendar-data';
import { newYorkDay } from '../dates';

/** Loads the publications of the months that the chart shows, and says under it what is missing. */
export function createChartHistory(data: () => CalendarData) {
  const status = $('economic-calendar-history-status')!;
  const retryButton = $('economic-calendar-history-retry')!;
  let range: { from: string; to: string } | undefined;
  // The months last asked for, as 2026-02/2026-03, or empty without bars.
  let months = '';
  let loading: AbortController | undefined;

  function say(text: string): void {
    paintText(status, text);
    status.hidden = !text;
  }

  async function load(retry: boolean): Promise<void> {
    loading?.abort();
    const current = new AbortController();
    loading = current;
    // Cleared before the range is checked, so a chart without bars keeps neither an old message
    // nor the retry button.
    say('');
    retryButton.hidden = true;
    if (!range) return;
    const report = await data()
      .loadHistory(range.from, range.to, {
        signal: current.signal,
        retry,
        progress: month => say(`Calendrier économique · lecture ${of(monthName(month))}…`),
      })
      .catch(() => undefined);
    // An aborted load stays silent, because the status line now belongs to its successor.
    if (!report || current.signal.aborted) return;
    const { failures, blsMonths } = report;
    const failed = failures.map(({ month }) => monthName(month)).join(', ');
    if (failures.length) say(`Annonces indisponibles pour ${failed}. ${failures[0].message}`);
    else
      say(
        blsMonths.length
          ? `Relais BLS pour ${blsMonths.map(monthName).join(', ')} · publications américaines`
          : '',
      );
    retryButton.hidden = !failures.length;
  }

  retryButton.addEventListener('click', () => void load(true));

  /** Follows the drawn bars; nothing happens while they lie in the same months. */
  return (bars: readonly Bar[]): void => {
    const last = bars.at(-1);
    // Renewed on each call, even within the same months, so that a retry uses the days now drawn.
    // Without bars it becomes undefined.
    range = last && {
      from: newYorkDay(globexBounds(bars[0].time).start),
      to: newYorkDay(globexBounds(last.time).end),
    };
    const needed = range ? `${range.from.slice(0, 7)}/${range.to.slice(0, 7)}` : '';
    if (needed === months) return;
    months = needed;
    void load(false);
  };
}
