import type { IncomingMessage, ServerResponse } from 'node:http';
import { text as readText } from 'node:stream/consumers';
import type { BarLength } from '../market/tape';
import type { ServiceWorld } from '../world';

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
const unitLengths = [0, 1_000, 60_000, 3_600_000];

/** Tests replace the clock's Date by a slow one; here it only writes times. */
const RealDate = Date;

/** The bars of one contract, unit and window; what the window cuts is only shown as a partial bar. */
function retrieveBars({ tape, clock, contracts }: ServiceWorld, body: Fields): Fields {
  const instrument = contracts.instrument(body.contractId);
  if (!instrument) throw new Refusal(1, 'Contract not found.');
  const unit = Number(body.unit);
  const size = Number(body.unitNumber);
  const limit = Number(body.limit);
  const from = Date.parse(String(body.startTime));
  const end = Math.min(Date.parse(String(body.endTime)), clock.now());
  const whole = [unit, size, limit].every(value => Number.isInteger(value) && value > 0);
  if (!whole || unit > 4 || limit > mostBars || !Number.isFinite(from + end))
    throw new Refusal(2, 'Invalid history request.');

  const length: BarLength = unit === 4 ? { days: size } : { ms: unitLengths[unit] * size };
  const market = instrument.tape ?? tape;
  const last = market.bounds(length, end);
  const until = body.includePartialBar ? end + 1 : last.end <= clock.now() ? last.end : last.start;
  const bars = market.bars(instrument, length, from, until, limit);
  return { bars: bars.map(({ time, ...prices }) => ({ t: new RealDate(time).toISOString(), ...prices })) };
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
  if (path !== '/Auth/loginKey') {
    if (!userName) return { status: 401 };
    if (!route) return { status: 404 };
  }
  try {
    const fields = route ? route(world, body, userName!) : signIn(world, body);
    return { status: 200, reply: { ...fields, success: true, errorCode: 0, errorMessage: null } };
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    const { errorCode, message } = error;
    return { status: 200, reply: { success: false, errorCode, errorMessage: message } };
  }
}

/** One answer as it goes over the wire. */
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
  const fault = world.faults.take(path);
  if (fault?.delay) await new Promise(done => setTimeout(done, fault.delay! / world.clock.played.speed));
  if (fault?.answer === 'silence') return undefined;
  if (fault?.answer === 'malformed') return { status: 200, text: '{"success":true,"bars":[{"t":' };
  if (fault?.status) return { status: fault.status, text: '' };
  if (fault?.errorCode) {
    const refusal = { success: false, errorCode: fault.errorCode, errorMessage: 'Request refused.' };
    return { status: 200, text: JSON.stringify(refusal) };
  }

  let body: Fields | null;
  try {
    body = JSON.parse(text);
  } catch {
    body = null;
  }
  if (!body || typeof body !== 'object') return { status: 400, text: '' };
  const { status, reply } = answer(world, path, body, authorization);
  return { status, text: reply ? JSON.stringify(reply) : '' };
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
  if (!sent) return;
  response.writeHead(sent.status, { 'Content-Type': 'application/json', 'Cache-Control': 'no-store' });
  response.end(sent.text);
}
