import { RelayError } from '../../relays/relay-error';
import { type MiniRun, type MiniSeries, regularStock } from '../state';
import { type RelayReply, requestRelay } from './request';
import type { GroupRow } from './rows';

/** The relay's answer to a group of symbols. */
export interface GroupReply {
  provider: string;
  connected: boolean;
  rows: GroupRow[];
  relayVersion: string;
  replayEnd: number;
  error: string;
}

const rejectedFor = 45_000;

/** The failure of an answer that isn't one to a group. */
export const invalidGroup = (): RelayError => new RelayError('Réponse IBKR invalide.');

/** Asks for all symbols at once. One that the relay refuses spoils the group: halving finds it, and it is left out for a while. */
export async function readNativeGroup(
  run: MiniRun,
  group: readonly MiniSeries[],
): Promise<RelayReply<GroupReply>> {
  if (!group.length) return { status: 400, ok: false, payload: {} };
  const { state, loop } = run;
  const query = {
    series: group.map(({ symbol, minutes }) => `${symbol}:${minutes}`).join(','),
    known: group.flatMap(({ symbol, ib }) => (ib?.known ? `${symbol}:${ib.revision}` : [])).join(','),
    replayEnd: state.replayEnd,
    hours: group.some(series => regularStock(state, series)) ? 'regular' : undefined,
  };
  const reply = await requestRelay<GroupReply>(run, '/ibkr-mini-charts', query, 2400);
  if (reply.status !== 400) return reply;
  if (group.length === 1) {
    loop.rejected.set(group[0].symbol, Date.now() + rejectedFor);
    return reply;
  }

  const middle = Math.ceil(group.length / 2);
  const first = await readNativeGroup(run, group.slice(0, middle));
  if (!first.ok && first.status !== 400) return first;
  const second = await readNativeGroup(run, group.slice(middle));
  if (!first.ok || (!second.ok && second.status !== 400)) return second;
  if (!second.ok) return first;
  const [earlier, later] = [first.payload.rows, second.payload.rows];
  if (!Array.isArray(earlier) || !Array.isArray(later)) throw invalidGroup();
  return { ...first, payload: { ...first.payload, rows: [...earlier, ...later] } };
}
