/*
 * Builds the one-minute history of a contract month from up to three sources, the first sound bar
 * of a minute winning. `mergeExpiry` takes Rithmic's bars first, then the minute file, then the
 * ticks. The ticks are nevertheless loaded before the minute file, since together with Rithmic's
 * bars they are the reference that an adjusted continuous series is aligned to. Missing sessions
 * are then looked for in the sorted result, and the bar after each is flagged so that a run starts
 * afresh there.
 */
import { firstBarFrom } from '../../market-time/candles/bars';
import { fileLeadRange } from '../../replay/data/replay-contract';
import type { TickZone } from '../../replay/data/ticks/types';
import { counted } from '../../shell/french';
import type { HistoryBar, SourceBar } from '../types';
import { SourceColumns } from './columns';
import { loadTestOhlcv } from './files';
import { alignedFirstRate, firstRateKind } from './first-rate';
import { type Gap, missingSessions } from './gaps';
import { loadContractTickMinutes } from './tick-minutes';

/** Which minutes of a contract month are wanted, and the trader's files that may hold them. */
export interface ExpiryFiles {
  contract: string;
  /** The warm-up included; the test itself begins at `reportStart`. */
  start: number;
  /**
   * Exclusive.
   */
  end: number;
  reportStart: number;
  firstRate?: File;
  ticks: readonly File[];
  zone: TickZone;
}

/** The minutes that were found, and in French where they came from and what to know of them. */
export interface MergedExpiry {
  bars: SourceColumns;
  gaps: Gap[];
  notices: string[];
  summary: string[];
}

type SourcedBar = HistoryBar & { dataSource: string };
type Progress = (text: string) => void;

/**
 * One NaN or infinite number spoils the whole sum, so a single test covers all five. A bar without
 * volume becomes NaN and is refused.
 */
const isSound = ({ time, o, h, l, c, v = Number.NaN }: SourceBar) =>
  Number.isInteger(time) &&
  Number.isFinite(o + h + l + c + v) &&
  l > 0 &&
  h >= Math.max(o, c) &&
  l <= Math.min(o, c) &&
  v >= 0;

/** The bars of the minute file, at the expiry's prices as far as `reference` proves them. */
async function readFirstRate(
  file: File,
  { contract, start, end }: ExpiryFiles,
  reference: ReadonlyMap<number, SourceBar>,
  progress: Progress,
): Promise<{ bars: SourceBar[]; dataSource: string; notices: string[] }> {
  const kind = firstRateKind(file, contract);
  if (!kind)
    throw new Error(
      'Choisis un fichier FirstRate 1 min de la même échéance, ou un continu identifié NQ / MNQ unadjusted ou absolute adjusted.',
    );
  // A continuous series stands for this contract only during its lead period. With 100 to 500
  // wanted and a lead from 200 to 400, only 200 to 400 is read; without an overlap nothing is.
  const lead = kind === 'contract' ? { start, end } : fileLeadRange(contract)!;
  const [from, to] = [Math.max(start, lead.start), Math.min(end, lead.end)];
  const report = (percent: number) => progress(`Import FirstRate 1 min · ${Math.floor(percent)} %`);
  const bars = from < to ? (await loadTestOhlcv(file, from, to, undefined, report)).slice() : [];
  const notices: string[] = [];
  if (from > start || to < end)
    notices.push('Le continu FirstRate est limité à la période lead month de l’échéance choisie.');
  if (kind !== 'absolute') return { bars, dataSource: 'FirstRate', notices };
  // Without a reference neither Rithmic nor the ticks gave a minute, so the adjusted price levels
  // get mixed with no others.
  if (!reference.size) {
    notices.push(
      'Seul le continu ajusté FirstRate est utilisé. Les niveaux de prix sont ceux de cette série.',
    );
    return { bars, dataSource: 'FirstRate continu ajusté', notices };
  }
  const aligned = alignedFirstRate(bars, reference);
  // Minutes dropped here stay open in the merge, and the ticks can still fill them.
  if (aligned.length < bars.length)
    notices.push(
      'Certaines séances du continu ajusté sont sans chevauchement vérifiable. Pour ces séances, importe les ticks de l’échéance ou utilise la source FirstRate seule.',
    );
  return { bars: aligned, dataSource: 'FirstRate ajusté aligné', notices };
}

function summaryOf(bars: readonly SourcedBar[]): string[] {
  const counts = new Map<string, number>();
  // A map keeps the order of insertion, so the sources are listed as they first appear in time.
  for (const { dataSource } of bars) counts.set(dataSource, (counts.get(dataSource) ?? 0) + 1);
  return [...counts].map(([source, count]) => `${source} · ${counted(count, 'bougie')} 1 min`);
}

/** Completes Rithmic's minutes from the minute file, then from the ticks, and marks the holes that remain. */
export async function mergeExpiry(
  rithmic: readonly SourceBar[],
  files: ExpiryFiles,
  progress: Progress,
): Promise<MergedExpiry> {
  const { contract, start, end, reportStart, firstRate, ticks, zone } = files;
  const merged = new Map<number, SourcedBar>();
  // The first bar of a minute stays, both between sources and within one. Each is copied, so the
  // break flag set later doesn't reach the caller's bars.
  function merge(bars: readonly SourceBar[], dataSource: string): void {
    for (const bar of bars)
      if (bar.time >= start && bar.time < end && !merged.has(bar.time) && isSound(bar))
        merged.set(bar.time, { ...bar, dataSource });
  }
  merge(rithmic, 'Rithmic');
  const report = (percent: number) => progress(`Import ticks · ${Math.floor(percent)} %`);
  const tickMinutes = await loadContractTickMinutes(ticks, zone, start, end, undefined, report, contract);
  // Later entries replace earlier ones of the same key: where a tick minute closes at 20001 and
  // Rithmic's at 20000, the reference holds 20000.
  const reference = new Map([...tickMinutes, ...merged.values()].map(bar => [bar.time, bar]));
  const fallback = firstRate && (await readFirstRate(firstRate, files, reference, progress));
  if (fallback) merge(fallback.bars, fallback.dataSource);
  merge(tickMinutes, 'Ticks importés');

  // The map is ordered by source, so a minute filled in later has yet to find its place in time.
  const bars = [...merged.values()].sort((a, b) => a.time - b.time);
  // Counted from `reportStart`, so holes in the warm-up are neither reported nor flagged.
  const gaps = missingSessions(bars, reportStart, end);
  for (const { to } of gaps) {
    // A gap that runs to the end has no bar after it to flag.
    const next = bars[firstBarFrom(bars, to)];
    if (next) next.historyBreak = true;
  }
  const summary = summaryOf(bars.slice(firstBarFrom(bars, reportStart)));
  // The columns keep the break flags but not `dataSource`, which is why the summary is made from
  // the records.
  return { bars: SourceColumns.of(bars), gaps, notices: fallback?.notices ?? [], summary };
}
