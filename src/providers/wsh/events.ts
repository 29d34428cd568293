/*
 * Turns the relay's loosely named rows into corporate events and earnings results.
 * `normalizeWshEvents` builds the names of the event types, then passes each row to `eventsOf`,
 * which finds the symbol, title, type and dates and returns an empty list when one it needs is
 * absent. Results go to `earnings` with their figures and slot, the other types to `events`, and
 * rows that gave nothing are only counted. Fields are looked up under several spellings, the first
 * filled one winning.
 */
import { frenchFigures } from '../../calendar-macro/calendar/values';
import { calendarDay, inNewYork } from '../../market-time/time/clock';
import { fieldsOf } from '../../shell/values/records';
import { type EarningsEvent, earningNumber, earningSlot, slots } from '../earnings/earnings-event';
import { wshSource } from '../earnings/merge-earnings';
import { dayOf, type Fields } from '../eodhd/answers';

/** An event of a company as Wall Street Horizon tells it. */
export interface WshCorporateEvent {
  /**
   * Made of symbol, subtype and date, so the same event read again gets the same id and replaces
   * the earlier one in `uniqueEvents`.
   */
  id: string;
  type: 'earnings' | 'dividend' | 'conference' | 'corporate';
  symbol: string;
  title: string;
  name: string;
  date: string;
  /** Noon in New York while only the date is known. */
  time: number;
  dateOnly: boolean;
  source: string;
  status: string;
  importance: number;
  importanceBasis: string;
  details: string;
  amount?: unknown;
  currency?: string;
}

/** What an answer of the relay holds. */
export interface WshCalendar {
  events: WshCorporateEvent[];
  earnings: (WshCorporateEvent & EarningsEvent & { eventType: string })[];
  /** Rows without date, symbol or label. */
  skipped: number;
}

const importances = { earnings: 70, dividend: 40, conference: 50, corporate: 50 };
/**
 * The first spelling also names the date in the event's id: a row with `pay_date` still gets
 * `payment_date`, so a change of spelling makes no second event.
 */
const dividendDates = [
  ['Dividende · date ex-dividende', 'ex_date ex_dividend_date exDividendDate'],
  ['Dividende · paiement', 'payment_date pay_date paymentDate'],
  ['Dividende · date d’inscription', 'record_date recordDate'],
  ['Dividende · déclaration', 'declaration_date declarationDate'],
];

/** The first of some fields, named with blanks between them, that holds anything. */
const first = (row: Fields, names: string): unknown =>
  names
    .split(' ')
    .map(name => row[name])
    .find(value => value !== undefined && value !== null && value !== '');

const firstText = (row: Fields, names: string) => String(first(row, names) ?? '');

/**
 * Eight digits such as 20260129 become 2026-01-29, and the cut at ten characters drops a time that
 * follows the date.
 */
const firstDate = (row: Fields, names: string) =>
  dayOf(
    firstText(row, names)
      .replace(/^(\d{4})(\d\d)(\d\d)$/, '$1-$2-$3')
      .slice(0, 10),
  );

/**
 * The order matters. Dividends are matched first, and a text with both earnings and call, such as
 * "cc earnings call", is kept out of the results and becomes a conference.
 */
function typeOf(category: string): WshCorporateEvent['type'] {
  if (/dividend|wshe_(?:ex|div|pay)/.test(category)) return 'dividend';
  if (/earnings|résultats|wshe?_ed\b/.test(category) && !/call|conference/.test(category)) return 'earnings';
  return /call|conf[eé]rence|meeting|assembl/.test(category) ? 'conference' : 'corporate';
}

/** What the source says of a date, in French; another word stays as it is. */
const statusWords: Record<string, string> = {
  confirmed: 'Confirmé',
  unconfirmed: 'Non confirmé',
  declared: 'Déclaré',
};

