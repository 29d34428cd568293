/*
 * Splits the rows by tone and renders each group with lit-html as a list of foldable articles, the
 * first five in view and the rest behind one more fold. `draw` keeps the latest rows in `shown`,
 * and opening or closing a fold changes `unfolded` and draws those same rows again. Because the
 * open state lives in that set and not in the DOM, it survives new rows.
 */
import { html, nothing, render, type TemplateResult } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { safeNewsLink } from '../../calendar-macro/calendar/links';
import { economicValuesLabel } from '../../calendar-macro/calendar/values';
import { bylineOf, byTone, type JournalNewsRow } from '../../news/model/journal-news';
import { newsReleaseStamp } from '../../news/model/stamp';
import { newsSourcePriority } from '../../news/ranking/importance';
import type { NewsTone } from '../../news/types';
import { newsTones, ratingChip, toneChip } from '../../news/views/chips';
import { joined } from '../../news/views/joined';
import { decimal } from '../../shell/formats';
import { paintText } from '../../shell/paint';

const polarity = decimal({ minimumFractionDigits: 3, maximumFractionDigits: 3 });

/** The articles of a column before its fold. */
export const visibleNewsLimit = 5;

const labels = { bull: 'Haussier', bear: 'Baissier', neutral: 'Neutre' };

/**
 * Names an article both for `repeat` and for its fold. The headline stands in for an empty id, so
 * a changed headline then makes it another article. The colon keeps these keys apart from the bare
 * tones that name the folds of the further news.
 */
const keyOf = ({ provider, id, headline }: JournalNewsRow) => `${provider}:${id || headline}`;

function articleBody(row: JournalNewsRow): TemplateResult {
  const { releaseValues, rating, sentimentPolarity } = row;
  const reception = row.sourceRealtime
    ? 'connexion SSE active'
    : 'mode de réception non confirmé en direct pour ce relevé';
  // A part that doesn't apply leaves a falsy entry here, which the template below turns into
  // nothing instead of an empty paragraph.
  const lines = [
    joined([bylineOf(row), newsReleaseStamp(row).text, row.symbols.join(', ')]),
    releaseValues && joined(['Publication économique', row.currency, economicValuesLabel(releaseValues)]),
    newsSourcePriority(row) === 2 && `Publication macro prioritaire · ${reception}.`,
    `Importance ${rating.stars}/5 · ${rating.reasons.join(' · ')}. Le classement et la tonalité sont des indications de contexte.`,
    Number.isFinite(sentimentPolarity) && `Sentiment EODHD ${polarity(sentimentPolarity)} (−1 à +1).`,
  ];
  const link = safeNewsLink(row.link);
  return html`${lines.map(line => (line ? html`<p class="detail">${line}</p>` : nothing))}
    ${link ? html`<a href=${link} target="_blank" rel="noopener noreferrer">Lire la publication</a>` : nothing}`;
}

/** The three columns of the tab; gives what draws them. What the trader has unfolded stays so. */
export function createNewsColumns(
  find: (name: string) => HTMLElement,
): (rows: readonly JournalNewsRow[]) => void {
  // Keys stay in here when their rows go, so an article that comes back is still open.
  const unfolded = new Set<string>();
  let shown: readonly JournalNewsRow[] = [];

  function fold(key: string, summary: unknown, content: () => unknown): TemplateResult {
    const follow = (event: Event) => {
      const { open } = event.currentTarget as HTMLDetailsElement;
      // The browser also fires `toggle` when a render has set `open`. The set agrees by then, and
      // returning here avoids a needless second draw.
      if (open === unfolded.has(key)) return;
      if (open) unfolded.add(key);
      else unfolded.delete(key);
      // The content is only in the template while the fold is open, so it takes another draw to
      // fill or empty it.
      draw(shown);
    };
    const isOpen = unfolded.has(key);
    return html`<details .open=${isOpen} @toggle=${follow}><summary>${summary}</summary>${isOpen ? content() : nothing}</details>`;
  }

  function article(row: JournalNewsRow, place: number, total: number): TemplateResult {
    const { text, dateTime } = newsReleaseStamp(row);
    const summary = html`<small>${place}. ${ratingChip(row.rating)} ${toneChip(row.bucket)}</small>
      <strong>${row.headline}</strong> <time datetime=${dateTime ?? nothing}>${text}</time>`;
    return html`<li aria-posinset=${place} aria-setsize=${total}>${fold(keyOf(row), summary, () => articleBody(row))}</li>`;
  }

  function column(tone: NewsTone, rows: readonly JournalNewsRow[]): TemplateResult {
    if (!rows.length)
      return html`<li class="detail">Aucune nouvelle dans cette catégorie pour ces filtres.</li>`;
    // Places count through the whole column: with 7 rows the second part starts at 5, and its
    // first article becomes 5 + 0 + 1 = 6 of 7.
    const part = (from: number, to?: number) =>
      repeat(rows.slice(from, to), keyOf, (row, index) => article(row, from + index + 1, rows.length));
    // Zero or negative for up to five rows, and then there is no further fold; 7 rows leave 2
    // behind it.
    const more = rows.length - visibleNewsLimit;
    const others = () =>
      html`<ol id="market-news-${tone}-more" start=${visibleNewsLimit + 1} tabindex="0" aria-label="Autres nouvelles · ${labels[tone]}">${part(visibleNewsLimit)}</ol>`;
    return html`${part(0, visibleNewsLimit)}${more > 0 ? html`<li class="news-more">${fold(tone, more < 2 ? 'Voir l’autre nouvelle' : `Voir les ${more} autres nouvelles`, others)}</li>` : nothing}`;
  }

  function draw(rows: readonly JournalNewsRow[]): void {
    // Must be up to date before anything is rendered, as a fold's later `toggle` draws from it.
    shown = rows;
    const columns = byTone(rows);
    for (const tone of newsTones) {
      paintText(find(`${tone}-count`), `${labels[tone]} · ${columns[tone].length}`);
      render(column(tone, columns[tone]), find(tone));
    }
  }
  return draw;
}
