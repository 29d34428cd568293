/*
 * Ties the slider, the buttons and the status line under the chart to the navigation state and to
 * the sources of older bars. Each drawing pass calls the returned function, which works out a new
 * track, writes the chosen end and future view back into the given moment, and then paints the
 * controls. The listeners are connected once and read the track and moment that the latest pass
 * left, so before the first pass most of them do nothing. They change the navigation or ask a feed
 * for bars, and the result shows in a later pass.
 */
import { chartFeedNames } from '../../feeds/feed-names';
import type { LiveMarketState, MarketState } from '../../feeds/types';
import { candleBounds, dateText, newYorkDate } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { moment, quoteDateTime } from '../../shell/formats';
import { $ } from '../../shell/lookup';
import { paint, paintAttribute, paintDisabled, paintHidden, paintText } from '../../shell/paint';
import { chartBars } from '../chart-data';
import type { ChartMoment } from '../chart-input';
import { canLoadArchive } from './history-archive';
import { depthText, historyText } from './history-status';
import {
  type ChartNavigation,
  followSlider,
  futureView,
  type NavigationTrack,
  navigationModel,
  nextEvent,
  stepFuture,
  type UpcomingEvent,
} from './navigation';
import { onSlide } from './navigation-bar-slide';

const dayFrame = { key: '1d' };
const keySteps: Record<string, number> = { ArrowRight: 1, ArrowUp: 1, ArrowLeft: -1, ArrowDown: -1 };

/**
 * A date without a time is parsed as midnight UTC. Formatting it in UTC, too, keeps the day; New
 * York time would show the day before.
 */
const scheduleDate = moment({
  weekday: 'long',
  day: 'numeric',
  month: 'long',
  year: 'numeric',
  timeZone: 'UTC',
});

/** What the relay feeds can bring beyond the loaded bars. */
export interface RelayHistory {
  /** Reads one more page of older bars of a unit; ends when they are there or can't be had. */
  extend(state: LiveMarketState, key: string): Promise<void>;
  /** The older bars that were read of a unit. */
  bars(state: LiveMarketState, key: string): readonly Bar[];
  /** Opens the deep history of a unit, where the feed has one. */
  open?(state: LiveMarketState, key: string): void;
  /** Asks the trader for access to the provider that fills missing days. */
  allowFallback?(state: LiveMarketState): void;
}

/** The coming earnings releases. */
export interface EarningsDays {
  upcoming(now: number, today: string): readonly UpcomingEvent[];
  /** Shows the whole calendar, where this window can. */
  readonly open?: () => void;
}

/** What the navigation under the chart needs. Features that may not be built answer nothing. */
export interface NavigationBarContext {
  navigation: ChartNavigation;
  loadArchive(key: string): void;
  recenterLadder(): void;
  /**
   * Asked for anew at each use, so it may be absent at one time and there at another.
   */
  relayHistory(): RelayHistory | undefined;
  earnings(): EarningsDays | undefined;
  /** What a replay says of its days, weeks or months when so many are shown. */
  replayStatus?(count: number, followsLast: boolean): string | undefined;
}

const isReplay = (market: MarketState | undefined) => market?.replayTime !== undefined;
/**
 * A guard for the compiler as well: behind it the market may be handed to functions that need a
 * live state.
 */
const isLive = (market: MarketState | undefined): market is LiveMarketState =>
  market !== undefined && !isReplay(market);

