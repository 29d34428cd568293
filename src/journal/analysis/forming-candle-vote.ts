import { tradesPerTickBar } from '../../market-time/candles/bars';
import { calendarDay } from '../../market-time/time/clock';
import { ibkrEquityBounds, type TradingHours } from '../../market-time/time/equity-bounds';
import type { Bar } from '../../market-time/types';
import { barSuccession } from '../bar-succession';
import {
  type LiveCandleVote,
  liveCandleVote,
  liveCandleVoteShare,
  recentCandleVote,
} from '../readings/candle-votes';
import type { JournalSource } from '../types';
import { candleFrameWindow } from '../unit-window';

/** What the forming candle is read with. */
export interface FormingCandleOptions {
  time?: number;
  /** The instrument is a stock, with its regular hours by date. */
  equity?: boolean;
  regularHours?: TradingHours;
  /** The bias log of the chart also reads the 100-trade bars. */
  chartBiasLog?: boolean;
}

const longestPause = 4 * calendarDay;
const dayFrame = { key: '1d' };

/** Whether the market was closed between the end of one bar and the start of the next. */
function isScheduledPause(
  last: Bar,
  end: number,
  start: number,
  { equity, regularHours }: FormingCandleOptions,
): boolean {
  if (!equity) return barSuccession(end, start) === 'rested';
  if (start - end > longestPause) return false;
  const before = ibkrEquityBounds(dayFrame, last.time, regularHours);
  const after = ibkrEquityBounds(dayFrame, start, regularHours);
  return before?.end === end && after?.start === start;
}

/** The vote of the forming candle of a unit; after a pause of the market it is read alone. */
export function formingCandleVote(
  key: string,
  source: JournalSource,
  meanRange: number | undefined,
  options: FormingCandleOptions = {},
): LiveCandleVote | undefined {
  const { current, rollingWindow } = source;
  const { time: now = Number.NaN, chartBiasLog = false } = options;
  if (!current) return undefined;
  if (chartBiasLog && key === 'tick') {
    const vote = recentCandleVote([current], meanRange);
    if (vote === undefined) return undefined;
    const share = (liveCandleVoteShare * (current.count ?? 0)) / tradesPerTickBar;
    return { vote, bars: [current], share, currentOnly: true };
  }
  if (
    rollingWindow &&
    (rollingWindow.kind !== 'observed' || rollingWindow.partial || rollingWindow.formingPartial)
  )
    return undefined;

  const window = { ...candleFrameWindow(key, source), now };
  const vote = liveCandleVote(source, meanRange, window);
  const { last, endFor, intervalMs, rolling } = window;
  if (vote || !last) return vote;
  const end = endFor(last);
  const gap = current.time - end;
  if (!Number.isFinite(last.time) || !(gap >= 0)) return undefined;
  const standsAlone =
    chartBiasLog ||
    (rolling && rollingWindow !== undefined && gap <= intervalMs) ||
    isScheduledPause(last, end, current.time, options);
  return standsAlone ? liveCandleVote(source, meanRange, { ...window, currentOnly: true }) : undefined;
}
