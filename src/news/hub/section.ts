/*
 * Draws the market news section: two select boxes for category and source, a short list of the
 * best rows, a longer one of the others, and a status line. The chosen filter is the only state
 * held here; rows, weights and provider names are read afresh at each draw. During a replay its
 * rows and its clock take the place of the live ones.
 */
import { render } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { endpoints } from '../../shell/endpoints';
import { timeFormat } from '../../shell/formats';
import { paintHidden, paintText } from '../../shell/paint';
import { rankIbkrHeadlines } from '../ranking/rank';
import type { ReplayNewsView } from '../replay/replay-news';
import { newsSites } from '../sources/sites';
import type { RankedArticle } from '../types';
import { joined } from '../views/joined';
import { fillChoices } from '../views/options';
import { isFromSource, type NewsFilter, sectionRows, sourceChoices, withSource } from './filters';
import { headlineRow } from './headline-row';
import type { NewsHub } from './hub';

/** What the section reads beside the hub. */
export interface SectionParts {
  providers(): Readonly<Record<string, string>>;
  /** How the live sources stand. */
  status(): string;
  /** During a replay its time and its news. */
  readReplay(): (ReplayNewsView & { now: number }) | undefined;
  onScopeChange(): void;
}

const nothingPasses =
  'Aucune manchette pour ces filtres. Essaie « Toutes les nouvelles » et « Toutes les sources ».';
const widgetQuery = new URLSearchParams({
  wtype: 'NEWS',
  mode: 'Dark',
  container: 'financialjuice-news-widget',
  width: '500px',
  height: '600px',
  backC: '111923',
  fontC: 'dbe5f0',
  preview: 'true',
  affurl: '',
});

/** Nothing is asked of the widget's site before the trader opens it. */
function connectWidget(widget: HTMLElement): void {
  const frame = widget.querySelector('iframe')!;
  frame.dataset.src = `${endpoints.financialJuice.url}/widgets/headlines.aspx?${widgetQuery}`;
  function load(): void {
    // Not before: an empty frame has this page's origin.
    frame.sandbox.add('allow-scripts', 'allow-same-origin');
    // The sandbox permissions must be set before this assignment, as a change to them takes effect
    // only when the frame next navigates.
    frame.src = frame.dataset.src!;
  }
  // Once is enough: closing and reopening the widget does not load it again.
  widget.addEventListener('toggle', load, { once: true });
}

/** The lists of the section "Sources et manchettes des marchés" with their two filters. */
export function createNewsSection(section: HTMLDetailsElement, hub: NewsHub, parts: SectionParts) {
  const find = <Kind extends HTMLElement = HTMLElement>(name: string) =>
    section.querySelector<Kind>(`[data-${name}]`)!;
  const category = find<HTMLSelectElement>('news-category');
  const source = find<HTMLSelectElement>('news-source');
  const googleFinance = find<HTMLAnchorElement>('google-finance-link');
  let filter: NewsFilter = { category: 'ndx-top10', source: '' };

  function drawList(list: HTMLElement, rows: readonly RankedArticle[], now: number): void {
    paintHidden(list, !rows.length);
    // The key ties a list item to its story, so that lit moves existing items when the order
    // changes instead of rewriting them in place.
    const keyOf = ({ provider, id, headline }: RankedArticle) => `${provider}:${id}:${headline}`;
    render(
      repeat(rows, keyOf, row => headlineRow(row, now, parts.providers(), hub.weights())),
      list,
    );
  }

  function draw(): void {
    if (!section.open) return;
    const choices = sourceChoices(parts.providers());
    // A relay provider can vanish from the choices while it is selected; the filter then widens to
    // all of IBKR. Going through withSource also gives back a category borrowed for social posts.
    if (!choices.some(([value]) => value === filter.source)) filter = withSource(filter, 'ibkr');
    fillChoices(source, choices);
    if (source.value !== filter.source) source.value = filter.source;
    if (category.value !== filter.category) category.value = filter.category;
    paintHidden(googleFinance, filter.source !== 'Google Finance');

    const replay = parts.readReplay();
    section.toggleAttribute('data-replay-news', Boolean(replay));
    const now = replay?.now ?? Date.now();
    const all = replay ? rankIbkrHeadlines(replay.rows, now, hub.weights()) : hub.ranked(now);
    const ofSource = () =>
      (replay?.rows ?? hub.merged()).filter(isFromSource(filter.source, parts.providers()));
    // A chosen source is filtered before ranking, because ranking keeps one copy of a story. If BZ
    // and Finviz carry the same headline and Finviz's copy wins in the full list, choosing BZ must
    // still show its own.
    const { top, rest } = sectionRows(
      filter.source ? rankIbkrHeadlines(ofSource(), now, hub.weights()) : all,
      filter.category,
      hub.weights(),
    );
    drawList(find('news-top'), top, now);
    drawList(find('news-rest'), rest, now);
    paintHidden(find('news-top').parentElement!, !top.length);
    // The filters are blamed only when there are ranked rows and none passes. With no rows at all,
    // the replay or the sources explain themselves. An empty top list means an empty rest too,
    // since the rest begins after the fifth row.
    const said = !top.length && all.length ? nothingPasses : (replay?.message ?? parts.status());
    paintText(find('news-status'), joined([replay && `Replay · ${timeFormat(now)} NY`, said]));
  }

  // May be called while the section is closed: draw then returns at once and the filter waits for
  // the next one. Drawing comes before the notice, so a listener finds the filter already
  // corrected.
  function choose(chosen: NewsFilter): void {
    filter = chosen;
    draw();
    parts.onScopeChange();
  }

  googleFinance.href = newsSites.googleFinance;
  find<HTMLAnchorElement>('financialjuice-link').href = newsSites.financialJuice;
  connectWidget(find('financialjuice-widget'));
  // Builds the filter without the switched mark, so a category picked by hand stays when the
  // source changes later.
  category.addEventListener('change', () => choose({ category: category.value, source: filter.source }));
  source.addEventListener('change', () => choose(withSource(filter, source.value)));
  return { draw, choose, filter: () => filter };
}
