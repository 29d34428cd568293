import { messageOf } from '../../../shell/net/failures';
import { equityConId } from '../../relays/ibkr-equities';
import { needsStockArchive } from '../entries';
import { type ArchiveRung, inReplay, type MiniRun, type MiniSeries } from '../state';
import { stockMessage } from '../texts';
import { readStockArchive, usesChartLine } from './archive-ladder';
import { reportCompatibility } from './compatibility';

/** Between the end of one pass and the next, in ms. */
export const archivePause = 600;

const leaseLimit = 32_000;

const firstRung = ({ state, loop }: MiniRun): ArchiveRung =>
  loop.noArchive && !inReplay(state) ? 'stock-chart' : 'replay';

/** Takes the chart line from a stock that no longer needs it or has had it too long; true when it did. */
function expireLease({ state, loop, notify }: MiniRun, now: number): boolean {
  if (!loop.chartLease) return false;
  const { symbol, started } = loop.chartLease;
  const series = state.series.get(symbol)!;
  const isWaiting = needsStockArchive(state, series);
  if (isWaiting && now - started <= leaseLimit) return false;
  loop.chartLease = undefined;
  if (isWaiting && series.archive) {
    const error = `TWS n’a pas encore renvoyé l’historique de ${symbol}. Nouvelle tentative en cours.`;
    Object.assign(series.archive, {
      error,
      due: now + 45_000,
      source: 'stock-chart',
      before: 0,
      paging: undefined,
    });
    notify();
  }
  return true;
}

function mostOverdue(run: MiniRun, now: number): MiniSeries | undefined {
  const { state, loop } = run;
  const dueOf = ({ archive }: MiniSeries) => archive?.due ?? 0;
  const mustWait = ({ symbol, archive }: MiniSeries) =>
    loop.chartLease && loop.chartLease.symbol !== symbol && usesChartLine(archive?.source ?? firstRung(run));
  return [...state.series.values()]
    .filter(series => equityConId(series.symbol) !== undefined && needsStockArchive(state, series))
    .filter(series => dueOf(series) <= now && !mustWait(series))
    .sort((a, b) => dueOf(a) - dueOf(b))[0];
}

/** Reads a step of older candles for the one stock that has waited longest. */
export async function pollStockArchives(run: MiniRun): Promise<void> {
  const { loop } = run;
  const series = expireLease(run, Date.now()) ? undefined : mostOverdue(run, Date.now());
  if (!series) return;
  series.archive ??= { source: firstRung(run), before: 0, due: 0, error: '' };
  const record = series.archive;
  let isDone = true;
  try {
    await readStockArchive(run, series, record);
    isDone = record.entry !== undefined && record.due > Date.now() + 2000;
  } catch (error) {
    if (loop.signal.aborted) return;
    record.error = stockMessage(series.symbol, messageOf(error));
    record.due = Date.now() + 30_000;
    // The next try asks for the present, not for the minute that failed.
    if (!record.paging) record.before = 0;
  }
  if (isDone && loop.chartLease?.symbol === series.symbol) loop.chartLease = undefined;
  if (loop.compatibility) reportCompatibility(run);
  run.notify();
}
