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

function square(group: readonly ChartNewsAnchor[], total: number, open: (item: ReactionItem) => void) {
  const [lead] = group;
  const labels = group.map(anchor => labelOf(anchor, total));
  const show = () =>
    open({
      ...told(lead),
      title: `Nouvelle #${lead.rank}/${total} · ${lead.title}`,
      details: group.map(({ summary }, place) => joined([labels[place], summary], '\n')).join('\n\n'),
      relatedNews: group.map(told),
    });
  const others = group.length - 1;
  // Where squares overlap, the better one lies on top.
  return html`<button type="button" style="left:${lead.x}px;z-index:${total - lead.rank + 1}" data-tone=${lead.tone}
    data-level=${chartNewsLevel(lead.importance)} title=${labels.join('\n\n')}
    aria-label=${joined([labels[0], others && `${group.length} nouvelles sur cette bougie`])}
    @click=${show}>N${lead.rank}${others ? html`<small>+${others}</small>` : nothing}</button>`;
}

/** Draws one square for each candle with news; while they are unchanged, the squares stay as they are. */
export function drawNewsMarkers(
  root: HTMLElement,
  anchors: readonly ChartNewsAnchor[],
  open: (item: ReactionItem) => void,
): void {
  const candles = new Map<number, ChartNewsAnchor[]>();
  for (const anchor of anchors)
    candles.get(anchor.index)?.push(anchor) ?? candles.set(anchor.index, [anchor]);
  render(
    repeat(
      candles.values(),
      ([lead]) => lead.key,
      group => square(group, anchors.length, open),
    ),
    root,
  );
}
