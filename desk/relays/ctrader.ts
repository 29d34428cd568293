/*
 * Plays a read-only cTrader relay whose symbols take their prices from futures on the simulated
 * market. The session tells the port and the current code, and each request must bring that code
 * back before its path is looked at. Both sides compute the code from one counter, so a "recode"
 * action turns away callers with the old code until they ask for the session again. Charts are
 * read from the market at the simulated time.
 */
import type { BarLength } from '../market/tape';
import type { ServiceWorld } from '../world';
import type { RelayCall } from './relays';
import type { RelayAnswer } from './trading/requests';

/** Where the cTrader relay listens. */
export const ctraderPort = 8786;

const minutes = (count: number) => ({ ms: count * 60_000 });
const lengths: Record<string, BarLength | undefined> = {
  M1: minutes(1),
  M5: minutes(5),
  M15: minutes(15),
  M30: minutes(30),
  H1: minutes(60),
  H4: minutes(240),
  D1: { days: 1 },
};

/** Each symbol follows the leading future of a product. */
const offered = [
  { symbol: 'XTIUSD', description: 'Crude Oil', product: 'F.US.MCL' },
  { symbol: 'NDX', description: 'US Tech 100', product: 'F.US.ENQ' },
  { symbol: 'XAUUSD', description: 'Gold', product: 'F.US.MGC' },
];

/** The read-only relay of a cTrader account, and what the connector says of it. */
export function createCTraderRelay({ tape, clock, faults, contracts }: ServiceWorld) {
  // The leading contract is chosen once, when the relay is created. A product without one is left
  // out, but identifiers follow the place in the list above: if the second is absent, gold keeps
  // "3".
  const symbols = offered.flatMap(({ product, ...about }, index) => {
    const lead = contracts.available.find(one => one.activeContract && one.symbolId === product);
    return lead ? { ...about, id: String(index + 1), digits: 2, lead } : [];
  });
  let codes = 1;
  // Sent with each chart, and raised by the "newEpoch" action alone.
  let epoch = 1;
  // The counter starts at 1, so the first code ends in 1001 and the next in 1002.
  const code = () => `CTRADER-${ctraderPort}-READONLY-CODE-${1000 + codes}`;
  faults.onAction(action => {
    if (action === 'recode') codes++;
    if (action === 'newEpoch') epoch++;
  });

  function chart(query: URLSearchParams): RelayAnswer {
    const [symbol, period] = [query.get('symbol'), query.get('period') ?? ''];
    const found = symbols.find(row => row.symbol === symbol);
    const length = lengths[period];
    if (!found || !length) return { status: 400, body: { error: 'Symbole ou unité cTrader inconnu.' } };
    // A copy, so that asking for trades as volume leaves the contract's own instrument unchanged.
    const instrument = { ...contracts.instrument(found.lead.id)!, volume: 'trades' as const };
    const market = instrument.tape ?? tape;
    // One whole time for all the reads below, so that bars and quote belong to the same moment.
    const now = Math.floor(clock.now());
    const history = query.get('history') === '1';
    const count = history ? Number(query.get('count')) : 1;
    // Asks for one bar more than wanted, because the newest may still be forming.
    const bars = market.bars(instrument, length, 0, now, count + 1);
    // A bar that ends after now is taken off the list, which leaves the last closed one at its
    // end. For a count of 3, four bars are read: with one still forming, three remain; with none,
    // the slice below drops the oldest.
    const current = market.bounds(length, bars.at(-1)!.time).end > now ? bars.pop() : undefined;
    const { price, time } = market.last(instrument, now);
    return {
      body: {
        provider: 'ctrader',
        schema: 1,
        symbol,
        period,
        epoch: String(epoch),
        volumeKind: 'ticks',
        ...(history && { bars: bars.slice(-count) }),
        closed: bars.at(-1),
        current,
        historyReady: true,
        historyPending: false,
        digits: found.digits,
        minTick: found.lead.tickSize,
        bid: price,
        ask: price + found.lead.tickSize,
        quoteTime: time,
        connected: true,
      },
    };
  }

  return {
    code,
    session() {
      const { start } = faults.ctrader;
      // Any state but "ready" is told as a flag of its own name, so "idle" gives { idle: true }
      // and no code.
      const told =
        start === 'ready' ? { port: ctraderPort, readOnly: true, code: code() } : { [start]: true };
      return { ok: true, provider: 'ctrader', ...told };
    },
    answer({ path, query, code: sent }: RelayCall): RelayAnswer | undefined {
      const { start, notReadOnly } = faults.ctrader;
      // No answer means nothing is listening, so this goes before the check of the code.
      if (faults.relays.down || start === 'idle') return undefined;
      // Comes before the paths: a wrong code gets 401 even where the path doesn't exist.
      if (sent !== code()) return { status: 401, body: { error: 'Code refusé.' } };
      if (path === '/ctrader-chart') return chart(query);
      // The lead contract is internal and is taken out of each row.
      if (path === '/ctrader-symbols') return { body: { symbols: symbols.map(({ lead, ...row }) => row) } };
      if (path !== '/ctrader-status') return { status: 404, body: {} };
      // In states other than "ready" and "idle" the relay does answer, but reports that it isn't
      // ready.
      const account = { environment: 'demo', broker: 'Courtier simulé', ready: start === 'ready' };
      return { body: { provider: 'ctrader', schema: 1, readOnly: !notReadOnly, ...account } };
    },
  };
}