function eventsOf(
  row: Fields,
  code: string,
  typeNames: Map<string, string>,
  symbols: Fields,
): WshCorporateEvent[] {
  const company = fieldsOf(first(row, 'company company_info'));
  // The row's own symbol goes first, then that of its company, and last the one listed under its
  // contract number: `conid` 7 with `{ 7: 'MSFT' }` gives MSFT.
  const symbol = (
    firstText(row, 'symbol ticker local_symbol') ||
    firstText(company, 'symbol ticker') ||
    firstText(symbols, firstText(row, 'conId conid con_id contract_id'))
  ).toUpperCase();
  const title = firstText(row, 'event_name event_title title name') || typeNames.get(code) || code;
  // Code and title are judged together, since either may be the only one that tells the type.
  const type = typeOf(`${code} ${title}`.toLowerCase());
  const told = firstText(row, 'status date_status event_status');
  const status = statusWords[told.toLowerCase()] || told || 'Statut non fourni';
  const amount = first(row, 'dividend_amount amount cash_amount');
  const currency = firstText(row, 'currency dividend_currency') || undefined;
  const moment = firstText(row, 'event_datetime start_datetime datetime');
  // Without a zone at its end the text would be parsed in the zone of the computer, so such a
  // moment counts as unknown and gives NaN.
  const exact = /(?:Z|[+-]\d\d:?\d\d)$/.test(moment) ? Date.parse(moment) : Number.NaN;

  function eventAt(date: string | undefined, label: string, subtype: string): WshCorporateEvent[] {
    if (!date || !symbol || !label) return [];
    // The exact time is used only if its text begins with the event's date. A dividend row may
    // hold several dates, and one moment cannot serve for them all.
    const dateOnly = Number.isNaN(exact) || !moment.startsWith(date);
    // An amount of 0 is still told, because `first` passes over only undefined, null and empty
    // text. Without an amount this is false and drops out of the details.
    const paid =
      amount !== undefined &&
      `Montant : ${frenchFigures(String(amount))} ${currency ?? '(devise non fournie)'}`;
    return [
      {
        type,
        symbol,
        date,
        dateOnly,
        status,
        amount,
        currency,
        id: `wsh:${symbol}:${subtype}:${date}`,
        title: `${symbol} · ${label}`,
        name: firstText(row, 'company_name') || firstText(company, 'name') || symbol,
        time: dateOnly ? inNewYork(Date.parse(date), 12 * 60) : exact,
        source: wshSource,
        importance: importances[type],
        importanceBasis: 'Importance estimée selon le type d’événement d’entreprise',
        details: [status, paid, dateOnly && 'Heure non fournie'].filter(Boolean).join(' · '),
      },
    ];
  }

  // One dividend row gives up to four events, one for each kind of date it holds; kinds without a
  // date add nothing to the list.
  const dated = (type === 'dividend' ? dividendDates : []).flatMap(([label, names]) =>
    eventAt(firstDate(row, names), label, names.split(' ')[0]),
  );
  const label = type === 'earnings' ? 'Annonce de résultats' : title;
  // A dividend with none of its own dates falls back on the general date, like the other types,
  // and takes the type code as its subtype.
  return dated.length ? dated : eventAt(firstDate(row, 'event_date date start_date eventDate'), label, code);
}

/** Each event once: the later one, at the place of the first. */
export const uniqueEvents = (events: readonly WshCorporateEvent[]): WshCorporateEvent[] => [
  ...new Map(events.map(event => [event.id, event])).values(),
];

/** Reads the relay's rows; `symbols` names the stocks by their contract. */
export function normalizeWshEvents(
  rows: readonly unknown[],
  metadata?: unknown,
  symbols?: unknown,
): WshCalendar {
  const typeNames = new Map(
    Object.values(fieldsOf(fieldsOf(metadata).event_types))
      .map(fieldsOf)
      .map(item => [firstText(item, 'event_type code id name'), firstText(item, 'description label name')]),
  );
  const calendar: WshCalendar = { events: [], earnings: [], skipped: 0 };
  for (const row of rows.map(fieldsOf)) {
    const eventType = firstText(row, 'event_type event_type_code type eventType');
    const events = eventsOf(row, eventType, typeNames, fieldsOf(symbols));
    // The events of a row share one type, so the first decides for the row. Results have a single
    // event, as only dividends give more.
    const [event] = events;
    if (!event) calendar.skipped++;
    else if (event.type !== 'earnings') calendar.events.push(...events);
    else {
      const slot = firstText(row, 'time_of_day report_time time_slot');
      // A recognised slot gets its wording from `slots`; another text is shown as the relay sent
      // it.
      const slotCode = earningSlot(slot);
      calendar.earnings.push({
        ...event,
        kind: 'earnings',
        eventType,
        slotCode,
        slot: slotCode ? slots[slotCode] : slot,
        actual: earningNumber(first(row, 'actual_eps reported_eps')),
        consensus: earningNumber(first(row, 'consensus_eps estimated_eps')),
        end: event.dateOnly ? inNewYork(Date.parse(event.date) + calendarDay, 0) : event.time + 1,
      });
    }
  }
  return { ...calendar, events: uniqueEvents(calendar.events) };
}
