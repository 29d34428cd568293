import { chartBars } from '../../chart/chart-data';
import type { ChartMoment } from '../../chart/chart-input';
import type { ChartNavigation } from '../../chart/history/navigation';
import type { RelayHistory } from '../../chart/history/navigation-bar';
import type { MarketState } from '../../feeds/types';
import { barEndExclusive } from '../../market-time/time/clock';
import type { Span } from '../../market-time/types';
import type { LogScope } from '../reasons/types';

/** A market as the logs name it: a replay has proposals of its own. */
export function logScope(market: MarketState): LogScope {
  const instrument = market.contract?.name ?? '';
  return market.replayTime === undefined
    ? { instrument, mode: 'live', session: market.feedProvider }
    : { instrument, mode: 'replay', session: market.statsId ?? '' };
}

/** A moment of a log that the chart still has to show. */
export interface LogFocus {
  /** Older bars were asked for, which is done once, and are on their way. */
  requested?: boolean;
  loading?: boolean;
}

/** What brings a moment into view. */
export interface RevealNeeds {
  navigation: ChartNavigation;
  relay(): RelayHistory | undefined;
  requestChart(): void;
}

/** Whether the chart shows a span anyway: from its beginning, and beyond its end. */
function isInView(
  moment: ChartMoment,
  { chartEndTime, chartFutureDate }: ChartNavigation,
  span: Span,
): boolean {
  const { source, barCount, unit } = moment;
  const bars = chartBars(source, barCount, chartEndTime);
  const last = bars.at(-1);
  if (chartFutureDate || !last || bars[0].time > span.start) return false;
  const end = unit ? barEndExclusive(unit, last) : (last.endTime ?? last.time);
  return chartEndTime === undefined || end > span.end;
}

/**
 * Moves the chart to a span of a log. True when it is shown, or when it can't be; false while older bars are awaited, so
 * that the next pass tries again.
 */
export function revealLogWindow(
  focus: LogFocus,
  span: Span,
  moment: ChartMoment,
  { navigation, relay, requestChart }: RevealNeeds,
): boolean {
  const { market, now, source, unitKey } = moment;
  if (focus.loading || span.end > now) return false;
  if (isInView(moment, navigation, span)) return true;
  const bars = chartBars(source);
  const index = bars.findLastIndex(({ time }) => time <= span.end);
  if (index >= 0) {
    if (index === bars.length - 1) navigation.toLive();
    else navigation.toBar(bars[index].time);
    return true;
  }

  const history = relay();
  const canPage = market?.replayTime === undefined && market?.feedProvider !== 'zirivez';
  if (!market || !canPage || !history || focus.requested) return true;
  Object.assign(focus, { requested: true, loading: true });
  const settle = () => {
    focus.loading = false;
    requestChart();
  };
  history.extend(market, unitKey).then(settle, settle);
  return false;
}
