import { type CashFlow, isPositive, withoutFlows } from './cash-flows';

/** A closing as its return needs it. `net` is in USD, after costs. */
export interface ReturnTrade {
  net: number;
  usd?: boolean;
  entry?: { time?: number };
  exit: { time: number; sequence?: number };
}

/** A closing's net as a share of the capital realised before it. */
export type ReturnRecord =
  | { index: number; ready: true; value: number; equityBefore: number; equityAfter: number }
  | { index: number; ready: false; reason: string };

/** The returns of one account's closings, each at the position of its trade. */
export interface ReturnSeries {
  ready: boolean;
  n: number;
  reason?: string;
  startingBalance?: number;
  records: ReturnRecord[];
}

/** What is known of an account's capital. */
export interface Capital {
  startingBalance?: number;
  flowsKnown?: boolean;
  cashFlows?: readonly CashFlow[];
}

interface Refused {
  ready: false;
  n: number;
  reason: string;
}

/** The geometric mean of the chosen closings, or why there is none. */
export type GeometricSummary =
  { ready: true; n: number; mean: number; logSum: number; sessions: number; note: string } | Refused;

function seriesRefusal(
  trades: readonly ReturnTrade[],
  { startingBalance, flowsKnown, cashFlows = [] }: Capital,
): string | undefined {
  if (!isPositive(startingBalance)) return 'Capital initial positif documenté indisponible.';
  if (!flowsKnown) return 'Dépôts et retraits de la période non documentés.';
  if (!withoutFlows(cashFlows))
    return 'Flux de trésorerie externes présents ou inconnus : rendement par clôture non calculé.';
  if (!trades.every(trade => Number.isFinite(trade.exit?.time)))
    return 'Chronologie des clôtures incomplète.';
}

function tradeRefusal({ net, usd, entry, exit }: ReturnTrade, capital: number): string | undefined {
  if (!Number.isFinite(net) || usd === false) return 'PnL net en USD indisponible.';
  if ((entry?.time ?? exit.time) > exit.time) return 'Une clôture précède son entrée.';
  if (!(capital > 0)) return 'Capital réalisé nul ou négatif avant la clôture.';
  if (net / capital <= -1) return 'Perte de 100 % ou plus : capital réalisé épuisé.';
  if (!Number.isFinite(net / capital) || !Number.isFinite(capital + net))
    return 'Capital ou rendement hors plage numérique.';
}

/** The return of each closing. One that has none leaves the capital unknown for all later ones. */
export function closedTradeReturnSeries(trades: readonly ReturnTrade[], known: Capital = {}): ReturnSeries {
  const { startingBalance } = known;
  let reason = seriesRefusal(trades, known);
  const ordered = trades.map((trade, index) => ({ trade, index, sequence: trade.exit?.sequence ?? index }));
  if (!reason) ordered.sort((a, b) => a.trade.exit.time - b.trade.exit.time || a.sequence - b.sequence);
  const records = new Array<ReturnRecord>(trades.length);
  let capital = startingBalance ?? 0;
  for (const { trade, index } of ordered) {
    reason ??= tradeRefusal(trade, capital);
    if (reason) {
      records[index] = { index, ready: false, reason };
      continue;
    }
    const equityBefore = capital;
    capital += trade.net;
    records[index] = {
      index,
      ready: true,
      value: trade.net / equityBefore,
      equityBefore,
      equityAfter: capital,
    };
  }
  return { ready: !reason, n: trades.length, reason, startingBalance, records };
}

/** The one return that, repeated, gives what all the returns gave together. */
export function geometricMeanReturn(
  returns: readonly number[],
): { ready: true; n: number; mean: number; compounded: number; logSum: number } | Refused {
  const n = returns.length;
  const refuse = (reason: string): Refused => ({ ready: false, n, reason });
  if (!n) return refuse('Aucune clôture complète sélectionnée.');
  if (!returns.every(Number.isFinite)) return refuse('Rendement net non numérique dans la sélection.');
  if (returns.some(value => value <= -1))
    return refuse('Perte de 100 % ou plus : capital épuisé, logarithme non défini.');
  let [logSum, lost] = [0, 0];
  for (const value of returns) {
    // Compensated: thousands of tiny terms would otherwise lose their last digits.
    const term = Math.log1p(value) - lost;
    const sum = logSum + term;
    lost = sum - logSum - term;
    logSum = sum;
  }
  const [mean, compounded] = [Math.expm1(logSum / n), Math.expm1(logSum)];
  if (!Number.isFinite(mean + compounded)) return refuse('Rendement composé hors plage numérique.');
  return { ready: true, n, mean, compounded, logSum };
}

/** The geometric mean of the chosen closings, which may come from several replays. */
export function summarizeGeometricClosures(
  trades: readonly { geometric?: ReturnRecord; replayId?: string }[],
  { unit = 'usd', live = false }: { unit?: string; live?: boolean } = {},
): GeometricSummary {
  const n = trades.length;
  const refuse = (reason: string): Refused => ({ ready: false, n, reason });
  if (unit !== 'usd')
    return refuse('Un capital en USD est nécessaire ; les points ne sont pas un rendement du compte.');
  if (live) return refuse('Capital initial historique et dépôts/retraits du compte non documentés.');
  const returns: number[] = [];
  for (const { geometric } of trades) {
    if (!geometric?.ready) return refuse(geometric?.reason ?? 'Capital initial du replay non enregistré.');
    returns.push(geometric.value);
  }
  const result = geometricMeanReturn(returns);
  if (!result.ready) return result;
  const sessions = new Set(trades.map(({ replayId }) => replayId)).size;
  const replays = sessions > 1 ? ` · ${sessions} replays indépendants, sans capital commun` : '';
  const note = `${n} clôture(s) nette(s) · capital réalisé avant chaque clôture${replays}. Non annualisé.`;
  return { ready: true, n, mean: result.mean, logSum: result.logSum, sessions, note };
}
