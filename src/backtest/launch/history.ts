/*
 * Loads the bars of a test and of its warm-up from the source named in the form. loadTestHistory
 * moves the start back by the warm-up, hands the request to that source's loader, then refuses a
 * history with no bar in the tested period. The loaders bring different inputs to one shape, so
 * the launch needn't know the source. Each passes the signal on and reports its progress through
 * say.
 */
import type { Contract } from '../../feeds/types';
import { calendarDay } from '../../market-time/time/clock';
import { timeNY } from '../formats';
import type { BacktestSource } from '../run/types';
import type { SourceColumns } from '../sources/columns';
import { parseRithmicExpiry } from '../sources/rithmic-expiry';
import { loadRithmicBacktest } from '../sources/rithmic-history';
import { loadTestZirivez } from '../sources/zirivez';
import { backtestThread } from '../thread/client';
import { fileOptions, filesOf, type Submission, sourceOf, textOf, zoneOf } from './submission';
import type { BacktestServices, LaunchWatch } from './types';

/** The bars of a test, whose they are, and notes on them. */
export interface TestHistory {
  bars: SourceColumns;
  /**
   * A full contract, or just a name when the source gives no price terms; priceTerms accepts both.
   */
  traded: Contract | string;
  notes: string[];
  /**
   * Set by tick files alone; the launch reads its absence as false.
   */
  endsAtRollover?: boolean;
}

interface Request extends Submission, LaunchWatch {
  /** The start of the warm-up. */
  from: number;
  connection: ReturnType<BacktestServices['getConnection']>;
}

/**
 * Needs the contract and token of the current connection. An expiry left empty is passed as
 * undefined rather than as an empty text.
 */
async function fromZirivez({ data, from, end, connection, signal, say }: Request): Promise<TestHistory> {
  const { contract, bars } = await loadTestZirivez(
    connection.contract,
    connection.token,
    from,
    end,
    Number(textOf(data, 'resolution')),
    textOf(data, 'expiry') || undefined,
    signal,
    (block, total, retry) => say(`VevozudU · ${block}/${total}${retry ? ' · reprise réseau' : ''}`),
  );
  return { bars, traded: contract, notes: [] };
}

/**
 * Takes the first file only, since checkSubmission refuses a second one for this source.
 */
async function fromMinuteFile({ data, from, end, signal, say }: Request): Promise<TestHistory> {
  const bars = await backtestThread.loadTestOhlcv(filesOf(data, 'files')[0], from, end, signal, percent =>
    say(`Import OHLCV · ${Math.floor(percent)} %`),
  );
  return { bars, traded: textOf(data, 'instrument'), notes: [] };
}

async function fromTickFiles({ data, from, end, signal, say }: Request): Promise<TestHistory> {
  const { bars, periods } = await backtestThread.loadTestTicks(
    filesOf(data, 'files'),
    zoneOf(data),
    from,
    end,
    signal,
    percent => say(`Import ticks · ${Math.floor(percent)} %`),
    fileOptions(data),
  );
  // One text for each contract period found in the files, later joined into a single note.
  const told = periods.map(
    ({ contractCode, first, last }) => `${contractCode} ${timeNY(first)} → ${timeNY(last)} NY`,
  );
  // The last contract period must stop exactly at the requested end for the rollover flag. Without
  // periods the comparison is with undefined, so the flag is false.
  return {
    bars,
    traded: textOf(data, 'instrument'),
    notes: told.length ? [told.join(' | ')] : [],
    endsAtRollover: periods.at(-1)?.end === end,
  };
}

async function fromRithmic(request: Request): Promise<TestHistory> {
  const { data, from, start, end, signal } = request;
  const expiry = parseRithmicExpiry(textOf(data, 'rithmicExpiry'), start);
  if (!expiry) throw new Error('Indique une échéance NQ ou MNQ, par exemple MNQZ2026.');
  // Loading starts at the warm-up, while reportStart keeps the start of the test itself.
  const { bars, gaps, notices, summary, instrument, contract } = await loadRithmicBacktest({
    connection: request.connection.rithmic,
    expiry,
    start: from,
    end,
    reportStart: start,
    firstRate: filesOf(data, 'rithmicFirstRate')[0],
    ticks: filesOf(data, 'rithmicTicks'),
    zone: zoneOf(data),
    signal,
    progress: request.say,
  });
  // Adds the loader's notices to each error below, so that the trader also sees them when the run
  // is refused.
  const failure = (...texts: string[]) => new Error([...texts, ...notices].join(' · '));
  // Bars of the warm-up alone aren't enough: something must lie at or after the start of the test.
  if (bars.indexFrom(start) === bars.length)
    throw failure(`Importe les ticks de ${contract} ou un fichier FirstRate 1 min compatible.`);
  // Told in both cases, so that false can withdraw an earlier offer, and before the throw below,
  // so that the trader gets the choice even as this run fails.
  request.offerPartial(gaps.length > 0);
  const notes = [contract, ...summary, ...notices];
  if (gaps.length) {
    const gapNote = `${gaps.length} plage(s) sans bougies · première plage ${timeNY(gaps[0].from)} au ${timeNY(gaps[0].to)} NY`;
    if (!data.has('rithmicPartial'))
      throw failure(gapNote, `Importe les ticks de ${contract} pour compléter.`);
    // Goes first, ahead of the contract and the summary.
    notes.unshift(gapNote);
  }
  return { bars, traded: instrument, notes };
}

/**
 * Keyed by the source type, so a new source without a loader doesn't compile.
 */
const loaders: Record<BacktestSource, (request: Request) => Promise<TestHistory>> = {
  zirivez: fromZirivez,
  firstrate: fromMinuteFile,
  ticks: fromTickFiles,
  rithmic: fromRithmic,
};

/** Loads the bars of a test and of its warm-up; fails when the test itself would have none. */
export async function loadTestHistory(
  submission: Submission,
  connection: Request['connection'],
  watch: LaunchWatch,
): Promise<TestHistory> {
  const { data, start, end } = submission;
  // The warm-up is a number of days; an empty field counts as 0 and loading then begins at the
  // start.
  const from = start - Number(textOf(data, 'warm')) * calendarDay;
  watch.say('Chargement des données…');
  const history = await loaders[sourceOf(data)]({ ...submission, ...watch, from, connection });
  // Equal positions mean no bar between the bounds, even if the warm-up has some: 500 warm-up bars
  // and nothing later give 500 twice.
  if (history.bars.indexFrom(start) === history.bars.indexFrom(end))
    throw new Error('Aucune donnée dans la période testée.');
  return history;
}
