/*
 * Draws economic publications on the chart in two places: as buttons in a lane under the candles,
 * and as a box listing those of the last bar's trading day that found no place there. The chart
 * calls plan to reserve the lane's height and after once it has a layout; after asks for history,
 * then draws or hides both elements. Drawing passes the events through calendarMarkers, and what
 * that leaves unplaced goes to the box. A click on a button hands its events to the calendar's
 * dialog. The inputs of the last drawing are remembered, so a pass that changes none of them
 * leaves the DOM alone.
 */
import { html, nothing, render, type TemplateResult } from 'lit-html';
import type { ChartLayer, ChartLayout } from '../../../chart/types';
import { globexBounds } from '../../../market-time/time/clock';
import type { Bar } from '../../../market-time/types';
import { minuteClock, tradeDayClock } from '../../../shell/formats';
import { $ } from '../../../shell/lookup';
import { eventsWithin, sessionCalendarEvents } from '../event-lists';
import type { CalendarEvent, TimedEvent } from '../types';
import { eventDate } from './event-list';
import { calendarMarkers, type MarkerGroup, markerFill, markRows, readableMarks } from './markers';

/**
 * Reserves the lane in plan and finds its top again in draw, so both must use the same id.
 */
const laneId = 'economic-calendar';

/** What the lane reads and does. */
export interface LaneCallbacks {
  isOn(): boolean;
  /**
   * Must be ordered by time, since the lists are cut by position and placed in one forward walk.
   * An update has to come as a new array: draw compares by identity and would miss a change made
   * in place.
   */
  events(): readonly TimedEvent[];
  /** Shows events in the calendar's dialog. */
  showEvents(events: readonly CalendarEvent[], referenceTime?: number): void;
  /** Loads what the drawn bars need of the past. */
  loadHistory(bars: readonly Bar[]): void;
}

const title = (events: readonly TimedEvent[]) =>
  events
    .map(event => `${event.title} · ${event.currency} · ${tradeDayClock(event.time)} NY · ${event.source}`)
    .join('\n');

/** The chart layer that marks publications under the candles and lists the day's others below the chart. */
export function createCalendarLane(callbacks: LaneCallbacks): ChartLayer {
  const lane = $('economic-calendar-markers')!;
  const box = $('economic-calendar-session')!;
  let drawn: readonly unknown[] = [];

  // Shared by lane and box. A text content also leads the accessible name; drawn marks have no
  // text, so there the titles stand alone.
  const marker = (
    events: readonly TimedEvent[],
    style: string,
    content: unknown,
  ): TemplateResult => html`<button
    type="button" class="economic-marker" style=${style} title=${title(events)}
    aria-label=${typeof content === 'string' ? `${content} · ${title(events)}` : title(events)}
    @click=${() => callbacks.showEvents(events)}>${content}</button>`;

  // The button reaches 10 px beyond its first and last mark: marks at 100 and 110 give left 90 and
  // width 30, with the marks at 10 and 20 inside it. The click still shows every event of the
  // group, even where readableMarks has merged the marks into one.
  function group(placed: MarkerGroup): TemplateResult {
    const marks = readableMarks(placed);
    const start = marks[0].x - 10;
    const rows = markRows(marks);
    return marker(
      placed.events,
      `left:${start}px;width:${marks.at(-1)!.x + 10 - start}px`,
      marks.map(
        (mark, index) => html`<span
          style="left:${mark.x - start}px;top:${rows[index] ? 13 : 2}px;background:${markerFill(mark.events)}"></span>`,
      ),
    );
  }

  function drawBox(others: readonly TimedEvent[], end: number): void {
    const day = `séance du ${eventDate(end)} · NY`;
    $('economic-calendar-session-title')!.textContent = others.length
      ? `Annonces hors de la vue · ${day}`
      : `Aucune annonce Forex Factory chargée pour la ${day}`;
    // One button for each moment. A Map keeps insertion order, so events ordered by time give
    // buttons in that order.
    const times = new Map<number, TimedEvent[]>();
    for (const event of others) times.set(event.time, [...(times.get(event.time) ?? []), event]);
    render(
      [...times].map(([time, events]) =>
        marker(
          events,
          `--kind:${markerFill(events)}`,
          events.every(({ allDay }) => allDay) ? 'Toute la journée' : minuteClock(time),
        ),
      ),
      $('economic-calendar-session-events')!,
    );
  }

  function draw({ bars, frame, left, spacing, laneTop }: ChartLayout): void {
    const top = laneTop(laneId) ?? 0;
    const [first] = bars;
    const last = bars.at(-1);
    const events = callbacks.events();
    // The marks depend on nothing else: most passes of the chart change none of it.
    const state = [events, frame, top, left, spacing, bars.length, first?.time, last?.time, last?.endTime];
    // A hidden lane is redrawn even when its inputs are the same, because the drawing is what
    // makes it visible again.
    if (!lane.hidden && state.every((value, index) => value === drawn[index])) return;
    drawn = state;

    const end = last && globexBounds(last.time).end;
    // Reaches to the end of the last bar's trading day. Events after the last bar are still left
    // out by calendarMarkers and turn up in the box.
    const seen = first && end ? eventsWithin(events, first.time, end) : [];
    const groups = calendarMarkers(seen, bars, frame!, { left, spacing });
    // Compares event objects by identity, which works because both selections are slices of the
    // same list.
    const placed = new Set(groups.flatMap(({ events: marked }) => marked));
    const others = sessionCalendarEvents(events, last).filter(
      event => !event.cancelled && !placed.has(event),
    );
    lane.hidden = false;
    lane.style.top = `${top}px`;
    const access = html`<button type="button" class="economic-access" title="Ouvrir le calendrier économique de la séance"
      aria-label="Ouvrir le calendrier économique de la séance" @click=${() => callbacks.showEvents(others, end)}></button>`;
    render([groups.map(group), groups.length ? nothing : access], lane);
    // With neither marks nor other events the box stays visible, to say that nothing is loaded for
    // the day. It is hidden without bars, which is why end is defined when drawBox runs.
    box.hidden = !last || (!others.length && groups.length > 0);
    if (!box.hidden) drawBox(others, end!);
  }

  return {
    id: laneId,
    order: 60,
    plan: () => (callbacks.isOn() ? { lanes: () => [{ id: laneId, order: 10, height: 24 }] } : undefined),
    after(layout) {
      const isShown = callbacks.isOn() && layout?.frame && layout.spacing > 0;
      // Runs on each pass, before draw can return early, and gets an empty list while the lane is
      // not shown.
      callbacks.loadHistory(isShown ? layout.bars : []);
      if (isShown) draw(layout);
      else {
        lane.hidden = true;
        box.hidden = true;
      }
    },
  };
}
