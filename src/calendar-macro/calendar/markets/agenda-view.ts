/*
 * Renders market calendar entries as lit-html templates, either as table rows or as a month grid
 * with a button for each day. Nothing is stored here: the caller passes the entries, today's date
 * and the callbacks for opening a day or removing an entry. The grid groups entries by their date
 * text and looks each day up by the same text.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { dateText, calendarDay as day, weekOf } from '../../../market-time/time/clock';
import { missing, preciseClock } from '../../../shell/formats';
import { counted } from '../../../shell/french';
import { dateValue } from '../dates';
import { entryTypes, type MarketCalendarEntry } from './entries';

const weekdays = ['Lun.', 'Mar.', 'Mer.', 'Jeu.', 'Ven.', 'Sam.', 'Dim.'];
const entriesPerDay = 3;

/**
 * The bounds belong to the higher class: 75 is high, 74 medium, 45 medium and 44 low. Zero or less
 * counts as not determined rather than low.
 */
function importanceOf(importance: number): { label: string; mark: string } {
  if (importance >= 75) return { label: 'Élevée', mark: 'high' };
  if (importance >= 45) return { label: 'Moyenne', mark: 'medium' };
  return importance > 0 ? { label: 'Faible', mark: 'low' } : { label: 'Non déterminée', mark: 'unknown' };
}

/** A row of the agenda; `remove` deletes the trader's own conference. */
export function agendaRow(entry: MarketCalendarEntry, remove: (id: string) => void): TemplateResult {
  const { id, date, time, slot, importance, importanceBasis, type, title, symbol, details, source } = entry;
  const { label, mark } = importanceOf(importance);
  // Built for every entry but inserted only where there is a link, hence the empty fallback.
  const link = html` · <a href=${entry.link ?? ''} target="_blank" rel="noopener noreferrer">Ouvrir</a>`;
  const button = html` <button type="button" title="Supprimer cette conférence ajoutée"
    @click=${() => remove(id)}>Supprimer</button>`;
  // Compares the time with undefined, so that a time of 0 is still shown as a clock time.
  return html`<tr data-tone=${entry.tone ?? 'neutral'}>
    <td>${date}</td>
    <td>${time === undefined ? slot || 'Heure non fournie' : preciseClock(time)}</td>
    <td><span class="market-importance" data-importance=${mark}
      title=${importanceBasis || 'Importance non déterminée'}>${label}</span></td>
    <td>${entryTypes[type]}</td>
    <td class="market-title">${title}${symbol ? html`<small> · ${symbol}</small>` : nothing}</td>
    <td class="market-details">${details || missing}</td>
    <td>${source || missing}${entry.link ? link : nothing}${entry.manual ? button : nothing}</td>
  </tr>`;
}

function dayCell(
  date: string,
  entries: readonly MarketCalendarEntry[],
  today: string,
  open: (date: string) => void,
): TemplateResult {
  // Negative for a day with fewer than three entries, hence the test for more than zero below.
  // Five entries show three titles and a count of 2 others.
  const more = entries.length - entriesPerDay;
  return html`<button type="button" aria-current=${date === today ? 'date' : 'false'}
    aria-label="${date} · ${entries.length} événement(s)" @click=${() => open(date)}>
    <b>${Number(date.slice(8))} · ${entries.length}</b>
    ${entries
      .slice(0, entriesPerDay)
      .map(
        ({ time, title }) =>
          html`<span title=${title}>${time === undefined ? 'Horaire ?' : preciseClock(time).slice(0, 5)} · ${title}</span>`,
      )}
    ${more > 0 ? html`<span>+ ${counted(more, 'autre')}</span>` : nothing}
  </button>`;
}

/** The grid of a month, from its first date to the one after its last. */
export function monthGrid(
  { start, end }: { start: string; end: string },
  entries: readonly MarketCalendarEntry[],
  today: string,
  open: (date: string) => void,
): TemplateResult {
  // Entries keep the order they were given in, which decides the three that a cell shows.
  const byDay = new Map<string, MarketCalendarEntry[]>();
  for (const entry of entries) byDay.set(entry.date, [...(byDay.get(entry.date) ?? []), entry]);
  const first = dateValue(start);
  // Empty cells push the first date under its weekday: a month that begins on a Wednesday gets
  // two. This relies on weekOf giving the Monday, as the headings start there.
  const blanks = Array(Math.round((first - weekOf(first)) / day)).fill(html`<span></span>`);
  const days: TemplateResult[] = [];
  // The end is excluded, being the day after the month's last.
  for (let date = first; date < dateValue(end); date += day) {
    // Must have the same form as the entries' dates, or the day would appear empty.
    const text = dateText(date);
    days.push(dayCell(text, byDay.get(text) ?? [], today, open));
  }
  return html`${weekdays.map(name => html`<b class="market-weekday">${name}</b>`)}${blanks}${days}`;
}
