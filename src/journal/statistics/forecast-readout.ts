/*
 * Writes a forecast as a title and a line of scenarios, and hides the box when there is none. The
 * elements are looked up once at setup; the returned function then repaints them at each call.
 */
import type { Lookup } from '../../shell/lookup';
import { makeElement } from '../../shell/make-element';
import { paintHidden, paintText } from '../../shell/paint';
import type { JournalForecast } from '../types';

/** The projection in words under the chart. Gives back what draws it, or hides it without one. */
export function createForecastReadout(
  $: Lookup,
): (forecast: JournalForecast | undefined, isSecondary: boolean) => void {
  const box = $('chart-audio-forecast')!;
  const title = $('chart-audio-forecast-title')!;
  const rates = $('chart-audio-forecast-rates')!;

  return (forecast, isSecondary) => {
    paintHidden(box, !forecast);
    if (!forecast) return;
    paintText(title, `${isSecondary ? 'Prévision/POT · secondaire · ' : ''}${forecast.title ?? ''}`);
    const { summary, potSummary, scenarios, coverage } = forecast;
    const all = [summary, potSummary].filter(Boolean).join(' · ');
    // Spans and separators read as one string here, so a rebuild is skipped when they already
    // spell the joined summaries. A scenario's colour therefore changes only together with the
    // words.
    if (rates.textContent === all) return;
    if (!scenarios) {
      rates.textContent = all;
      return;
    }
    const texts = scenarios.flatMap(({ text = '', color = '' }) => {
      const scenario = makeElement(rates.ownerDocument, 'span', { textContent: text });
      scenario.style.color = color;
      return [scenario, ' · '];
    });
    rates.replaceChildren(...texts, [coverage, potSummary].filter(Boolean).join(' · '));
  };
}
