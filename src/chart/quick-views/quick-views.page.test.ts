/*
 * Runs the two quick charts against their real markup and checks the status lines they write. Each
 * test sets the clock, fills the one-minute series through `showMinutes`, then asks the chart to
 * draw again, since nothing here tells it that the market changed.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createLiveState } from '../../feeds/market-state';
import type { LiveMarketState } from '../../feeds/types';
import { summarizeSessions } from '../../market-time/candles/session-summaries';
import { minute } from '../../market-time/time/clock';
import { sessions } from '../../market-time/time/named-sessions';
import type { Bar } from '../../market-time/types';
import { $ } from '../../shell/lookup';
import markup from './dom.html?raw';
import { createTwoDayQuoteChart } from './quote-two-day';
import { createSessionChartDialog } from './session-chart-dialog';

/**
 * 14:00 in New York; the times of both tests are counted from here.
 */
const open = Date.parse('2026-03-05T14:00-05:00');

let market: LiveMarketState;
/**
 * Replaces the whole minute series. The summaries are made before `pop` takes the last bar out of
 * the array to be the forming one, so they cover it too; a count of 1 leaves no closed bars.
 */
const showMinutes = (from: number, count: number) => {
  const bars = Array.from(
    { length: count },
    (_, i): Bar => ({ time: from + i * minute, o: 5, h: 8, l: 4, c: 6 }),
  );
  const series = market.series.get('1m')!;
  series.sessionSummaries = summarizeSessions(bars);
  series.current = bars.pop();
  series.closed = bars;
};

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'] });
  // The content of a template isn't part of the document, so its tags are removed for the lookups
  // by id to work. This has to happen before a chart is created, as that is when it finds its
  // elements.
  document.body.innerHTML = `<button id="opener"></button>${markup.replaceAll(/<\/?template[^>]*>/g, '')}`;
  market = createLiveState('zirivez');
});
afterEach(() => {
  vi.useRealTimers();
});

test('the chart of 48 hours ends with the data and belongs to the time view', () => {
  let timeView = true;
  const opener = $('opener')!;
  const chart = createTwoDayQuoteChart({ market: () => market, timeViewShown: () => timeView, opener });
  const status = () => $('quote-two-day-status')!.textContent;
  vi.setSystemTime(open + 5 * minute);
  chart.openTwoDayQuoteChart();
  expect(status()).toBe('Aucune donnée minute disponible pour cette fenêtre.');

  showMinutes(open, 1);
  chart.updateTwoDayQuoteChart();
  // The clock says 14:05, but the only bar ends at 14:01, and the window ends there.
  expect(status()).toMatch(
    /^2026-03-03 14 h 01.* – 2026-03-05 14 h 01.* NY · 1 bougie · Historique partiel$/,
  );
  showMinutes(open - 5 * minute, 6);
  chart.updateTwoDayQuoteChart();
  // The six minutes from 13:55 to 14:00 make two candles at the size first selected.
  expect(status()).toContain(' · 2 bougies · ');

  const section = $('quote-two-day-chart')!;
  // Leaving the time view only hides the chart: it comes back with the view, while the close
  // button ends it and returns the focus.
  timeView = false;
  chart.updateTwoDayQuoteChart();
  expect([section.hidden, opener.ariaExpanded]).toEqual([true, 'false']);
  timeView = true;
  chart.updateTwoDayQuoteChart();
  expect([section.hidden, opener.ariaExpanded]).toEqual([false, 'true']);
  $('quote-two-day-close')!.click();
  expect([section.hidden, document.activeElement]).toEqual([true, opener]);
});

test('the chart of a session says which occurrence it shows', () => {
  const dialog = createSessionChartDialog(() => market);
  const index = sessions.findIndex(({ from }) => from === '15:00');
  const { label, to } = sessions[index];
  const status = () => $('session-chart-status')!.textContent;
  vi.setSystemTime(open + 2 * 60 * minute);
  dialog.openSessionChart(index);
  expect($('session-chart-title')!.textContent).toBe(label);
  expect(status()).toBe(`15:00–${to} NY · Aucune donnée minute disponible pour cette session.`);

  showMinutes(open + 60 * minute, 60);
  // It is 16:00 and the bars run from 15:00 to 15:59, so the session is over and complete.
  dialog.renderSessionChart();
  expect(status()).toBe(`15:00–${to} NY · 2026-03-05 · Dernière occurrence`);
  vi.setSystemTime(open + 90 * minute);
  // Now it is 15:30 and the first bar is that of 15:10, ten minutes into the session.
  showMinutes(open + 70 * minute, 20);
  dialog.renderSessionChart();
  expect(status()).toBe(`15:00–${to} NY · 2026-03-05 · En cours · Données partielles`);
});
