import { isAndroid } from '../../shell/android';
import { moment } from '../../shell/formats';
import { makeElement } from '../../shell/make-element';
import { companyLogo } from './company-logo';
import type { EarningsEvent } from './earnings-event';

/** What the trader does with a company of the strip; the label's lines tell about the event. */
export type OpenReminder = (event: EarningsEvent, label: string) => void;

/** The days that the strip shows. */
export interface UpcomingDays {
  dates: readonly string[];
  selected?: string;
  events: readonly EarningsEvent[];
}

const edge = 8;
const dayLabel = moment({ day: 'numeric', month: 'short', timeZone: 'UTC' });

/** Puts the details above the marker, or below it where there is no room. */
function place(output: HTMLElement, marker: HTMLElement): void {
  const { left, top, bottom } = marker.getBoundingClientRect();
  const { width, height } = output.getBoundingClientRect();
  const room = document.documentElement.clientWidth - width - edge;
  output.style.left = `${Math.max(edge, Math.min(left, room))}px`;
  output.style.top = `${top - height > 10 ? top - height - 5 : bottom + 5}px`;
}

function companyMarker(
  event: EarningsEvent,
  label: string,
  output: HTMLElement,
  openReminder: OpenReminder,
): HTMLElement {
  const ticker = makeElement(document, 'span', {}, event.symbol);
  const marker = makeElement(
    document,
    'button',
    { type: 'button', className: 'earnings-chart-marker', ariaLabel: label, ariaHasPopup: 'dialog' },
    ticker,
    ...(isAndroid ? [] : [companyLogo(document, event.symbol, ticker)]),
  );
  const show = () => {
    output.textContent = label;
    output.showPopover();
    place(output, marker);
  };
  const hide = () => output.hidePopover();
  marker.addEventListener('pointerenter', show);
  marker.addEventListener('focus', show);
  marker.addEventListener('pointerleave', hide);
  marker.addEventListener('blur', hide);
  marker.addEventListener('keydown', ({ key }) => key === 'Escape' && hide());
  marker.addEventListener('click', () => {
    hide();
    openReminder(event, label);
  });
  return marker;
}

/**
 * Draws the days to come with the companies that announce on each. The details of a company show in `output`. Called in
 * every chart pass: it touches the page only when something to read has changed.
 */
export function createUpcomingStrip(root: HTMLElement, output: HTMLElement, openReminder: OpenReminder) {
  let drawn: string | undefined;
  return function drawUpcomingEarningsCalendar(
    { dates, selected, events }: UpcomingDays,
    labelOf: (event: EarningsEvent) => string,
  ): void {
    const days = dates.map(date => ({
      date,
      companies: events.filter(event => event.date === date).map(event => ({ event, label: labelOf(event) })),
    }));
    const signature = JSON.stringify([
      selected,
      days.map(({ date, companies }) => [date, companies.map(({ label }) => label)]),
    ]);
    if (signature === drawn) return;
    drawn = signature;
    output.hidePopover();
    root.replaceChildren(
      ...days.map(({ date, companies }) => {
        const markers = companies.map(({ event, label }) =>
          companyMarker(event, label, output, openReminder),
        );
        const text = markers.length
          ? []
          : [makeElement(document, 'p', { className: 'detail' }, 'Aucune annonce prévue')];
        const day = makeElement(
          document,
          'div',
          { className: 'chart-earnings-day' },
          makeElement(document, 'time', { dateTime: date }, dayLabel(Date.parse(date))),
          makeElement(document, 'div', { className: 'chart-earnings-day-logos' }, ...markers, ...text),
        );
        if (date === selected) day.ariaCurrent = 'date';
        return day;
      }),
    );
  };
}
