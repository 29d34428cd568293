/*
 * Answers the REST calls of a simulated trading service from the tape, the played clock, the
 * contracts and the tokens. A request is read whole and meets its fault first; only then are its
 * method, body and token checked and its path looked up. A handler returns plain fields or throws
 * a Refusal, and both leave in one envelope with status 200, so a client has to read success and
 * not just the status. The orders, positions and trades listed here are fixed as empty.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { setTimeout as wait } from 'node:timers/promises';
import type { DeskClock } from './clock';
import type { Contracts } from './contracts';
import type { Faults } from './faults';
import type { BarLength, Tape } from './tape';
import type { Tokens } from './tokens';

/** What the simulated service is made of. */
export interface ServiceWorld {
  tape: Tape;
  clock: DeskClock;
  faults: Faults;
  contracts: Contracts;
  tokens: Tokens;
}

type Fields = Record<string, unknown>;

/** A request that the service answers, but refuses. */
class Refusal extends Error {
  constructor(
    readonly errorCode: number,
    message: string,
  ) {
    super(message);
  }
}

const accounts = [
  { id: 4101, name: '50K-EVAL-4101', balance: 51_240.5, canTrade: true, isVisible: true, simulated: true },
  { id: 4102, name: 'PRACTICE-4102', balance: 150_000, canTrade: true, isVisible: true, simulated: true },
];

const mostBars = 20_000;
/**
 * Ms of one unit, indexed by the unit of a request: 1 is a second, 2 a minute, 3 an hour. The 0
 * only fills the first place, since units below 1 are refused; unit 4, days, goes another way.
 */
const unitLengths = [0, 1_000, 60_000, 3_600_000];

/** The bars of one contract, unit and window; what the window cuts is only shown as a partial bar. */
function retrieveBars({ tape, clock, contracts }: ServiceWorld, body: Fields): Fields {
  const instrument = contracts.instrument(body.contractId);
  if (!instrument) throw new Refusal(1, 'Contract not found.');
  const unit = Number(body.unit);
  const size = Number(body.unitNumber);
  const limit = Number(body.limit);
  const from = Date.parse(String(body.startTime));
  // A window that reaches into the future ends at the played time, or the bars would give away
  // trading yet to come.
  const end = Math.min(Date.parse(String(body.endTime)), clock.now());
  const whole = [unit, size, limit].every(value => Number.isInteger(value) && value > 0);
  // An unreadable date is NaN, Math.min passes NaN on, and so does the sum; one check thus covers
  // both dates.
  if (!whole || unit > 4 || limit > mostBars || !Number.isFinite(from + end))
    throw new Refusal(2, 'Invalid history request.');

  const length: BarLength = unit === 4 ? { days: size } : { ms: unitLengths[unit] * size };
  const last = tape.bounds(length, end);
  // Without partial bars the window ends at the edge of a bar. With minutes and both end and clock
  // at 10:02:30, the last bar would close at 10:03, so until falls back to 10:02. If the clock is
  // already past 10:03, the same end gives 10:03 and the bar comes whole.
  const until = body.includePartialBar ? end + 1 : last.end <= clock.now() ? last.end : last.start;
  const bars = tape.bars(instrument, length, from, until, limit);
  return { bars: bars.map(({ time, ...prices }) => ({ t: new Date(time).toISOString(), ...prices })) };
}

type Route = (world: ServiceWorld, body: Fields, userName: string) => Fields;

const routes: Record<string, Route> = {
  '/Auth/validate': ({ tokens }, _body, userName) => ({ newToken: tokens.issue(userName) }),
  '/Account/search': () => ({ accounts }),
  '/Contract/available': ({ contracts }) => ({ contracts: contracts.available }),
  '/Contract/searchById': ({ contracts }, { contractId }) => {
    const contract = contracts.find(contractId);
    if (!contract) throw new Refusal(1, 'Contract not found.');
    return { contract };
  },
  '/History/retrieveBars': retrieveBars,
  '/Order/search': () => ({ orders: [] }),
  '/Order/searchOpen': () => ({ orders: [] }),
  '/Position/searchOpen': () => ({ positions: [] }),
  '/Trade/search': () => ({ trades: [] }),
};

/**
 * Takes whatever name and key are given, as long as neither is empty; the key 'refuse' gets error
 * 3.
 */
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
): { status: number; reply?: Fields } {
  const route = routes[path];
  const userName = world.tokens.userOf(authorization.replace(/^Bearer /, ''));
  // Signing in is the one path without a token, and it has no route. Below, a missing route
  // therefore means a sign-in, and a found route means that userName is set. An unknown path
  // without a token gives 401, not 404.
  if (path !== '/Auth/loginKey') {
    if (!userName) return { status: 401 };
    if (!route) return { status: 404 };
  }
  try {
    const fields = route ? route(world, body, userName!) : signIn(world, body);
    return { status: 200, reply: { ...fields, success: true, errorCode: 0, errorMessage: null } };
  } catch (error) {
    // Only a Refusal becomes an answer. Other errors go on to the caller, so that a bug doesn't
    // pass for a refusal by the service.
    if (!(error instanceof Refusal)) throw error;
    const { errorCode, message } = error;
    return { status: 200, reply: { success: false, errorCode, errorMessage: message } };
  }
}

/** Answers one REST request of the simulated VevozudU service; `path` is the part after its base path. */
export async function serveVevozudu(
  world: ServiceWorld,
  request: IncomingMessage,
  response: ServerResponse,
  path: string,
): Promise<void> {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk);
  const fault = world.faults.take(path);
  if (fault?.delay) await wait(fault.delay);
  // The response is never ended, so the client waits until its own time limit.
  if (fault?.answer === 'silence') return;

  const send = (status: number, text = '') => {
    response.writeHead(status, { 'Content-Type': 'application/json', 'Cache-Control': 'no-store' });
    response.end(text);
  };
  // The first fault that fits wins: one with both a status and an errorCode sends the status with
  // an empty body.
  if (fault?.answer === 'malformed') return send(200, '{"success":true,"bars":[{"t":');
  if (fault?.status) return send(fault.status);
  if (fault?.errorCode)
    return send(
      200,
      JSON.stringify({ success: false, errorCode: fault.errorCode, errorMessage: 'Request refused.' }),
    );

  let body: Fields | null;
  try {
    body = JSON.parse(Buffer.concat(chunks).toString());
  } catch {
    // Text that isn't JSON ends in the same 400 as a bare number or null.
    body = null;
  }
  if (request.method !== 'POST' || !body || typeof body !== 'object') return send(400);
  const { status, reply } = answer(world, path, body, request.headers.authorization);
  // A 401 or 404 has no reply, and undefined makes send fall back to its empty text.
  send(status, reply && JSON.stringify(reply));
}
