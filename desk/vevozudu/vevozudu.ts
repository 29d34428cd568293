/*
 * Plays the HTTP side of the service: sign-in, contracts, price history and, through
 * `answerOrderPath`, orders. `serveVevozudu` reads the request and hands it to `respond`, which
 * logs order calls, applies the limit and any fault, and lets `answer` check the token and run the
 * route. A refusal is still status 200, with `success` false and a code in the body.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { text as readText } from 'node:stream/consumers';
import type { AnswerFault } from '../faults';
import type { BarLength } from '../market/tape';
import type { ServiceWorld } from '../world';
import { answerOrderPath, isOrderPath } from './order-routes';
import { type Fields, Refusal } from './refusal';

const mostBars = 20_000;
/**
 * Indexed by the request's unit, which starts at 1, so the first entry only fills the place. Unit
 * 2 with a `unitNumber` of 5 gives 300,000 ms. Unit 4 is counted in days instead.
 */
const unitLengths = [0, 1_000, 60_000, 3_600_000];

/** Tests replace the clock's Date by a slow one; here it only writes times. */
const RealDate = Date;

/** The bars of one contract, unit and window; what the window cuts is only shown as a partial bar. */
function retrieveBars({ tape, clock, contracts, faults }: ServiceWorld, body: Fields): Fields {
  const instrument = contracts.instrument(body.contractId);
  if (!instrument) throw new Refusal(1, 'Contract not found.');
  const unit = Number(body.unit);
  const size = Number(body.unitNumber);
  const limit = Number(body.limit);
  const from = Date.parse(String(body.startTime));
  // The window never reaches past the played time, so no later bars leak out. An unreadable date
  // stays NaN through `Math.min` and is refused below.
  const end = Math.min(Date.parse(String(body.endTime)), clock.now());
  const whole = [unit, size, limit].every(value => Number.isInteger(value) && value > 0);
  if (!whole || unit > 4 || limit > mostBars || !Number.isFinite(from + end))
    throw new Refusal(2, 'Invalid history request.');

  if (unit === 1 && faults.market.noSeconds) return { bars: [] };

  const length: BarLength = unit === 4 ? { days: size } : { ms: unitLengths[unit] * size };
  const market = instrument.tape ?? tape;
  const last = market.bounds(length, end);
  // Say the last bar runs from 10:00 to 10:05 and the window ends at 10:03. If the clock is past
  // 10:05 the bar is finished and given whole; at 10:03 it is still forming and left out, unless
  // partial bars are asked for.
  const until = body.includePartialBar ? end + 1 : last.end <= clock.now() ? last.end : last.start;
  const bars = market.bars(instrument, length, from, until, limit);
  return { bars: bars.map(({ time, ...prices }) => ({ t: new RealDate(time).toISOString(), ...prices })) };
}

type Route = (world: ServiceWorld, body: Fields, userName: string) => Fields;

const routes: Record<string, Route> = {
  '/Auth/validate': ({ tokens }, _body, userName) => ({ newToken: tokens.issue(userName) }),
  '/Contract/available': ({ contracts }) => ({ contracts: contracts.available }),
  '/Contract/searchById': ({ contracts }, { contractId }) => {
    const contract = contracts.find(contractId);
    if (!contract) throw new Refusal(1, 'Contract not found.');
    return { contract };
  },
  '/History/retrieveBars': retrieveBars,
};

function signIn({ tokens }: ServiceWorld, { userName, apiKey }: Fields): Fields {
  if (!userName || !apiKey || apiKey === 'refuse') throw new Refusal(3, 'Invalid credentials.');
  return { token: tokens.issue(String(userName)) };
}

