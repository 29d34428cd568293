/*
 * Carries a checked submission through to its outcome. Settings are read first, then come the
 * bars, the events that the policies ask for, and the simulation on backtestThread. An error at
 * any step rejects the whole launch, so a caller gets a complete outcome or none.
 */
import { untilAborted } from '../../shell/abortable';
import type { BacktestConfig } from '../run/types';
import { backtestThread } from '../thread/client';
import { priceTerms, readSettings, unsupportedFrame } from './config';
import { earningsEvents, economicEvents, type FoundEvents } from './events';
import { loadTestHistory } from './history';
import { type Submission, textOf } from './submission';
import type { BacktestOutcome, BacktestServices, LaunchWatch } from './types';

/** Loads all that a submitted strategy needs, and runs it. Fails in French, or with the signal's reason. */
export async function launchBacktest(
  submission: Submission,
  services: BacktestServices,
  watch: LaunchWatch,
): Promise<BacktestOutcome> {
  const { signal, say } = watch;
  const settings = readSettings(submission, services);
  // Checked before any loading, so that an impossible unit fails at once.
  const frame = unsupportedFrame(settings);
  if (frame) throw new Error(`Unité ${frame} indisponible avec cette source.`);
  const history = await loadTestHistory(submission, services.getConnection(), watch);

  const found: FoundEvents[] = [];
  if (settings.eventPolicies.news) found.push(await economicEvents(services.economic, settings, watch));
  // loadEarnings takes no signal, so the wait itself is tied to it.
  await untilAborted(services.earnings.loadEarnings(), signal);
  if (settings.eventPolicies.earnings)
    found.push(earningsEvents(services.earnings, settings, textOf(submission.data, 'symbols')));

  // The price terms and events fill the fields that StrategySettings leaves out.
  const config: BacktestConfig = {
    ...settings,
    ...priceTerms(history.traded),
    endsAtRollover: history.endsAtRollover ?? false,
    events: found.flatMap(({ events }) => events),
  };
  const result = await backtestThread.runBacktest(history.bars, config, {
    signal,
    // Rounded down: 199 of 200 shows 99 %.
    progress: (index, total) => say(`Simulation · ${Math.floor((100 * index) / total)} %`),
  });
  // A run stopped in the meantime must not return a result.
  signal.throwIfAborted();
  // Notes on the bars come first, then those on news and earnings.
  const coverage = [history, ...found].flatMap(({ notes }) => notes);
  return { execution: { bars: history.bars, config, instrument: config.instrument, coverage }, result };
}
