import { nothing, render, type TemplateResult } from 'lit-html';
import type { ReactionItem } from '../../calendar-macro/calendar/reaction/reaction-item';
import { createMemo } from '../../chart/chart-input';
import { paintAttribute, paintHidden } from '../../shell/paint';
import type { PublicationCard } from '../chart-economic-alerts';
import { terminalPublicationStamp } from '../model/stamp';
import { bannerCards, bannerHeadline } from './banner-views';
import { type LiveNewsInput, type LiveNewsRow, liveChartNews, liveNewsLifetime } from './live-news';

/** What the banner may show in one pass of the chart. Unchanged lists must be the same objects. */
export interface BannerInput extends Omit<LiveNewsInput, 'dismissed'> {
  enabled?: boolean;
  newsEnabled?: boolean;
  publications?: readonly PublicationCard[];
  top?: number;
  replay?: boolean;
}

/** What the banner does outside itself. */
export interface BannerCallbacks {
  redraw(): void;
  open(item: ReactionItem): void;
  openPublication(card: PublicationCard): void;
  clock?(): number;
}

/** The banner above the candles. */
export interface ChartLiveNews {
  /** Shows what is due; gives the height that the chart must leave free. */
  update(input: BannerInput): number;
  /**
   * Puts its right edge so many pixels from that of the chart, and its left edge likewise. `below` is the height of the
   * strips under the candles, beside which it stands where the styles say so.
   */
  position(place: { right: number; left?: number; below: number }): void;
  hide(): void;
  dispose(): void;
}

const mostDismissed = 200;
const gap = 7;
const kinds = {
  news: { label: 'Nouvelles · impact estimé sur le Nasdaq-100', height: 62 },
  'economic-alert': {
    label: 'Alertes économiques · publication, consensus, précédent et résultat',
    height: 96,
  },
};

