/*
 * Plays a run forward one source bar at a time, changing the one `RunState` in place. `step` first
 * settles a contract change or a hole, then opens the bar in the market and reads the bias, and
 * only then exits at the open or looks for an entry, tests stop and target within the bar and
 * completes it. Trades end through `close`, which carries the balance from one trade to the next.
 * Bars must come in rising order, with `finishRun` after the last.
 */
import { verdictOf } from '../bias/verdicts';
import type { HistoryBar } from '../types';
import { considerEntry } from './entry';
import { completeSourceBar, decide, emptyMarket, openSourceBar } from './market';
import { closedTrade, type Exit, overdue, recordExcursion, stopOrTarget, trailStop } from './position';
import type { RunState } from './state';
import type { BacktestResult, TestPosition } from './types';

const closingTime = 'Heure de fermeture';

function close(run: RunState, exit: Exit, time: number, index: number): void {
  const { plan, result } = run;
  const trade = closedTrade(plan.config, run.position!, exit, time, index, result.balance);
  result.trades.push(trade);
  result.balance = trade.balance;
  if (trade.ambiguous) result.ambiguous++;
  run.position = undefined;
}

/** Closes at the last price that is known, dated at the end of its bar or at `latest` before it. */
function closeAtLast(run: RunState, reason: string, latest: number): void {
  const { time, c } = run.last!;
  // A last bar at 600000 with a resolution of 60000 ends at 660000; with `latest` at 630000 the
  // exit is dated 630000.
  close(run, { price: c, reason }, Math.min(latest, time + run.plan.config.resolution), run.lastIndex);
}

/** Prices on both sides of a roll or a hole don't compare: neither a position nor an indicator crosses one. */
function crossBreak(run: RunState, { contractCode, historyBreak }: HistoryBar): void {
  if (run.position)
    closeAtLast(run, historyBreak ? 'Interruption de l’historique' : 'Rollover du contrat', run.last!.time);
  if (run.contractCode !== undefined || historyBreak) {
    run.market = emptyMarket(run.plan);
    // The table must refuse again after the break before its agreement can arm an entry.
    run.wasRefused = false;
    run.last = undefined;
  }
  run.contractCode = contractCode;
}

function exitAtOpen(run: RunState, position: TestPosition, bar: HistoryBar, index: number): void {
  const { config, stopNeedsExit, targetNeedsExit } = run.plan;
  // No bar opened at the cut-off itself, so the exit takes the last price before it and not this
  // later open.
  if (!config.swing && bar.time > position.cutoff) {
    closeAtLast(run, closingTime, position.cutoff);
    return;
  }
  let reason = !config.swing && bar.time === position.cutoff ? closingTime : overdue(config, position, bar);
  if (!reason && !stopNeedsExit && !targetNeedsExit && decide(run.market, config.exit))
    reason = 'Condition de sortie';
  if (reason) close(run, { price: bar.o, reason }, bar.time, index);
}

function holdThrough(run: RunState, position: TestPosition, bar: HistoryBar, index: number): void {
  const { plan, market } = run;
  const { config } = plan;
  recordExcursion(position, bar.o);
  // An undecided condition doesn't count as met, so the comparison is strict.
  const condition = (plan.stopNeedsExit || plan.targetNeedsExit) && decide(market, config.exit) === true;
  const exit = stopOrTarget(plan, position, bar, condition);
  if (exit) {
    close(run, exit, bar.time, index);
    return;
  }
  // High and low count only once the bar is survived: after an exit inside it, they may lie beyond
  // the exit.
  recordExcursion(position, bar.h);
  recordExcursion(position, bar.l);
  if (config.atrFactor > 0) trailStop(config, position, market.states.get(config.atrFrame)!.closed, bar.c);
}

/** An entry by bias is made where the table agrees after it had refused. A bias that can't be read arms nothing. */
function followSignal(run: RunState, index: number): void {
  const verdict = verdictOf(run.verdicts!.signals[index]);
  run.signals = verdict === 'free' && run.wasRefused;
  // Refused, unreadable, free arms an entry on the third bar, because an unreadable bias leaves
  // the memory as it was. A second free bar arms nothing.
  if (verdict) run.wasRefused = verdict === 'selection';
}

/** Plays one source bar. */
export function step(run: RunState, bar: HistoryBar, index: number): void {
  const { plan } = run;
  if (bar.historyBreak || bar.contractCode !== run.contractCode) crossBreak(run, bar);
  openSourceBar(run.market, plan, bar);
  // Warm-up bars are followed too, so a refusal before `start` can arm the first bar of the test.
  if (plan.byBias) followSignal(run, index);
  if (bar.time >= plan.config.start && bar.time < plan.config.end) {
    if (run.position) exitAtOpen(run, run.position, bar, index);
    else considerEntry(run, bar, index);
    // Not an `else`: a position opened on this bar must also face its stop and target on it.
    if (run.position) holdThrough(run, run.position, bar, index);
    // Set after the exits, which need the previous bar as the last known price.
    run.last = bar;
    run.lastIndex = index;
  }
  completeSourceBar(run.market, plan, bar);
}

/** Closes what is still open after the last bar. */
export function finishRun(run: RunState): BacktestResult {
  const { position, result } = run;
  const { swing, end, endsAtRollover } = run.plan.config;
  if (!position) return result;
  if (!swing && end >= position.cutoff) closeAtLast(run, closingTime, position.cutoff);
  else closeAtLast(run, endsAtRollover ? 'Fin de la période lead month' : 'Fin du test', end);
  return result;
}
