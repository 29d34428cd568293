/*
 * Selects the Nasdaq-100 announcements that are still to come and writes the text of a company's
 * marker. Both parts compare `now` with the release reference of an event, but the selection keeps
 * some events without a time until their end. Such an event can therefore still be listed while
 * its label already says that the result is awaited.
 */
import { ndxConstituents } from '../../market-time/nasdaq-roster';
import { decimal, missing } from '../../shell/formats';
import { describeEarning, type EarningsEvent, releaseReference, slotOf } from './earnings-event';
import type { IndexWeight } from './index-weights';

const roster = new Set(ndxConstituents.map(([symbol]) => symbol));
const written = decimal({ maximumFractionDigits: 4 });

function isAhead(event: EarningsEvent, now: number): boolean {
  const slot = slotOf(event);
  // After the close, or with no known slot, the hour is open, so the event stays ahead until its
  // `end`. With BMO or DURING the release reference below decides.
  if (event.dateOnly && slot !== 'BMO' && slot !== 'DURING') return event.end > now;
  return releaseReference(event, true) > now;
}

/** The announcements still to come of the companies in the Nasdaq-100; `today` is the New York date of `now`. */
export function upcomingChartEarnings(
  events: readonly EarningsEvent[],
  now: number,
  today: string,
): EarningsEvent[] {
  // The dates are YYYY-MM-DD, so comparing them as text follows the calendar. The time of day
  // matters just for events of `today`; later ones pass without it.
  return events.filter(
    event =>
      event.date >= today &&
      event.actual === undefined &&
      roster.has(event.symbol) &&
      (event.date > today || isAhead(event, now)),
  );
}

/** What a company's marker says, line by line; the first line names the company. */
export function chartEarningLabel(event: EarningsEvent, { weight, date }: IndexWeight, now: number): string {
  const { symbol, name, currency, forecast, consensus, actual, source } = event;
  // Tests for undefined, not for falsiness, so a result of 0 is written as a number. A missing
  // currency leaves the number alone, without a trailing space.
  const amount = (value: number | undefined) =>
    value === undefined ? missing : [written(value), currency].filter(Boolean).join(' ');
  const awaited = releaseReference(event, true) <= now ? 'En attente de la source' : 'À venir';
  return [
    `${symbol} · ${name}`,
    describeEarning(event),
    `Weight In Nasdaq-100 · ${weight === undefined ? missing : `${written(weight)} % · ${date}`}`,
    `Forecast (BPA) · ${amount(forecast)}`,
    `Consensus (BPA) · ${amount(consensus)}`,
    `Résultat (BPA) · ${actual === undefined ? awaited : amount(actual)}`,
    source,
  ].join('\n');
}