/** Connects the banner: the cards of the trader's reminders, else the fresh news one at a time. */
export function setupChartLiveNews(
  root: HTMLElement,
  { redraw, open, openPublication, clock = Date.now }: BannerCallbacks,
): ChartLiveNews {
  const memo = createMemo();
  let dismissed: ReadonlySet<string> = new Set();
  /** The row to which the trader has walked. */
  let chosen: string | undefined;
  let last = { replay: false, now: -Infinity };
  /** The room that it takes from the candles, with what it says. */
  let drawn = { signature: '', room: 0 };
  let place = '';
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isDisposed = false;

  function hide(): number {
    clearTimeout(timer);
    if (!root.hidden) render(nothing, root);
    paintHidden(root, true);
    drawn = { signature: '', room: 0 };
    return 0;
  }

  /** Another width wraps the headline elsewhere, and the position's row takes some of the height. */
  const measureAgain = () => {
    drawn.signature &&= 'resized';
  };
  addEventListener('resize', measureAgain);

  function dismiss(keys: readonly string[]): void {
    dismissed = new Set([...dismissed, ...keys].slice(-mostDismissed));
    chosen = undefined;
    hide();
    redraw();
  }

  /** Its height is measured only here: that makes the browser lay out the page. */
  function draw(
    kind: keyof typeof kinds,
    look: Record<string, string>,
    content: TemplateResult,
    signature: string,
    wakeIn?: number,
  ): void {
    paintHidden(root, false);
    for (const [name, value] of Object.entries({ kind, ...look }))
      paintAttribute(root, `data-${name}`, value);
    paintAttribute(root, 'aria-label', kinds[kind].label);
    render(content, root);
    const height = root.offsetHeight || kinds[kind].height;
    // Where the candles have no room to give, the styles put it beside what stands under them.
    const isLow = getComputedStyle(root).getPropertyValue('--under-candles') !== '';
    drawn = { signature, room: isLow ? 0 : height + gap };
    root.parentElement?.style.setProperty('--news-banner-room', `${drawn.room}px`);
    clearTimeout(timer);
    if (wakeIn === undefined) return;
    timer = setTimeout(
      () => {
        drawn.signature = '';
        redraw();
      },
      Math.max(1, wakeIn),
    );
  }

  function showCards(cards: readonly PublicationCard[], now: number): void {
    const signature = JSON.stringify(
      cards.map(({ key, status, consensus, previous, meta }) => [key, status, consensus, previous, meta]),
    );
    if (signature === drawn.signature) return;
    const phase = cards.every(({ published }) => published) ? 'released' : 'pending';
    const content = bannerCards(cards, openPublication, () => dismiss(cards.map(({ key }) => key)));
    draw(
      'economic-alert',
      { tone: 'neutral', phase },
      content,
      signature,
      Math.min(1000, ...cards.map(({ expiresAt }) => expiresAt - now)),
    );
  }

  function showHeadline(rows: readonly LiveNewsRow[], replay: boolean): void {
    if (!rows.some(({ key }) => key === chosen)) chosen = undefined;
    const inTime = rows.toSorted((a, b) => a.time - b.time);
    const place = inTime.findIndex(({ key }) => key === (chosen ?? rows[0].key));
    const [older, row, newer] = [inTime[place - 1], inTime[place], inTime[place + 1]];
    const signature = [
      row.key,
      row.title,
      row.source,
      row.releaseValues?.forecast,
      row.tone,
      row.importance.reasons,
      older?.key,
      newer?.key,
    ].join();
    if (signature === drawn.signature) return;
    const walk = (to: LiveNewsRow | undefined) =>
      to &&
      (() => {
        chosen = to.key;
        showHeadline(rows, replay);
        redraw();
      });
    const content = bannerHeadline(row, {
      open: details =>
        open({
          ...row,
          details,
          rating: row.importance,
          bucket: row.tone,
          stamp: terminalPublicationStamp(row),
        }),
      older: walk(older),
      newer: walk(newer),
      dismiss: () => dismiss([row.key]),
    });
    draw(
      'news',
      { tone: row.tone, phase: '' },
      content,
      signature,
      replay ? undefined : row.time + liveNewsLifetime - clock() + 50,
    );
  }

  function freshRows(input: BannerInput, now: number): LiveNewsRow[] {
    const { headlines, economy, earnings, weights, providers, minimum, levels } = input;
    const inputs = [
      headlines,
      economy,
      earnings,
      weights,
      providers,
      minimum,
      levels,
      dismissed,
      Math.floor(now / 1000),
    ];
    return memo('rows', inputs, () => liveChartNews({ ...input, now, dismissed })).filter(
      ({ time }) => now - time < liveNewsLifetime,
    );
  }

  return {
    update(input) {
      const {
        enabled = true,
        newsEnabled = true,
        publications = [],
        top = gap,
        replay = false,
        now = clock(),
      } = input;
      if (replay !== last.replay || (replay && now < last.now)) {
        dismissed = new Set();
        chosen = undefined;
        hide();
      }
      last = { replay, now };
      if (isDisposed || !enabled) return hide();
      if (root.style.top !== `${top}px`) {
        root.style.top = `${top}px`;
        measureAgain();
      }
      const cards = publications.filter(
        ({ startsAt, expiresAt, key }) =>
          !replay && startsAt <= now && now < expiresAt && !dismissed.has(key),
      );
      const rows = newsEnabled && !cards.length ? freshRows(input, now) : [];
      if (cards.length) showCards(cards, now);
      else if (rows.length) showHeadline(rows, replay);
      else {
        chosen = undefined;
        return hide();
      }
      return drawn.room && top + drawn.room;
    },
    position({ right, left = 8, below }) {
      const wanted = { left, '--price-axis': Math.max(8, Math.round(right)), '--strips': below };
      const signature = Object.values(wanted).join();
      if (signature === place) return;
      place = signature;
      for (const [name, pixels] of Object.entries(wanted)) root.style.setProperty(name, `${pixels}px`);
    },
    hide,
    dispose() {
      isDisposed = true;
      removeEventListener('resize', measureAgain);
      hide();
    },
  };
}
