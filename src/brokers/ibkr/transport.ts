import { RelayError } from '../../feeds/relays/relay-error';
import { askRelay, errorText, ibkrPorts, type RelayCall, readRecord } from '../../feeds/relays/relay-http';
import { isTimeout, messageOf } from '../../shell/net/failures';
import type { TwsMode } from './snapshot';
import { ibkrLate } from './times';

const unreachable =
  'Relais IBKR injoignable sur le port 8765. Vérifie qu’il est lancé et que Chrome autorise l’accès local.';

/** Asks the IBKR relay for its accounts. A failure tells whether the relay refused, so that nothing happened. */
export async function askIbkr<Reply extends object>(
  call: Pick<RelayCall, 'path' | 'query' | 'body' | 'code'>,
): Promise<Partial<Reply>> {
  let answer: Response;
  const signal = AbortSignal.timeout(ibkrLate.answer);
  try {
    answer = await askRelay({ ...call, port: ibkrPorts.main, signal });
  } catch (error) {
    const isNetwork = error instanceof TypeError || isTimeout(error);
    throw isNetwork ? new RelayError(unreachable, { unreachable: true }) : error;
  }
  const { status, ok } = answer;
  const reply = await readRecord<Reply>(answer);
  if (!ok) {
    const rejected = status >= 400 && status < 500;
    const told = errorText(reply as { error?: unknown });
    const silent = rejected ? 'Le relais IBKR a refusé la demande.' : 'Relais IBKR indisponible.';
    throw new RelayError(
      status === 401 ? 'Code du relais IBKR refusé. Relie le relais en cours.' : (told ?? silent),
      { status, rejected },
    );
  }
  // The time may end while the body is still on its way.
  if (!reply && signal.aborted) throw new RelayError(unreachable, { unreachable: true });
  if (!reply) throw new RelayError('Réponse invalide du relais IBKR.');
  return reply;
}

/** The relay that the trader asked for: one in another mode, or with other rights, is not adopted. */
export interface IbkrProfile {
  mode: TwsMode;
  orders: boolean;
}

/** The message of a failure of the IBKR relay. */
export const ibkrMessage = (error: unknown) => messageOf(error, 'Relais IBKR indisponible.');

/** The executions that TWS has told the relay of. The trade history checks each row. */
export interface IbkrExecutions {
  mode: TwsMode;
  executions: Record<string, unknown>[];
}

/** Reads the executions of all accounts; a relay that is too old answers 404. */
export const readExecutions = (code: string) => askIbkr<IbkrExecutions>({ path: '/ibkr-executions', code });
