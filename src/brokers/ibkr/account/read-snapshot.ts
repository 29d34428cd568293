import { ibkrDatedMicroRoot, ibkrFutureMonth } from '../../../feeds/relays/ibkr-contracts';
import { equityConId } from '../../../feeds/relays/ibkr-equities';
import { RelayError } from '../../../feeds/relays/relay-error';
import { leadIndexMonth } from '../../../market-time/time/lead-month';
import { type IbkrRelaySnapshot, relayFuture } from '../snapshot';
import { askIbkr } from '../transport';

/** The account that a read details, and the instrument that it quotes. */
export interface Subject {
  account?: string;
  instrument?: string;
}

function queryFor({ account, instrument: symbol }: Subject, known: IbkrRelaySnapshot | undefined) {
  const now = Date.now();
  const month = leadIndexMonth(now);
  const query: Record<string, string | undefined> = { month, account };
  if (!symbol) return query;
  if (equityConId(symbol) !== undefined || ibkrDatedMicroRoot(symbol))
    query.chartSymbol = symbol.toUpperCase();
  const chartMonth = ibkrFutureMonth(symbol, now);
  if (chartMonth && chartMonth !== month) query.chartMonth = chartMonth;
  if (chartMonth && account)
    query.chartSymbol = relayFuture(known, symbol, now)?.symbol ?? symbol.toUpperCase();
  return query;
}

/** Asks the relay for its accounts. `known` is the last snapshot, which names the contracts. */
export async function readSnapshot(
  code: string,
  subject: Subject = {},
  known?: IbkrRelaySnapshot,
): Promise<IbkrRelaySnapshot> {
  const query = queryFor(subject, known);
  const reply = await askIbkr<IbkrRelaySnapshot>({ path: '/ibkr-account', query, code });
  if (!Array.isArray(reply.accounts)) throw new RelayError('Liste de comptes IBKR invalide.');
  return reply as IbkrRelaySnapshot;
}

/** A snapshot with the details that earlier reads gave of the accounts, as long as TWS is the same. */
export function withEarlierDetails(
  next: IbkrRelaySnapshot,
  before: IbkrRelaySnapshot | undefined,
): IbkrRelaySnapshot {
  const earlierDetails = new Map(next.connected && before?.mode === next.mode ? before?.earlierDetails : []);
  if (next.accountDetail?.ready) earlierDetails.set(next.accountDetail.account, next.accountDetail);
  return { ...next, earlierDetails };
}
