/*
 * Draws the lane's squares from ranked anchors. `drawNewsMarkers` gathers anchors that lie too
 * close together, and `square` turns each group into one button led by its best rank. The button's
 * tooltip and the item opened by a click cover the whole group, so a merged story stays within
 * reach.
 */
import { html, nothing, render } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import type { ReactionItem } from '../../calendar-macro/calendar/reaction/reaction-item';
import { moment } from '../../shell/formats';
import { newsToneLabels } from '../article/tone';
import { terminalPublicationStamp } from '../model/stamp';
import { newsImportance } from '../ranking/importance';
import { joined } from '../views/joined';
import type { ChartNewsAnchor } from './anchors';
import { chartNewsLevel } from './settings';

const dateAndTime = moment({ dateStyle: 'medium', timeStyle: 'medium' });

/**
 * `total` counts the anchors, not the squares, so ranks read the same after grouping: the third of
 * eight is always #3/8.
 */
function labelOf(anchor: ChartNewsAnchor, total: number): string {
  const { stars, label } = newsImportance(anchor);
  const facts = joined([
    `#${anchor.rank}/${total}`,
    newsToneLabels[anchor.tone],
    `importance estimée ${label} ${stars}/5`,
    anchor.dateOnly
      ? `${anchor.articleDate ?? anchor.date} · heure non fournie`
      : `${dateAndTime(anchor.time)} NY`,
    anchor.source,
    anchor.timeBasis === 'first-seen' && 'première collecte, heure de publication inconnue',
  ]);
  return `${facts}\n${anchor.title}`;
}

const told = (anchor: ChartNewsAnchor) => ({
  ...anchor,
  stamp: terminalPublicationStamp(anchor),
  bucket: anchor.tone,
  rating: newsImportance(anchor),
});

/**
 * The lead gives the position, tone and level; a click passes the whole group on as related news.
 */
function square(group: readonly ChartNewsAnchor[], total: number, open: (item: ReactionItem) => void) {
  const [lead] = group;
  const labels = group.map(anchor => labelOf(anchor, total));
  const show = () =>
    open({
      ...told(lead),
      title: `Nouvelle #${lead.rank}/${total} · ${lead.title}`,
      details: group.map(({ summary }, at) => joined([labels[at], summary], '\n')).join('\n\n'),
      relatedNews: group.map(told),
    });
  const others = group.length - 1;
  // A lead of rank 2 with three others reads "N2 +3"; alone it reads "N2".
  const shown = `N${lead.rank}${others ? ` +${others}` : ''}`;
  // A group can span several candles, since it is formed by distance in pixels.
  const place = group.every(({ index }) => index === lead.index)
    ? 'sur cette bougie'
    : 'autour de cette bougie';
  return html`<button type="button" style="left:${lead.x}px" data-tone=${lead.tone}
    data-level=${chartNewsLevel(lead.importance)} title=${labels.join('\n\n')}
    aria-label=${joined([shown, labels[0], others && `${group.length} nouvelles ${place}`])}
    @click=${show}>N${lead.rank}${others ? html` <small>+${others}</small>` : nothing}</button>`;
}

/** Squares closer than this would cover each other. */
const leastDistance = 24;

/**
 * Draws one square for each candle with news, the best ranked first; news whose square would be covered join the one that
 * covers it. While they are unchanged, the squares stay as they are.
 */
export function drawNewsMarkers(
  root: HTMLElement,
  anchors: readonly ChartNewsAnchor[],
  open: (item: ReactionItem) => void,
): void {
  const groups: ChartNewsAnchor[][] = [];
  for (const anchor of anchors.toSorted((first, second) => first.rank - second.rank)) {
    // Distance is measured to the lead, not to the nearest member. With a lead at 100, an anchor
    // at 120 joins it, but one at 130 starts its own group although it is 10 from the second.
    const near = groups.find(([lead]) => Math.abs(lead.x - anchor.x) < leastDistance);
    if (near) near.push(anchor);
    else groups.push([anchor]);
  }
  // Keying by the lead lets lit keep a group's button when other groups come or go.
  render(
    repeat(
      groups,
      ([lead]) => lead.key,
      group => square(group, anchors.length, open),
    ),
    root,
  );
}