/** The HTTP status and the record that answer one request. */
function answer(
  world: ServiceWorld,
  path: string,
  body: Fields,
  authorization = '',
  fault?: AnswerFault,
): { status: number; reply?: Fields } {
  const route: Route | undefined = isOrderPath(path)
    ? ({ broker }) => answerOrderPath(broker, path, body, fault)
    : routes[path];
  const userName = world.tokens.userOf(authorization.replace(/^Bearer /, ''));
  // The token is checked before the path, so an unknown path without a valid token gets 401, not
  // 404.
  if (path !== '/Auth/loginKey') {
    if (!userName) return { status: 401 };
    if (!route) return { status: 404 };
  }
  try {
    // Only the sign-in path gets here without a route, and only there may `userName` be undefined.
    const fields = route ? route(world, body, userName!) : signIn(world, body);
    return { status: 200, reply: { ...fields, success: true, errorCode: 0, errorMessage: null } };
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    const { errorCode, message } = error;
    return { status: 200, reply: { success: false, errorCode, errorMessage: message } };
  }
}

/** One answer as it goes over the wire; with the status 0 the connection ends without one. */
export interface WireAnswer {
  status: number;
  text: string;
}

/**
 * Answers one call of the simulated VevozudU service, with the faults that are switched on; nothing when it stays
 * silent. `path` is the part after its base path.
 */
export async function respond(
  world: ServiceWorld,
  path: string,
  text: string,
  authorization?: string,
): Promise<WireAnswer | undefined> {
  const { faults, broker, clock } = world;
  const body = parse(text);
  const logged = body && isOrderPath(path) ? broker.receive(path, body) : undefined;
  // A call over the limit is logged without a reply and ends before a fault is taken for it.
  if (logged && broker.overLimit()) return { status: 429, text: '' };
  const fault = faults.take(path);
  // Runs at most once for each call: early when the fault says `done`, otherwise at the very end.
  // A fault that replaces the answer without `done` therefore leaves the book untouched.
  const carryOut = (): WireAnswer => {
    if (!body) return { status: 400, text: '' };
    const { status, reply } = answer(world, path, body, authorization, fault);
    if (logged) logged.reply = reply;
    return { status, text: reply ? JSON.stringify(reply) : '' };
  };

  // Carrying out first lets an order take effect although its caller sees silence, a cut or an
  // error.
  const early = fault?.done ? carryOut() : undefined;
  // The delay is in played time: 3,000 ms at speed 10 wait 300 real ms.
  if (fault?.delay) await new Promise(done => setTimeout(done, fault.delay! / clock.played.speed));
  if (fault?.answer === 'silence') return undefined;
  if (fault?.answer === 'cut') return { status: 0, text: '' };
  if (fault?.answer === 'malformed') return { status: 200, text: '{"success":true,"bars":[{"t":' };
  if (fault?.status) return { status: fault.status, text: '' };
  if (fault?.errorCode) {
    const { errorCode, errorMessage = 'Request refused.' } = fault;
    return { status: 200, text: JSON.stringify({ success: false, errorCode, errorMessage }) };
  }
  return early ?? carryOut();
}

function parse(text: string): Fields | undefined {
  try {
    const body = JSON.parse(text);
    // `null`, numbers and texts are valid JSON but no record, so they end as status 400 like
    // unreadable text.
    return body && typeof body === 'object' ? body : undefined;
  } catch {
    return undefined;
  }
}

/** Answers one REST request of the simulated VevozudU service. */
export async function serveVevozudu(
  world: ServiceWorld,
  request: IncomingMessage,
  response: ServerResponse,
  path: string,
): Promise<void> {
  const body = await readText(request);
  const { authorization } = request.headers;
  const sent =
    request.method === 'POST' ? await respond(world, path, body, authorization) : { status: 405, text: '' };
  if (sent?.status === 0) response.destroy();
  // Silence returns here with the response still open, so the caller waits on; status 0 has just
  // destroyed the connection.
  if (!sent?.status) return;
  response.writeHead(sent.status, {
    'Content-Type': 'application/json',
    'Cache-Control': 'no-store',
    Date: new RealDate(world.clock.now()).toUTCString(),
  });
  response.end(sent.text);
}
