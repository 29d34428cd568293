import { dollarsPerPoint } from '../../../market-time/levels/price-grid';
import { globexBounds } from '../../../market-time/time/clock';
import type { BrokerView } from '../../../trading/zirivez/types';
import type { OpenEquity } from '../types';

const freshFor = 30_000;

/** What this page has seen of one account in one session. */
export interface EquityWatch {
  account: number;
  session: number;
  peak: number;
  drawdown: number;
  snapshot?: OpenEquity;
}

/** Only the chart's contract has a price: a position elsewhere leaves the account without a value. */
function latentOf(view: BrokerView, now: number): number | undefined {
  const { position, tradePrice, tradeTime = -Infinity } = view;
  const held = view.accountPositions!.filter(({ size }) => size > 0);
  if (!held.length) return 0;
  const factor = dollarsPerPoint(view.contract);
  if (held.length > 1 || !position || !factor || !Number.isFinite(tradePrice) || now - tradeTime > freshFor)
    return undefined;
  return (tradePrice! - position.averagePrice) * position.size * (position.type === 1 ? 1 : -1) * factor;
}

/** The watch after one more look at the account. */
export function watchEquity(before: EquityWatch | undefined, view: BrokerView, now: number): EquityWatch {
  const [account, session] = [view.account.id, globexBounds(now).start];
  const goesOn = before?.account === account && before.session === session;
  let { peak, drawdown } = goesOn ? before : { peak: -Infinity, drawdown: 0 };
  if (!view.accountPositions || view.stale) return { account, session, peak, drawdown };

  const { stats } = view;
  const latent = latentOf(view, now);
  const isFresh = stats?.session === session && now - (stats.observedAt ?? -Infinity) <= freshFor;
  const withLatent = (money: number | undefined) =>
    isFresh && Number.isFinite(money) && Number.isFinite(latent) ? money! + latent! : undefined;
  const equity = withLatent(stats?.balance);
  // Just after an execution balance and positions don't tell of the same trades.
  if (equity !== undefined && !view.before) {
    peak = Math.max(peak, equity);
    drawdown = Math.max(drawdown, peak - equity);
  }
  const snapshot = {
    open: view.accountPositions.reduce((sum, { size }) => sum + size, 0),
    latent,
    net: view.before ? before?.snapshot?.net : withLatent(stats?.daily),
    drawdown: Number.isFinite(peak) ? drawdown : undefined,
  };
  return { account, session, peak, drawdown, snapshot };
}
