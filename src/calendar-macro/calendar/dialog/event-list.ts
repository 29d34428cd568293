import { html, nothing, render, type TemplateResult } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { missing, moment, tradeDayClock } from '../../../shell/formats';
import { dateValue, newYorkDay } from '../dates';
import { calendarEventsNewestFirst } from '../event-lists';
import { announcementName, impactLabels } from '../event-names';
import { forexFactoryCalendar, forexFactoryUrl } from '../sources/forex-factory';
import type { CalendarEvent, TimedEvent } from '../types';
import { frenchFigures, isPublicationValue, publishesResult, valuesWithUnit } from '../values';

/** What an event of the list can do. */
export interface EventActions {
  /** Opens the market's reaction to an event, in the page in which it was asked for. */
  showChart?(event: TimedEvent, options: { windowDocument: Document }): void;
  /** The fields that set a reminder for an event, if it can have one. */
  reminderFor?(event: CalendarEvent): HTMLElement | undefined;
  /** The clock of a running replay, which knows no later result. */
  replayTime?(): number | undefined;
}

/** What the list says when it is empty, and where it then leads. */
export interface EmptyList {
  text: string;
  /** A moment of the day that the trader looked for. */
  referenceTime?: number;
}

/** Weekday, short month and day in New York. */
export const eventDate = moment({ weekday: 'long', month: 'short', day: 'numeric' });

/** A text that is the same for one event before and after a merge. */
export const eventKey = ({ time, date, title, currency }: CalendarEvent): string =>
  JSON.stringify([time ?? date, announcementName(title), currency]);

/** How a result stands: its value, or what it waits for. */
function resultText(event: CalendarEvent, now: number, replayTime?: number): string {
  if (event.cancelled) return 'Annulée';
  const { time, date = '' } = event;
  const comesAfter = (clock: number) => (time === undefined ? date > newYorkDay(clock) : time > clock);
  if (replayTime !== undefined && comesAfter(replayTime)) return 'À venir';
  if (isPublicationValue(event.actual)) return frenchFigures(valuesWithUnit(event)[2]);
  if (comesAfter(now)) return 'À venir';
  return publishesResult(event) ? 'En attente du fournisseur' : missing;
}

/** Draws the events of the calendar's dialog into a list. */
export function createEventList(list: HTMLElement, { showChart, reminderFor, replayTime }: EventActions) {
  /** Reminder fields on screen: a new drawing keeps what the trader is typing in them. */
  let reminders = new Map<string, { element?: HTMLElement; ahead: boolean }>();
  let shown: readonly CalendarEvent[] = [];
  let drawnAt = 0;
  let replayedAt: number | undefined;

  function keepReminder(event: CalendarEvent, key: string, now: number) {
    const ahead = event.time! > now;
    const known = reminders.get(key);
    return known?.element?.isConnected && known.ahead === ahead
      ? known
      : { element: event.cancelled ? undefined : reminderFor?.(event), ahead };
  }

  function whenText(event: CalendarEvent): TemplateResult {
    const { time, date, allDay } = event;
    if (time === undefined) return html`${date} · Heure non confirmée`;
    if (allDay) return html`${eventDate(time)} · Toute la journée`;
    const open = ({ currentTarget }: Event) => {
      const isAhead = time > (replayTime?.() ?? Number.POSITIVE_INFINITY);
      const known = { ...event, time, ...(isAhead && { actual: undefined }) };
      showChart?.(known, { windowDocument: (currentTarget as HTMLElement).ownerDocument });
    };
    return html`<button type="button" class="economic-chart-link" title="Ouvrir le graphique de cette annonce"
      @click=${open}>${tradeDayClock(time)} NY</button>`;
  }

  function item(event: CalendarEvent, now: number): TemplateResult {
    const { title, kind, impact, currency, source, cancelled } = event;
    const [forecast, previous] = valuesWithUnit(event).map(frenchFigures);
    const facts = [
      currency,
      `${kind === 'Speech' ? 'Discours' : impactLabels[impact]}${source === 'BLS' ? ' (indicatif)' : ''}`,
      source,
      ...(cancelled ? ['Annulée'] : []),
    ];
    return html`<li data-kind=${kind}>
      <strong>${title}</strong>
      <p class="economic-event-context">${whenText(event)} · ${facts.join(' · ')}</p>
      <p class="economic-event-values">
        <span>Consensus ${forecast}</span>
        <span>Précédent ${previous}</span>
        <span class="economic-event-result">Résultat ${resultText(event, now, replayedAt)}</span>
      </p>
      ${reminders.get(eventKey(event))?.element ?? nothing}
    </li>`;
  }

  function drawEmpty({ text, referenceTime }: EmptyList): void {
    const day = referenceTime === undefined ? undefined : dateValue(newYorkDay(referenceTime));
    const [address, label] =
      day === undefined
        ? [forexFactoryCalendar(), 'Ouvrir Forex Factory']
        : [forexFactoryUrl('day', day), 'Ouvrir la séance sur Forex Factory'];
    render(
      html`<li>${text}<br><a href=${address} target="_blank" rel="noopener noreferrer">${label}</a></li>`,
      list,
    );
  }

  /** Draws the list again with what it shows. */
  function draw(now: number): void {
    drawnAt = now;
    replayedAt = replayTime?.();
    reminders = new Map(shown.map(event => [eventKey(event), keepReminder(event, eventKey(event), now)]));
    render(
      repeat(
        shown,
        event => eventKey(event) + event.source,
        event => item(event, now),
      ),
      list,
    );
  }

  return {
    get events(): readonly CalendarEvent[] {
      return shown;
    },
    show(events: readonly CalendarEvent[], empty: EmptyList): void {
      shown = calendarEventsNewestFirst(events);
      if (shown.length) draw(Date.now());
      else {
        reminders.clear();
        drawEmpty(empty);
      }
    },
    /** Lets the publications whose moment has come since the last drawing say that they wait for their result. */
    tick(now: number): void {
      const today = newYorkDay(now);
      const hasCome = ({ time, date = '' }: CalendarEvent) =>
        time === undefined ? date <= today && date > newYorkDay(drawnAt) : time <= now && time > drawnAt;
      if (shown.some(hasCome) || (shown.length && replayTime?.() !== replayedAt)) draw(now);
    },
  };
}