/** Connects the slider, its buttons and the status line under the chart. Gives back what redraws them in each pass. */
export function createNavigationBar(context: NavigationBarContext): (moment: ChartMoment) => void {
  const { navigation } = context;
  const slider = $<HTMLInputElement>('chart-history')!;
  const older = $<HTMLButtonElement>('chart-history-older')!;
  const deepest = $<HTMLButtonElement>('chart-history-max')!;
  const next = $<HTMLButtonElement>('chart-history-next')!;
  const live = $<HTMLButtonElement>('chart-history-live')!;
  const permission = $<HTMLButtonElement>('chart-finviz-history-permission')!;
  const status = $('chart-history-status')!;
  let track: NavigationTrack | undefined;
  let shown: ChartMoment | undefined;

  /** Runs an action of the relay feeds on the live market. */
  const onRelay = (run: (relay: RelayHistory, state: LiveMarketState, key: string) => void) => {
    // Without a relay, before the first pass or in a replay the action is dropped silently, so the
    // listeners need no checks of their own.
    const relay = context.relayHistory();
    if (relay && shown && isLive(shown.market)) run(relay, shown.market, shown.unitKey);
  };

  onSlide(slider, value => {
    if (!track || !shown) return;
    followSlider(navigation, track, value);
    // Near the left end older bars are fetched before the trader runs out of them. With 200 bars
    // shown that means positions below 60, with 20 shown those below 20.
    const isFirst = value < Math.min(60, shown.barCount);
    // Read after `followSlider`, which may have changed it. While the chart follows the newest bar
    // nothing is fetched, however short the slider is.
    if (navigation.chartEndTime !== undefined && isFirst)
      onRelay((relay, state, key) => relay.extend(state, key));
  });
  slider.addEventListener('keydown', event => {
    const days = keySteps[event.key];
    // Arrow keys are taken over only while a coming date is shown. Elsewhere the slider's own key
    // handling goes on and arrives as an `input` event.
    if (!days || !track?.chartFutureDate) return;
    event.preventDefault();
    stepFuture(navigation, track, days);
  });
  live.addEventListener('click', () => {
    navigation.toLive();
    context.recenterLadder();
  });
  older.addEventListener('click', () => onRelay((relay, state, key) => relay.extend(state, key)));
  permission.addEventListener('click', () => onRelay((relay, state) => relay.allowFallback?.(state)));
  next.addEventListener('click', () => {
    // With a next event the chart goes to its date. The calendar opens only when there is no
    // schedule at all; at the last event of a schedule the click does nothing.
    const event = track && nextEvent(track);
    if (event) navigation.toDate(event.date);
    else if (!track?.futureSchedule) context.earnings()?.open?.();
  });
  deepest.addEventListener('click', () => {
    if (!shown || !isLive(shown.market)) return;
    // This feed's history is read by the archive loader, that of the others by their relay.
    if (shown.market.feedProvider === 'zirivez') context.loadArchive(shown.unitKey);
    else onRelay((relay, state, key) => relay.open?.(state, key));
  });

  function paintButtons({ market, source, unit, unitKey }: ChartMoment, isShort: boolean): void {
    const state = isLive(market) ? market : undefined;
    const isRelayed = state !== undefined && state.feedProvider !== 'zirivez';
    // A unit without minutes, or with less than one, counts as 0 or a fraction here and gets no
    // paging through the relay.
    const isLong = (unit?.minutes ?? 0) >= 1;
    const relay = context.relayHistory();
    const { brokerOlderHistory: paging, brokerDailyHistory: daily } = source;

    paintDisabled(live, navigation.chartEndTime === undefined && !navigation.chartFutureDate);
    // The button needs somewhere to lead: a schedule of events or a calendar that this window can
    // open.
    const leads = track?.futureSchedule ?? context.earnings()?.open;
    const hasNone = isReplay(market) || Boolean(state?.contract?.kind);
    next.toggleAttribute('data-awaited', !hasNone);
    paintHidden(next, hasNone || !leads);
    paintDisabled(next, Boolean(track?.chartFutureDate && !nextEvent(track)));
    paint(next, track?.futureSchedule ? 'Prochains résultats' : 'Calendrier des résultats');
    paintHidden(deepest, state?.feedProvider === 'rithmic');
    // Reads the same rule that the loader checks before it asks, so the button is off during a
    // load and after a success, and on again after a failure.
    deepest.disabled =
      !state?.contract || (isRelayed ? !isLong || !relay?.open : !canLoadArchive(unitKey, source));
    paintHidden(older, !isRelayed || !isLong || !relay);
    // Older bars are paged only once something is there to page back from: a connection, a loaded
    // history or at least one daily bar.
    const hasBars = state?.feedConnected || state?.historyLoaded || daily?.bars?.length;
    paintDisabled(older, Boolean(!hasBars || paging?.pending || paging?.complete || daily?.pending));
    // Access is asked for only while the view has fewer bars than wanted; a full view has nothing
    // to fill.
    paintHidden(permission, !(isShort && source.finvizDailyHistory?.permission));
  }

  return function renderChartHistory(moment) {
    const { source, now, market, barCount } = moment;
    const today = dateText(newYorkDate(now));
    // A replay gets no coming events: they are reckoned from `now`, not from the replayed time.
    const events = isReplay(market) ? undefined : context.earnings()?.upcoming(now, today);
    // Kept for the listeners, which run between passes.
    shown = moment;
    track = navigationModel(source, navigation, now, events);
    navigation.settle(track);
    const { chartEndTime, chartFutureDate, maximum, position, count } = track;
    // The moment belongs to the caller: these two fields are how the rest of the pass learns what
    // the navigation chose.
    moment.endTime = chartEndTime;
    moment.future = futureView(track);

    // A coming date goes before a past end. Without loaded bars an end says nothing, so the text
    // stays empty.
    const viewed = chartFutureDate
      ? `Résultats à venir · ${scheduleDate(Date.parse(chartFutureDate))} (NY)`
      : chartEndTime !== undefined && count
        ? `Affichage jusqu’au ${quoteDateTime(chartEndTime)} NY`
        : '';
    // The maximum goes first, since a slider clamps its value to it: moving from 100 to 300 with
    // position 250, the other order would leave it at 100. Setting the value from code fires no
    // `input` event, so a pass doesn't set off `onSlide`.
    if (slider.max !== String(maximum)) slider.max = String(maximum);
    if (slider.value !== String(position)) slider.value = String(position);
    paintDisabled(slider, maximum === 0);
    paintAttribute(slider, 'data-future', String(Boolean(chartFutureDate)));
    paintAttribute(slider, 'aria-valuetext', viewed || 'Dernière bougie');

    const visible = chartBars(source, barCount, chartEndTime);
    paintButtons(moment, visible.length < barCount);
    // One object serves both status functions. Without a live market the feed is called "Replay",
    // also when there is no market at all.
    const facts = {
      source,
      visible,
      wanted: barCount,
      loaded: count,
      contractName: market?.contract?.name ?? '',
      feed: isLive(market) ? chartFeedNames[market.feedProvider] : 'Replay',
      // The daily frame is fixed whatever unit is shown, because `historyText` needs bounds only
      // to look for gaps between daily bars.
      bounds: (bar: (typeof visible)[number]) => candleBounds(dayFrame, bar),
    };
    const replayed = context.replayStatus?.(visible.length, chartEndTime === undefined);
    // Empty parts drop out together with their separator, and with none left the line is hidden.
    const text = [viewed, replayed, historyText(facts), depthText(facts)].filter(Boolean).join(' · ');
    paintText(status, text);
    paintHidden(status, !text);
  };
}
