import type { MiniChartFeed, MiniChartReading } from '../../feeds/mini/types';
import type { MiniReplayReader } from '../../replay/broker/previews';
import { $ } from '../../shell/lookup';
import { paintAttribute, paintHidden, paintText } from '../../shell/paint';
import type { Settings } from '../../shell/settings';
import { createBasketPanel } from './basket-panel';
import { basketOf, baskets, type MiniPanel, miniPanels } from './baskets';
import { cardMaker } from './card';
import { createPreferences } from './preferences';
import { readReplayCard } from './replay-view';
import { createSelectionNotice } from './selection-notice';
import { line, miniClock } from './source-detail';
import { createUnitPanel, type UnitViews } from './unit-panel';

/** What the dock needs. */
export interface MiniChartsContext {
  settings: Pick<Settings, 'add' | 'save'>;
  createFeed(onChange: () => void): MiniChartFeed;
  /** Each is absent where the window has no such dialog. */
  openIbkr?(): void;
  openFinviz?(): void;
  /** Shows a symbol on the main chart; gives what the trader must be told. */
  selectMainSymbol(symbol: string): Promise<string | undefined>;
  selectMainFrame(key: string): void;
  /** The MNQ candles that the main chart last showed in a unit. */
  readMnqSnapshot(minutes: number): MiniChartReading | undefined;
}

/** Where the main chart stands. */
export interface MainChart {
  /** The root of its contract. */
  activeSymbol?: string;
  replayAt?: number;
  /** Present during an IBKR replay, whose bars then stand in for the feed. */
  replayContext?: MiniReplayReader;
  units?: UnitViews;
}

/** The dock of small charts beside the main one. */
export interface MiniCharts {
  toggle(panel: MiniPanel): void;
  isOpen(): boolean;
  /** What the card of a symbol shows of the live market. */
  read(symbol: string): MiniChartReading | undefined;
  /** Called in every pass of the main chart while a panel is open. */
  follow(main: MainChart): void;
  dispose(): void;
}

/** The main chart moves with every trade; ten more charts at that pace would take its frames. */
const unitPace = 200;

/** Builds the dock, with all its panels closed. */
export function setupMiniCharts(context: MiniChartsContext): MiniCharts {
  const dock = $('chart-mini-dock')!;
  const open = new Set<MiniPanel>();
  let main: MainChart = {};
  let isPaintPending = false;
  let unitTimer: ReturnType<typeof setTimeout> | undefined;

  const feed = context.createFeed(queue);
  const preferences = createPreferences(context.settings, update);
  const notice = createSelectionNotice(queue);
  const makeCard = cardMaker(queue);
  const paintTimeframes = createUnitPanel(preferences, makeCard, context.selectMainFrame);
  const panels = baskets.map(basket =>
    createBasketPanel(basket, {
      preferences,
      makeCard,
      activeSymbol: () => main.activeSymbol,
      read,
      select: symbol => void notice.follow(symbol, () => context.selectMainSymbol(symbol)),
    }),
  );
  const openBaskets = () => panels.filter(({ key }) => open.has(key));
  $('chart-mini-sections')!.append(...panels.map(({ element }) => element));
  $('chart-mini-enable-finviz')!.addEventListener('click', () => void feed.authorizeFinviz());
  $('chart-mini-connect-ibkr')!.addEventListener('click', () => context.openIbkr?.());
  $('chart-mini-finviz-elite')!.addEventListener('click', () => context.openFinviz?.());

  function read(symbol: string): MiniChartReading | undefined {
    const { replayAt, replayContext } = main;
    const choice = preferences.read()[basketOf(symbol)];
    if (replayContext)
      return replayAt === undefined ? undefined : readReplayCard(replayContext, symbol, choice, replayAt);
    const entry = feed.read(symbol);
    if (symbol !== 'MNQ' || replayAt !== undefined || entry?.bars?.length) return entry;
    const snapshot = context.readMnqSnapshot(choice.minutes);
    return snapshot ? { ...snapshot, quote: entry?.quote } : entry;
  }

  function tellFeed(): void {
    const chosen = preferences.read();
    const units = new Map<string, number>();
    const counts = new Map<string, number>();
    for (const { key, symbols } of main.replayContext ? [] : openBaskets())
      for (const symbol of symbols()) {
        units.set(symbol, chosen[key].minutes);
        counts.set(symbol, chosen[key].count);
      }
    feed.use(units, main.replayAt, counts, { extendedHours: chosen.nasdaq.extendedHours });
  }

  function update(): void {
    paintHidden(dock, !open.size);
    for (const key of miniPanels) {
      paintHidden($(`chart-mini-${key}-panel`)!, !open.has(key));
      paintAttribute($(`chart-mini-${key}`)!, 'aria-expanded', String(open.has(key)));
    }
    for (const panel of openBaskets()) panel.update(main.replayAt !== undefined);
    tellFeed();
    queue();
  }

  function queue(): void {
    if (isPaintPending || !open.size) return;
    isPaintPending = true;
    requestAnimationFrame(paint);
  }

  function paint(): void {
    isPaintPending = false;
    const { replayAt, replayContext, units } = main;
    const isReplay = replayAt !== undefined;
    if (units && open.has('timeframes')) paintTimeframes(units, isReplay);
    const shown = openBaskets();
    const status = shown.length && !replayContext ? feed.status() : undefined;
    paintHidden($('chart-mini-enable-finviz')!, !status?.needsFallback || status.permitted);
    paintHidden($('chart-mini-connect-ibkr')!, !context.openIbkr || !status?.ibProblem);
    paintHidden($('chart-mini-finviz-elite')!, !context.openFinviz || !shown.length);
    const warning = line(status?.ibProblem, status?.needsFallback && status.finvizProblem);
    const clock = isReplay && `Replay · ${miniClock(replayAt)} NY`;
    paintText($('chart-mini-status')!, line(notice.text(), clock, warning));
    const waiting = isReplay ? 'En attente de bougies historiques.' : 'En attente de bougies.';
    for (const panel of shown) panel.paint(warning || waiting);
  }

  function follow(next: MainChart): void {
    const before = main;
    // While a contract loads there is none: the cards stay as they are.
    main = { ...next, activeSymbol: next.activeSymbol || before.activeSymbol };
    const isOther =
      main.activeSymbol !== before.activeSymbol ||
      main.replayContext !== before.replayContext ||
      (main.replayAt === undefined) !== (before.replayAt === undefined);
    if (isOther) {
      notice.clear();
      update();
    } else if (main.replayAt !== before.replayAt && !main.replayContext) tellFeed();

    if (main.replayAt !== undefined || main.units?.active !== before.units?.active) queue();
    else if (open.has('timeframes') && !unitTimer)
      unitTimer = setTimeout(() => {
        unitTimer = undefined;
        queue();
      }, unitPace);
  }

  return {
    toggle(key) {
      if (!open.delete(key)) open.add(key);
      update();
      if (!open.has(key)) return;
      paint();
      $('chart-mini-scroll')!.scrollTop = $(`chart-mini-${key}-panel`)!.offsetTop;
      dock.scrollIntoView({ block: 'nearest' });
    },
    isOpen: () => open.size > 0,
    read: symbol => (open.size && main.replayAt === undefined ? read(symbol) : undefined),
    follow,
    dispose: () => feed.dispose(),
  };
}
