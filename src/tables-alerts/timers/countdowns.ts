import { countdownLabel } from '../../chart/countdown';
import { marketNow } from '../../feeds/market-clock';
import { completeLiveSecond } from '../../feeds/market-helpers';
import type { AlertSink, LiveMarketState, MarketState } from '../../feeds/types';
import { frames, secondFrames } from '../../market-time/time/frames';
import { missing, quoteDateTime } from '../../shell/formats';
import { guard } from '../../shell/guard';
import { $ } from '../../shell/lookup';
import { paintAttribute, paintHidden, paintText } from '../../shell/paint';
import type { UnitRow } from '../tables/candle-table';
import { formatRiskDuration, remainingTradeTime } from './duration';

/** Trades may arrive late: a second candle is closed so long after its end. */
const tradeDelay = 1000;

/** The open position of the chart's account, as far as the trade timer shows it. */
export interface OpenTrade {
  openedAt: number;
  /** Longest duration that the account's risk profile allows, in ms. */
  duration?: number;
  /** A broker that doesn't tell when a position was opened: the time counts from when it was first seen. */
  broker?: 'IBKR' | 'Rithmic';
}

/** What the countdowns need. */
export interface CountdownContext {
  market(): MarketState | undefined;
  chartUnit(): string;
  alerts(): AlertSink;
  rows: readonly Pick<UnitRow, 'frame' | 'countdown'>[];
  /** The open position in the shown contract. */
  openTrade(now: number): OpenTrade | undefined;
}

/** What is left of the chart's forming candle. The replay's own units are counted by their length or told by their end. */
export function chartCountdown(market: MarketState | undefined, key: string, now: number): string {
  const bar = market?.series.get(key)?.current;
  if (market?.replayTime !== undefined) {
    const seconds = /^(\d+)s$/.exec(key);
    if (seconds && !bar) return missing;
    if (seconds) return `${Math.max(0, Math.ceil((bar!.time - now) / 1000 + Number(seconds[1])))} s`;
    if (key === '1w' || key === '1mo') return quoteDateTime(bar?.endTime);
  }
  const frame = frames.find(unit => unit.key === key);
  return frame && market?.feedReady ? countdownLabel(frame, bar, now) : missing;
}

/** How long a trade has run, and how long it may still run. */
export function tradeTimer({ openedAt, duration, broker }: OpenTrade, now: number): string {
  const elapsed = formatRiskDuration(Math.max(0, now - openedAt));
  if (broker) return `≈ ${elapsed}`;
  const left = remainingTradeTime(openedAt, now, duration);
  return left === undefined ? elapsed : `${elapsed} · reste ${formatRiskDuration(left, true)}`;
}

/** Draws what is left of the forming candles and how long the trade has run. */
export function createCountdowns(context: CountdownContext) {
  /** The countdown in the chart's corner and the trade timer below it. */
  function renderChartCountdown(now = shownTime()): void {
    const market = context.market();
    const countdown = $('chart-countdown');
    if (countdown) {
      const text = chartCountdown(market, context.chartUnit(), now);
      paintText(countdown, text);
      paintHidden(countdown.previousElementSibling as HTMLElement, text.startsWith('Clôture'));
    }
    const row = $('chart-trade-duration-row');
    const value = $('chart-trade-duration');
    if (!row || !value) return;
    const trade = context.openTrade(now);
    const known = trade !== undefined && Number.isFinite(trade.openedAt);
    row.toggleAttribute('hidden', !known);
    if (!known) return;
    const label = trade.broker
      ? `Durée du trade ${trade.broker} depuis la première détection de la position`
      : 'Durée du trade';
    paintAttribute(value, 'aria-label', label);
    paintAttribute(value, 'title', label);
    paintText(value, tradeTimer(trade, now));
  }

  const shownTime = () => context.market()?.replayTime ?? Date.now();

  /** All countdowns. Second candles without trades are closed here, and the rules look at the time that has passed. */
  function renderCountdowns(now = shownTime()): void {
    const market = context.market();
    const live = market && market.replayTime === undefined ? market : undefined;
    if (live?.feedReady) guard('second candles', () => closeSilentSeconds(live, now));
    renderChartCountdown(now);
    for (const { frame, countdown } of context.rows) {
      if (!countdown) continue;
      const known = market?.feedReady && !(market.replayTime !== undefined && frame.key === 'tick');
      const bar = market?.series.get(frame.key)?.current;
      paintText(countdown, known ? countdownLabel(frame, bar, now) : missing);
    }
    if (live?.historyLoaded && !live.refreshingAlertHistory)
      guard('alert rules', () => context.alerts().observeRules(live, marketNow(live, now)));
  }

  function closeSilentSeconds(market: LiveMarketState, now: number): void {
    // By the clock alone, late trades would find their candle closed, and the rules would judge a part of it.
    const settled = marketNow(market, now) - tradeDelay;
    for (const frame of secondFrames) {
      const series = market.series.get(frame.key);
      if (series) completeLiveSecond(context.alerts(), market, frame, series, settled);
    }
  }

  return { renderCountdowns, renderChartCountdown };
}

/** What the journal says about the length of the trades that it proposes. */
export interface TradeEstimate {
  consensus?: { direction?: number; context?: string };
  cards?: readonly {
    side: number;
    idealDuration?: { available?: boolean; minutes?: number; reason?: string };
    entryIssue?: string;
    message?: string;
  }[];
}

/** Shows the estimated length of the proposed trade over the expanded chart. */
export function renderFullscreenTradeEstimate(summary: TradeEstimate | undefined, wanted: boolean): void {
  const output = $('chart-fullscreen-trade-estimate');
  if (!output) return;
  const shown = wanted && $('chart-only-surface')?.dataset.expanded !== undefined;
  output.toggleAttribute('hidden', !shown);
  if (!shown) return;
  const direction = summary?.consensus?.direction;
  const card = direction ? summary?.cards?.find(({ side }) => side === direction) : undefined;
  const duration = card?.idealDuration;
  const minutes = duration?.available && duration.minutes! > 0 ? duration.minutes : undefined;
  const side = card ? (card.side > 0 ? ' LONG' : ' SHORT') : '';
  const known = Number.isFinite(minutes);
  paintText(output, `Durée estimée${side} ${known ? `· ${minutes} min` : 'indisponible'}`);
  const reason = card?.entryIssue || duration?.reason || card?.message || summary?.consensus?.context;
  paintAttribute(output, 'title', reason || 'Aucune idée active sur le graphique.');
}
