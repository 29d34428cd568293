/*
 * Decides at the open of a bar whether a flat run enters, and keeps count of the signals that come
 * to nothing. A signal passes the sessions, the cut-off, the size, the bias and the candle filters
 * in that order, and the first refusal ends the chain. Each signal therefore adds at most one to
 * the detailed counters, and eligible stays equal to the positions opened plus blocked.
 */
import { globexSession, inNewYork, sessionClock } from '../../market-time/time/clock';
import type { BacktestMarketBias } from '../bias/backtest-market-bias';
import { type BiasObjection, verdictCode, verdictOf } from '../bias/verdicts';
import type { HistoryBar } from '../types';
import { candleRestriction } from './candle-filters';
import { decide } from './market';
import { openPosition } from './position';
import { testQuantity } from './sizing';
import type { RunState } from './state';
import type { BacktestConfig, TestPosition } from './types';

function isInSessions(sessions: BacktestConfig['sessions'], time: number): boolean {
  if (!sessions.length) return true;
  const { minute } = sessionClock(time);
  // The end is exclusive. A start after the end wraps over midnight: [1080, 601] takes minutes
  // 1100 and 600, but not 700.
  return sessions.some(([start, end]) =>
    start < end ? minute >= start && minute < end : minute >= start || minute < end,
  );
}

/** What the bias has against an entry; an earlier run over the same bars may have asked already. */
function askBias(
  { plan, market, verdicts }: RunState,
  bias: BacktestMarketBias,
  { time, o }: HistoryBar,
  index: number,
): BiasObjection | undefined {
  const known = verdictOf(verdicts!.entries[index]);
  // An entry is stored as 'free' when the bias had no objection, which keeps it apart from a bar
  // that was not asked about yet.
  if (known) return known === 'free' ? undefined : known;
  const objection = bias.objection(market.states, time, o, plan.config.side);
  verdicts!.entries[index] = verdictCode(objection);
  return objection;
}

/** The position that a signal opens, unless a filter refuses it; those that have a counter are counted. */
function admitted(run: RunState, bar: HistoryBar, index: number): TestPosition | undefined {
  const { plan, market, result } = run;
  const { config } = plan;
  const { states, bias } = market;
  const { time, o } = bar;
  if (!isInSessions(config.sessions, time)) return undefined;
  // The cut-off is set on the date of the Globex session that holds the bar. It goes into the
  // position even for a swing run, where it doesn't stop the entry.
  const cutoff = inNewYork(globexSession(time).date, config.cutoff);
  if (!config.swing && time >= cutoff) return undefined;
  const quantity = testQuantity(o, result.balance, config, run.eventCapAt(time));
  // A size of 0, from a small balance or an event that forbids entries, shows up in blocked but in
  // no counter of its own.
  if (!quantity) return undefined;
  const objection = bias && askBias(run, bias, bar, index);
  if (objection) {
    result.biasBlocked[objection]++;
    return undefined;
  }
  const refusal = candleRestriction(plan.filters, states, o);
  if (!refusal) return openPosition(config, bar, index, quantity, cutoff);
  result[`${refusal.name}Blocked`][refusal.code]++;
  return undefined;
}

/** Decides on an entry at the open of a bar, while flat. */
export function considerEntry(run: RunState, bar: HistoryBar, index: number): void {
  const { plan, market, result } = run;
  const decision = plan.byBias ? run.signals : decide(market, plan.config.entry);
  // Undefined means that the conditions could not be evaluated, while false is a plain no and is
  // not counted.
  if (decision === undefined) result.missing++;
  if (!decision) return;
  result.eligible++;
  run.position = admitted(run, bar, index);
  if (!run.position) result.blocked++;
}
