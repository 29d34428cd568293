/*
 * Polls the relay for all cards at once and picks how to go on from the answer. pollIB needs a
 * relay code; askGroup then sorts the reply: a refused code leads to recover, a route that can't
 * serve the group to serveOlderRelay, and a good group to takeGroup, which stores the rows. Each
 * path gives back the delay to the next poll, and failures end in pollIB. The flags in loop and
 * the times in state.relay carry over between polls, so that quick polls don't repeat slow work.
 */
import { messageOf } from '../../../shell/net/failures';
import { failureOf, isRefusedCode, isUnknownRoute, RelayError } from '../../relays/relay-error';
import { ibkrRelayOutdated } from '../../relays/relay-versions';
import { needsStockArchive } from '../entries';
import { inReplay, type MiniRun, reportIB } from '../state';
import { supportsAlternateFeed } from '../symbols';
import { relayText } from '../texts';
import { pollCompatibleIb, reportCompatibility } from './compatibility';
import { type GroupReply, invalidGroup, readNativeGroup } from './group';
import { takeRow } from './rows';

/** From the start of one live poll to that of the next, in ms. */
export const miniChartIBInterval = 50;

const delays = { replay: 550, waiting: 1000, failed: 2000, settled: 5000 };

/** The other pollers of the run, which this one sets going. */
export interface RelayPollHelpers {
  startStockArchives(): void;
  wakeFallback(): void;
}

/** Has the relay started or linked again, at most every 5 s, and says why where that can't be done. */
async function recover(run: MiniRun, message: string, force: boolean): Promise<void> {
  const { state, loop, startIbkrRelay } = run;
  if (!startIbkrRelay) return reportIB(run, false, message);
  if (Date.now() < state.relay.recoveryAt) return reportIB(run, false, state.ibProblem || message);
  // Counts from the start of the attempt. takeGroup sets it back to 0, so a link lost after a good
  // answer is recovered without that wait.
  state.relay.recoveryAt = Date.now() + 5000;
  reportIB(run, false, 'Connexion automatique au relais IBKR…');
  try {
    await startIbkrRelay({ force });
  } catch (error) {
    if (!loop.signal.aborted) reportIB(run, false, messageOf(error, message));
  }
}

async function upgradeInBackground(run: MiniRun): Promise<void> {
  const { state, updateIbkrRelay } = run;
  const { relay } = state;
  if (!updateIbkrRelay || Date.now() < relay.upgradeAt) return;
  relay.upgradeAt = Date.now() + 45_000;
  try {
    await updateIbkrRelay(relay.code);
    relay.upgradeProblem = '';
  } catch (error) {
    relay.upgradeProblem = messageOf(error);
  }
  // The update can outlast the relay state it began with, so its outcome is shown only if that is
  // still the current one and the cards still use the older routes.
  if (state.relay === relay && state.loop?.compatibility) reportCompatibility(run);
}

async function serveOlderRelay(run: MiniRun, helpers: RelayPollHelpers): Promise<number> {
  const { loop } = run;
  // Read before the next line sets legacy, or the fallback would never be woken.
  const isFirst = !loop.legacy;
  loop.compatibility = loop.legacy = true;
  void upgradeInBackground(run);
  helpers.startStockArchives();
  await pollCompatibleIb(run);
  // pollCompatibleIb returns quietly after an abort, so the run's end has to be tested here.
  loop.signal.throwIfAborted();
  reportCompatibility(run);
  if (isFirst) helpers.wakeFallback();
  return delays.settled;
}

function takeGroup(
  run: MiniRun,
  reply: Partial<GroupReply>,
  started: number,
  helpers: RelayPollHelpers,
): number {
  const { state, loop } = run;
  const { provider, connected, rows, relayVersion } = reply;
  if (provider !== 'IBKR' || typeof connected !== 'boolean' || !Array.isArray(rows)) throw invalidGroup();
  loop.compatibility = false;
  state.relay.recoveryAt = 0;
  if (!relayVersion || ibkrRelayOutdated(relayVersion) || loop.rejected.has('MNQ'))
    void upgradeInBackground(run);

  // Uses filter rather than some because takeRow stores a row as it tests it: some would stop at
  // the first change and skip the rows after it.
  let changed = rows.filter(row => takeRow(state, row)).length > 0;
  // A symbol that is no longer asked for would stand still under a live label.
  for (const symbol of loop.rejected.keys()) {
    const series = state.series.get(symbol)!;
    changed ||= series.ib !== undefined;
    series.ib = undefined;
  }
  reportIB(run, connected, connected ? '' : 'En attente de la connexion TWS.');
  if (changed) run.notify();
  if (!connected) return delays.waiting;

  const hasWaited = started >= state.fallbackFrom || loop.rejected.size > 0;
  const all = [...state.series.values()];
  if (
    hasWaited &&
    all.some(series => supportsAlternateFeed(series.symbol) && needsStockArchive(state, series))
  ) {
    helpers.startStockArchives();
    void pollCompatibleIb(run);
  }
  if (!inReplay(state)) return miniChartIBInterval;
  // With ten cards, nine rows or one pending row keep the pace at 550 ms; ten finished rows slow
  // it to 5 s.
  return rows.length === all.length && !rows.some(row => row?.pending) ? delays.settled : delays.replay;
}

async function askGroup(run: MiniRun, helpers: RelayPollHelpers): Promise<number> {
  const { state, loop } = run;
  const started = Date.now();
  for (const [symbol, until] of loop.rejected) if (started >= until) loop.rejected.delete(symbol);
  const group = [...state.series.values()].filter(({ symbol }) => !loop.rejected.has(symbol));
  const { status, ok, payload } = await readNativeGroup(run, group);
  loop.signal.throwIfAborted();
  if (isRefusedCode(status)) {
    await recover(run, 'Reconnecte le relais dans Comptes IBKR.', true);
    return delays.waiting;
  }
  // readNativeGroup halves a refused group, so a 400 that gets here means that no symbol was
  // accepted. An empty group gives 400 as well, such as when all symbols are still being left out.
  if (status === 400 || isUnknownRoute(status)) return serveOlderRelay(run, helpers);
  if (!ok)
    throw new RelayError(
      relayText(payload.error, 180) || `Mini-graphiques IBKR indisponibles (HTTP ${status}).`,
    );
  // Rows that aren't confirmed for the replay end asked for could belong to another time, so they
  // aren't taken.
  if (inReplay(state) && payload.replayEnd !== state.replayEnd) return serveOlderRelay(run, helpers);
  return takeGroup(run, payload, started, helpers);
}

/** Asks the relay once for all cards and keeps it usable; tells how long after its start the next poll is due. */
export async function pollIB(run: MiniRun, helpers: RelayPollHelpers): Promise<number> {
  if (!run.state.relay.code) {
    await recover(run, 'Connecte Comptes IBKR pour recevoir les bougies.', false);
    return delays.waiting;
  }
  try {
    return await askGroup(run, helpers);
  } catch (error) {
    if (run.loop.signal.aborted) return delays.failed;
    run.loop.compatibility = false;
    if (failureOf(error).unreachable) await recover(run, messageOf(error), true);
    else reportIB(run, false, messageOf(error));
    return delays.failed;
  }
}
