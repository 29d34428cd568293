/*
 * Answers for the news side of the IBKR relay, either once as JSON or repeatedly over an event
 * stream. Both forms normally send the same snapshot, rebuilt at each call from the press, the
 * clock and the current faults. A request is noted first, then needs a running relay, then passes
 * the general faults, and only then has its bearer code checked. Open streams share one set, so
 * that a single action can cut them all.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { json } from 'node:stream/consumers';
import { hour } from '../../src/market-time/time/clock';
import { type RelayState, relayPorts, relayVersion } from '../relays/state';
import { spoil } from '../spoil';
import type { ServiceWorld } from '../world';
import { standing } from './press';

const names = { BZ: 'Benzinga Pro', 'DJ-GM': 'Dow Jones Institutional News', DJNL: 'Dow Jones Newsletters' };

/** The three news paths of the IBKR relay. */
export function createRelayNews(world: ServiceWorld, state: RelayState) {
  const { press, clock, faults } = world;
  const streams = new Set<ServerResponse>();
  faults.onAction(action => {
    // Destroying a stream leads to its close handler, which stops the timer and takes it out of
    // the set.
    if (action === 'cutNews') for (const stream of streams) stream.destroy();
  });

  function provider(code: string) {
    const isRefused = faults.press.relay === 'no-rights';
    const reports = code === 'DJNL' || isRefused ? [] : standing(press.carried(code, clock.now() - 6 * hour));
    // Reports from before the clock's starting point count as historical unless published by hand.
    // With five reports, two of them later than that point, the counts are 2 live and 3
    // historical.
    const live = reports.filter(({ at, instant }) => instant || at >= clock.played.at);
    // Two providers may carry the same story, so the code is part of the id: story 7 becomes BZ$7
    // and DJ-GM$7.
    const rows = reports.map(({ id, title, at, link }) => ({
      id: `${code}$${id}`,
      headline: title,
      provider: code,
      time: at,
      link,
    }));
    // Reports come newest first, so index 0 is the latest. With none, the last two fields are
    // undefined and vanish from the JSON.
    const reception = {
      liveRequested: true,
      liveReceived: live.length,
      historicalReceived: reports.length - live.length,
      headlines: reports.length,
      liveHealthyRequests: isRefused ? 0 : 1,
      liveErrors: isRefused ? [10089] : [],
      lastLiveReceived: live[0]?.at,
      lastPublished: reports[0]?.at,
    };
    return { code, rows, reception };
  }

  function snapshot() {
    if (faults.relays.twsClosed)
      return { connected: false, providers: {}, headlines: [], twsMessage: 'TWS est fermé.' };
    const providers = faults.press.relay === 'newsletters-only' ? { DJNL: names.DJNL } : names;
    const all = Object.keys(providers).map(provider);
    const total = (name: 'liveReceived' | 'historicalReceived') =>
      all.reduce((sum, one) => sum + one.reception[name], 0);
    return {
      connected: true,
      providersReady: true,
      providers,
      providerStates: Object.fromEntries(all.map(({ code, reception }) => [code, reception])),
      headlines: all.flatMap(({ rows }) => rows).sort((a, b) => b.time - a.time),
      newsSchema: 2,
      liveReceived: total('liveReceived'),
      historicalReceived: total('historicalReceived'),
      errorCodes: [...new Set(all.flatMap(({ reception }) => reception.liveErrors))],
      newsLines: all.length,
      quoteLines: 0,
      relayVersion: faults.relays.old ? relayVersion.old : relayVersion.current,
      ...(!isOld() && { allProvidersDiagnostics: 1, providerDiagnostics: 1, paidServicesDiagnostics: 1 }),
    };
  }

  const isOld = () => faults.press.relay === 'too-old';
  // Read afresh at each use, so a stream opened under an earlier code is closed at its next tick.
  const runningCode = () => (faults.relays.down ? undefined : state.running.get(relayPorts.ibkr)?.code);

  function stream(response: ServerResponse, code: string): void {
    response
      .writeHead(200, { 'Content-Type': 'text/event-stream', 'Cache-Control': 'no-store' })
      .flushHeaders();
    let last = { text: '', at: 0 };
    function tell(): void {
      const fault = faults.press.relay;
      if (runningCode() !== code || fault === 'no-stream') return void response.destroy();
      if (fault === 'silent') return;
      const text =
        fault === 'broken'
          ? '{"connected":'
          : fault === 'oversized'
            ? 'x'.repeat(3_000_000)
            : JSON.stringify(snapshot());
      // Unchanged text is held back until ten seconds have passed on the desk's clock, then sent
      // again.
      if (text === last.text && clock.now() - last.at < 10_000) return;
      last = { text, at: clock.now() };
      response.write(`data: ${text}\n\n`);
    }
    // Faster play shortens the wait, down to 50 ms: speed 1 gives 400 ms, speed 4 gives 100 ms.
    // The speed is read once, when the stream opens.
    const timer = setInterval(tell, Math.max(50, 400 / clock.played.speed));
    streams.add(response);
    response.on('close', () => {
      clearInterval(timer);
      streams.delete(response);
    });
    // Comes after the close handler is set, because this first call may already destroy the
    // response.
    tell();
  }

  return async (request: IncomingMessage, response: ServerResponse, path: string): Promise<void> => {
    const send = (status: number, body: object = {}) =>
      void response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(body));
    press.note(path);
    const code = runningCode();
    if (!code) return void request.socket.destroy();
    if (await spoil(world, path, response)) return;
    if (request.headers.authorization !== `Bearer ${code}`) return send(401);
    if (path === '/ibkr-news-stream')
      return faults.press.relay === 'no-stream' ? send(404) : stream(response, code);
    const asked = request.method === 'POST' ? ((await json(request)) as { provider?: string }) : {};
    // The provider asked for affects only the status; the snapshot covers them all.
    send(asked.provider && isOld() ? 400 : 200, snapshot());
  };
}
