import { drawSessionChart, type SessionChartOptions } from '../../../chart/quick-views/session-chart';
import type { MarketState } from '../../../feeds/types';
import type { Bar } from '../../../market-time/types';
import { $ } from '../../../shell/lookup';
import { paintText } from '../../../shell/paint';
import { moveAside } from '../../../shell/windows/move-aside';
import { drawNewsReaction, type MinuteWindowReader } from './draw-news-reaction';
import { drawReleaseReaction } from './draw-release-reaction';
import { allowSeconds, fillHorizons } from './durations';
import type { BarSource, HistoryReader } from './minute-history';
import { newsHeadline, type ReactionItem, releaseHeadline } from './reaction-item';

/** How the reaction to an item is shown. */
export interface ReactionOptions {
  /** Minutes after the publication; 30 without a choice. */
  duration?: number;
  source?: BarSource | 'auto';
  /** "news" for a news item, absent for an economic release. */
  view?: 'news';
  /** The page in which the dialog appears. */
  windowDocument?: Document;
  /** Gets the focus back when the dialog closes. */
  trigger?: HTMLElement;
}

/** What the reaction chart reads. */
export interface ReactionCallbacks {
  market(): MarketState | undefined;
  history: HistoryReader;
  /** Minutes of the NQ archive, for news. */
  readMinuteWindow: MinuteWindowReader;
}

/** One drawing of the dialog, as the two views see it. */
export interface ReactionDrawing extends ReactionCallbacks {
  item: ReactionItem;
  duration: number;
  source: BarSource | 'auto';
  /** Ends when another drawing begins or the dialog closes. */
  signal: AbortSignal;
  status(text: string): void;
  impact(text: string): void;
  /** Draws candles, or takes the chart away. */
  chart(
    bars: readonly Bar[] | undefined,
    options?: SessionChartOptions & { tickSize?: number; caption?: string },
  ): void;
  canvas: HTMLCanvasElement;
}

const defaultDuration = 30;
const defaultTick = 0.25;

/** Connects the dialog with the market's reaction to a release or a news item. Returns what opens it. */
export function setupEconomicEventChart(
  callbacks: ReactionCallbacks,
): (item: ReactionItem, options?: ReactionOptions) => void {
  const dialog = $<HTMLDialogElement>('economic-event-chart-dialog')!;
  const find = <Kind extends HTMLElement>(name: string) =>
    dialog.querySelector<Kind>(`#economic-event-${name}`)!;
  const duration = find<HTMLSelectElement>('chart-duration');
  const caption = find('chart-caption');
  const metrics = find('news-metrics');
  const related = find<HTMLSelectElement>('related');
  const link = find<HTMLAnchorElement>('link');

  let canvas = find<HTMLCanvasElement>('chart-canvas');
  let item: ReactionItem | undefined;
  let options: ReactionOptions = {};
  let drawing = new AbortController();
  /** Draws the chart in force again. */
  let redraw = () => {};
  /** Brings the dialog home from the page of another window. */
  let comeHome: (() => void) | undefined;

  function show(element: HTMLElement, text: string): void {
    paintText(element, text);
    element.hidden = !text;
  }

  function writeHeadline(): void {
    const isNews = options.view === 'news';
    const { meta, text, link: address } = isNews ? newsHeadline(item!) : releaseHeadline(item!);
    find('chart-title').textContent = item!.title;
    show(find('news-meta'), meta);
    show(find('chart-values'), text);
    link.hidden = !address;
    if (address) link.href = address;
    else link.removeAttribute('href');
  }

  const chart: ReactionDrawing['chart'] = (
    bars,
    { tickSize = defaultTick, caption: text = '', ...drawn } = {},
  ) => {
    canvas.hidden = !bars;
    show(caption, bars ? text : '');
    redraw = () => bars && drawSessionChart(canvas, bars, tickSize, drawn);
    redraw();
  };

  function draw(): void {
    drawing.abort();
    drawing = new AbortController();
    const { signal } = drawing;
    const write = (element: HTMLElement) => (text: string) => {
      if (!signal.aborted) show(element, text);
    };
    chart(undefined);
    metrics.hidden = true;
    const current: ReactionDrawing = {
      ...callbacks,
      item: item!,
      duration: Number(duration.value),
      source: options.source ?? 'auto',
      signal,
      status: write(find('chart-status')),
      impact: write(find('impact')),
      chart,
      canvas,
    };
    current.impact('');
    duration.disabled = false;
    if (options.view === 'news') duration.disabled = !drawNewsReaction(current, metrics);
    else void drawReleaseReaction(current);
  }

  const sizes = new ResizeObserver(() => redraw());

  /** A canvas that has been drawn in a window crashes the browser when it is drawn again after that window has gone. */
  function renewCanvas(): void {
    const next = canvas.cloneNode() as HTMLCanvasElement;
    canvas.replaceWith(next);
    canvas = next;
  }

  function reset(): void {
    drawing.abort();
    redraw = () => {};
    sizes.disconnect();
    comeHome?.();
    comeHome = undefined;
  }

  function moveTo(page: Document): void {
    if (dialog.ownerDocument === page) return;
    if (dialog.open) dialog.close();
    reset();
    if (dialog.ownerDocument === page) return;
    const opened = page.defaultView!;
    const bringBack = moveAside(dialog, moved => page.body.append(moved));
    const leave = () => {
      if (dialog.open) dialog.close();
      reset();
    };
    opened.addEventListener('pagehide', leave, { once: true });
    renewCanvas();
    comeHome = () => {
      opened.removeEventListener('pagehide', leave);
      bringBack();
      renewCanvas();
    };
  }

  function offerRelated(): void {
    const news = item?.relatedNews ?? [];
    related.replaceChildren(
      ...news.map(({ rank, title }, index) => new Option(`#${rank} · ${title}`, String(index))),
    );
    related.hidden = news.length < 2;
  }

  fillHorizons(duration, defaultDuration);
  duration.addEventListener('change', draw);
  related.addEventListener('change', () => {
    const news = item?.relatedNews;
    const chosen = news?.[Number(related.value)];
    if (!chosen) return;
    const { importance = 0, source = '', title } = chosen;
    item = {
      ...chosen,
      relatedNews: news,
      details: `Importance estimée : ${importance}/100 · ${source}\n${title}`,
    };
    writeHeadline();
    draw();
  });
  dialog.addEventListener('close', () => {
    const { trigger } = options;
    reset();
    options = {};
    if (trigger?.isConnected) trigger.focus({ preventScroll: true });
  });

  return (opened, chosen = {}) => {
    moveTo(chosen.windowDocument ?? document);
    item = opened;
    options = chosen;
    dialog.dataset.view = chosen.view ?? 'calendar';
    offerRelated();
    duration.value = String(chosen.duration ?? defaultDuration);
    allowSeconds(duration, chosen.view !== 'news');
    writeHeadline();
    if (!dialog.open) dialog.showModal();
    sizes.observe(canvas);
    draw();
  };
}
