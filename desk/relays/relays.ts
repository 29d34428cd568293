import type { AnswerFault } from '../faults';
import type { ServiceWorld } from '../world';
import { createConnector } from './connector';
import { createCTraderRelay, ctraderPort } from './ctrader';
import { createIbkrRelay } from './ibkr';
import { createRithmicRelay, isRithmicPort } from './rithmic';
import { RelayState } from './state';
import type { Fields, RelayAnswer, RelayWrite } from './trading/requests';

/** One request to a relay. */
export interface RelayCall {
  port: number;
  path: string;
  query: URLSearchParams;
  code: string;
  /** Of a POST. */
  body?: Fields;
  /** The broker turns the order down after the relay has accepted it. */
  rejected?: boolean;
}

/** What travels back: an answer, perhaps one that breaks off; none ever; or nothing listens at that port. */
export type RelayOutcome = { status: number; text: string; cut?: boolean } | 'silence' | 'absent';

function spoiled(fault: AnswerFault, { status = 200, body }: RelayAnswer, isWrite: boolean): RelayOutcome {
  const json = (status: number, body: object) => ({ status, text: JSON.stringify(body) });
  const { id: _, ids, brackets, ...rest } = body as Fields;
  const error = fault.errorMessage ?? (isWrite ? undefined : 'Refused.');
  switch (fault.answer) {
    case 'silence':
      return 'silence';
    case 'malformed':
    case 'cut':
      return { status: 200, text: '{"data":', cut: fault.answer === 'cut' };
    case 'no-id':
      return json(status, rest);
    case 'wrong-ids':
      return json(status, { ...body, ids: ids && [1, 1], brackets: brackets && [[1, 1]] });
    case 'uncertain':
      return json(fault.status ?? 502, { error: error ?? 'Transmission incertaine.', uncertain: true });
    default:
      return fault.status || fault.errorCode ? json(fault.status ?? 400, { error }) : json(status, body);
  }
}

/** The programs on the trader's own computer, without the way to them. */
export function createLocalPrograms(world: ServiceWorld) {
  const { faults, clock, relayBrokers } = world;
  const state = new RelayState(faults);
  const ibkr = createIbkrRelay(world, state);
  const rithmic = createRithmicRelay(world, state);
  const ctrader = createCTraderRelay(world);

  /** The actions of the IBKR relay share a path: a fault names one as "/ibkr-order:cancel" or "/ibkr-order:close". */
  function faultOf({ path, body }: RelayCall): AnswerFault | undefined {
    const names = [body?.intent, body?.action].flatMap(name => (name ? `${path}:${name}` : []));
    for (const name of [...names, path]) {
      const fault = faults.take(name);
      if (fault) return fault;
    }
  }

  async function respond(call: RelayCall): Promise<RelayOutcome> {
    const { port, path, body } = call;
    const fault = faultOf(call) ?? {};
    const write: RelayWrite | undefined = body && { time: clock.now(), path, body };
    if (write && path !== '/ibkr-stop')
      relayBrokers[isRithmicPort(port) ? 'rithmic' : 'ibkr'].sent.push(write);

    function serve(): RelayAnswer | undefined {
      if (port === ctraderPort) return ctrader.answer(call);
      const answer = (isRithmicPort(port) ? rithmic : ibkr)({
        ...call,
        rejected: fault.answer === 'rejected',
      });
      if (write && answer) Object.assign(write, { reply: answer.body, status: answer.status ?? 200 });
      return answer;
    }
    const needsAnswer = ['rejected', 'no-id', 'wrong-ids', undefined].includes(fault.answer);
    const early = fault.done ? serve() : undefined;
    if (fault.delay) await new Promise(done => setTimeout(done, fault.delay! / clock.played.speed));
    const isLost = !fault.done && (!needsAnswer || fault.status || fault.errorCode);
    const answer = isLost ? { body: {} } : fault.done ? early : serve();
    if (!answer) return 'absent';
    // The IBKR relay tells its doubt in an answer that succeeds.
    const status = fault.status ?? (fault.answer === 'uncertain' && !isRithmicPort(port) ? 200 : undefined);
    return spoiled({ ...fault, status }, answer, write !== undefined);
  }

  const codes = () => ({ ...state.codes(), [ctraderPort]: ctrader.code() });
  return { state, codes, connector: createConnector(world, state, ctrader.session), respond };
}
