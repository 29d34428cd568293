/*
 * Builds a table of calls and puts around the price of a future, with prices, volumes and open
 * interest computed from formulas and not stored. A request picks the future and the expiry, or
 * gets the first of each if it names none. The spot and the price at the session's start come from
 * the tape, and each strike is then priced for both sides. Only the centre of the strikes is kept
 * between requests, one for each future.
 */
import {
  calendarDay,
  dateText,
  globexBounds,
  hour,
  inNewYork,
  newYorkDate,
} from '../../src/market-time/time/clock';
import type { ServiceWorld } from '../world';
import type { RelayAnswer } from './trading/requests';

const strikeStep = 25;
const year = 365 * calendarDay;

/** Close to the normal distribution. */
const below = (z: number) => 1 / (1 + Math.exp(-1.702 * z));
const toTick = (price: number) => Math.round(price * 4) / 4;
const compact = (date: number) => dateText(date).replaceAll('-', '');

/** The price and the delta of an option on a future. */
function priceOption(side: 1 | -1, spot: number, strike: number, iv: number, left: number) {
  // This is the Black formula for futures without interest, where the side of -1 turns a call into
  // a put. The time left must be above 0. With spot and strike at 20000 and a width of 0.02, d is
  // 0.01 and the call costs about 170.2, rounded to 170.25.
  const width = iv * Math.sqrt(left / year);
  const d = Math.log(spot / strike) / width + width / 2;
  const price = side * (spot * below(side * d) - strike * below(side * (d - width)));
  // The floor of one tick keeps the bid, which is 0.25 lower, from falling below 0.
  return { price: Math.max(0.25, toTick(price)), delta: side * below(side * d) };
}

/** The next Fridays that haven't expired at 16:00. */
function expiriesAt(now: number): number[] {
  const days = Array.from({ length: 36 }, (_, index) => newYorkDate(now) + index * calendarDay);
  // Dates are midnights in UTC, so the UTC weekday is the right one. Today's Friday counts until
  // 16:00 in New York, which also keeps the time left above 0 for the pricing.
  return days.filter(day => new Date(day).getUTCDay() === 5 && inNewYork(day, 960) > now);
}

/** The options near the price of NQ and MNQ, priced from the tape. Calls trade more on a day that rises. */
export function createOptionsChain({ tape, clock, faults, contracts }: ServiceWorld) {
  /** The strikes stay where they are until the page asks for new ones. */
  const centres = new Map<string, number>();

  return (query: URLSearchParams): RelayAnswer => {
    if (faults.relays.old) return { status: 404, body: {} };
    const now = Math.floor(clock.now());
    const symbol = query.get('symbol');
    const futures = contracts.available
      .filter(({ name }) => name.slice(0, -2) === symbol)
      .map(({ id, name }) => {
        // The quarter letter gives the month: Z is at 3, so (3 + 1) * 3 = 12, and an id ending in
        // Z25 becomes 202512.
        const month = String(('HMUZ'.indexOf(id.at(-3)!) + 1) * 3).padStart(2, '0');
        return { id, localSymbol: name, month: `20${id.slice(-2)}${month}` };
      });
    const futureMonth = query.get('futureMonth') ?? '';
    const future = futures.find(({ month }) => month === (futureMonth || month));
    if (!future) return { status: 400, body: { error: 'Contrat future introuvable.' } };
    const expiries = expiriesAt(now);
    // Without an expiry in the query each day equals itself, so the first one is taken. An expiry
    // that isn't listed gives undefined, and the answer then has no rows and an error text.
    const expiry = expiries.find(day => compact(day) === (query.get('expiry') || compact(day)));

    const instrument = contracts.instrument(future.id)!;
    const { price: spot, time } = tape.last(instrument, now);
    const { start } = globexBounds(now);
    const opening = tape.last(instrument, start).price;
    // A spot of 20512 gives a centre of 20500. It stays there as the price moves, so the rows
    // don't shift under the reader until a reset is asked for.
    if (query.get('reset') === '1' || !centres.has(future.id))
      centres.set(future.id, Math.round(spot / strikeStep) * strikeStep);
    const count = Number(query.get('strikes'));

    function leg(side: 1 | -1, strike: number) {
      const expires = inNewYork(expiry!, 960);
      // Lower strikes get a higher volatility: 5 percent below the spot it is about 0.241, less
      // 0.002 for the call and plus 0.002 for the put.
      const iv = 0.2 - 0.8 * Math.log(strike / spot) - side * 0.002;
      const { price, delta } = priceOption(side, spot, strike, iv, expires - now);
      const crowd = (strike % 100 ? 1 : 2.5) * (symbol === 'NQ' ? 1 : 0.4);
      // On a day that is up 1 percent, the strike at the opening price gets a factor of about 1.49
      // for calls and 0.67 for puts. Strikes above the opening add to the calls, and those below
      // it to the puts.
      const lean = Math.exp(side * 40 * (spot / opening - 1) + (side * (strike - opening)) / 2000);
      return {
        bid: price - 0.25,
        ask: price + 0.5,
        last: price,
        close: priceOption(side, opening, strike, iv, expires - start).price,
        bidTime: time,
        askTime: time,
        volume: Math.round(((time - start) / hour) * 9 * crowd * lean),
        volumeTime: time,
        oi: Math.round(crowd * (400 + ((strike * (side > 0 ? 7 : 11)) % 263))),
        iv,
        delta,
        mode: 1,
      };
    }

    // Three strikes around 20500 are 20475, 20500 and 20525. Without an expiry the list is empty,
    // so the legs, which rely on one, are never computed.
    const strikes = Array.from(
      { length: expiry ? count : 0 },
      (_, index) => centres.get(future.id)! + (index - (count - 1) / 2) * strikeStep,
    );
    return {
      body: {
        schema: 2,
        provider: 'IBKR',
        securityType: 'FOP',
        exchange: 'CME',
        symbol,
        multiplier: symbol === 'NQ' ? '20' : '2',
        futureMonth,
        underlying: { securityType: 'FUT', localSymbol: future.localSymbol },
        stage: 'Cotations reçues',
        selectedStrikes: strikes.length,
        availableStrikes: 161,
        requestedStrikes: count,
        selectedExpiry: expiry && compact(expiry),
        expiries: expiries.map(compact),
        futures: futures.map(({ id, ...listed }) => listed),
        rows: strikes.map(strike => ({ strike, call: leg(1, strike), put: leg(-1, strike) })),
        spot: { last: spot, lastTime: time, mode: 1 },
        connected: !faults.relays.twsClosed,
        received: now,
        errors: expiry ? [] : ['Échéance indisponible.'],
      },
    };
  };
}
