import { rollingHistoryTime } from '../../feeds/shown-bounds';
import type { MarketState } from '../../feeds/types';
import { windowChartBars } from '../../market-time/candles/aggregation';
import { minuteHistory } from '../../market-time/candles/bars';
import { rollingQuoteCandles } from '../../market-time/candles/quote-candles';
import { quoteDateTime } from '../../shell/formats';
import { counted } from '../../shell/french';
import { $ } from '../../shell/lookup';
import { paintAttribute, paintText } from '../../shell/paint';
import { drawSessionChart } from './session-chart';

/** What the chart of the last 48 hours needs. */
export interface TwoDayChartContext {
  market(): MarketState | undefined;
  /** The mini candles show the time units, among which the chart stands. */
  timeViewShown(): boolean;
  /** The button of the quote card that opens the chart. */
  opener: HTMLElement;
}

/** Connects the chart of the last 48 hours under the quote cards. */
export function createTwoDayQuoteChart({ market, timeViewShown, opener }: TwoDayChartContext) {
  const section = $('quote-two-day-chart')!;
  const title = $('quote-two-day-title')!;
  const size = $<HTMLSelectElement>('quote-two-day-frame')!;
  const canvas = $<HTMLCanvasElement>('quote-two-day-canvas')!;
  let twoDayChartOpen = false;

  /** Draws the chart while it is shown, and hides it where it isn't. */
  function updateTwoDayQuoteChart(): void {
    const shown = twoDayChartOpen && timeViewShown();
    section.toggleAttribute('hidden', !shown);
    paintAttribute(opener, 'aria-expanded', String(shown));
    if (!shown) return;

    const state = market();
    const minutes = Number(size.value);
    const { bars, status } = readTwoDays(state, minutes);
    paintText($('quote-two-day-status')!, status);
    drawSessionChart(canvas, bars, state?.contract?.tickSize, {
      showDates: true,
      interval: minutes * 60_000,
    });
  }

  size.addEventListener('change', updateTwoDayQuoteChart);
  new ResizeObserver(updateTwoDayQuoteChart).observe(canvas);
  $('quote-two-day-close')!.addEventListener('click', () => {
    twoDayChartOpen = false;
    updateTwoDayQuoteChart();
    opener.focus();
  });

  return {
    updateTwoDayQuoteChart,
    openTwoDayQuoteChart(): void {
      twoDayChartOpen = true;
      updateTwoDayQuoteChart();
      title.focus({ preventScroll: true });
      section.scrollIntoView({ block: 'nearest' });
    },
  };
}

/** The candles of the last 48 hours and what they cover, in words. */
function readTwoDays(market: MarketState | undefined, minutes: number) {
  const minute = market?.series.get('1m');
  // A feed that fell silent shows the window that ends with its data.
  const now = market?.replayTime ?? (minute ? rollingHistoryTime(minute, Date.now()) : Date.now());
  const quote = rollingQuoteCandles(minute, now).get('last-48h');
  if (!minute || !quote) return { bars: [], status: 'Aucune donnée minute disponible pour cette fenêtre.' };

  const { time } = quote.current;
  const history = minute.indicatorHistory?.length ? minute.indicatorHistory : minuteHistory(minute);
  const bars = windowChartBars(history, minute.current, time, now, minutes);
  const count = counted(bars.length, 'bougie');
  const partial = quote.partial ? ' · Historique partiel' : '';
  return { bars, status: `${quoteDateTime(time)} – ${quoteDateTime(now)} NY · ${count}${partial}` };
}
