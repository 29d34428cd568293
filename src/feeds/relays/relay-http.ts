import { endpoints, originPatterns } from '../../shell/endpoints';
import { host } from '../../shell/host';
import { askFor, isAllowed } from '../../shell/net/permission';
import { anonymous } from '../../shell/net/request';

/** Ports of the IBKR relays: the main one, the read-only one of the charts and that of the replays. */
export const ibkrPorts = { main: 8765, charts: 8776, replay: 8777 } as const;

/** Where the session area keeps the code of the IBKR relay that last proved its connection to TWS. */
export const ibkrRelaySessionKey = 'ibkrRelaySession';

/** One request to a relay on this computer. */
export interface RelayCall {
  port: number;
  path: string;
  query?: Record<string, string | number | undefined>;
  /** Sent as the bearer code; a request without one carries no such header. */
  code?: string;
  /** Makes the request a POST of this record. */
  body?: object;
  signal?: AbortSignal;
}

/** Sends a request to a relay. */
export type RelayRequest = (call: RelayCall) => Promise<Response>;

/** Asks a relay on this computer: without cookies, past every cache, and never led elsewhere. */
export const askRelay: RelayRequest = ({ port, path, query = {}, code, body, signal }) => {
  const parameters = new URLSearchParams();
  for (const [name, value] of Object.entries(query))
    if (value !== undefined) parameters.set(name, String(value));
  const search = parameters.size ? `?${parameters}` : '';
  return fetch(`${endpoints.loopback.url}:${port}${path}${search}`, {
    method: body ? 'POST' : 'GET',
    headers: {
      ...(code && { Authorization: `Bearer ${code}` }),
      ...(body && { 'Content-Type': 'application/json' }),
    },
    body: body && JSON.stringify(body),
    ...anonymous,
    signal,
  });
};

/** The record in an answer; nothing when its body is none. */
export async function readRecord<Reply extends object>(
  answer: Response,
): Promise<Partial<Reply> | undefined> {
  const record: unknown = await answer.json().catch(() => undefined);
  return record && typeof record === 'object' && !Array.isArray(record) ? record : undefined;
}

/** What a relay says went wrong, as far as it can be shown. */
export function errorText(record: { error?: unknown } | undefined): string | undefined {
  const text = typeof record?.error === 'string' ? record.error.trim() : '';
  return text.slice(0, 500) || undefined;
}

/** The code of the IBKR relay in use, if any. */
export async function ibkrRelayCode(): Promise<string | undefined> {
  const code = (await host().storage.session.get(ibkrRelaySessionKey))[ibkrRelaySessionKey];
  return typeof code === 'string' && code.trim() ? code : undefined;
}

const loopback = () => ({ origins: originPatterns('loopback') });

/** Whether the browser lets the workstation reach the programs on this computer. */
export async function isLoopbackAllowed(): Promise<boolean> {
  return isAllowed(loopback(), 'refused').catch(() => false);
}

/** Asks the trader to let the workstation reach the programs on this computer; only a click may lead here. */
export async function askForLoopback(): Promise<boolean> {
  return askFor(loopback(), 'refused').catch(() => false);
}
