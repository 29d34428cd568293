import { messageOf } from '../../shell/net/failures';
import { canonicalReplayContract, fileLeadRange, type LeadRange } from '../data/replay-contract';
import { saveReplayFiles, storedReplayFiles, type TickEntry, tickFileKey } from '../data/ticks/replay-files';
import {
  inspectReplayTicks,
  keepNotedMinutes,
  replayTickCoverage,
  restoreReplayTickCoverage,
} from '../data/ticks/replay-local';
import { tickFileContract } from '../data/ticks/tick-line';
import type { TickCoverage, TickZone, TradeRange } from '../data/ticks/types';

/** The files of one contract, or one file whose contract isn't known. */
export interface TickGroup extends TradeRange {
  /** The contract's code, else the file's key. */
  key: string;
  code?: string;
  entries: TickEntry[];
  range?: LeadRange;
  /** The trades within the range that starts at a time, once they were searched. */
  searched?: { start: number; trades?: TradeRange };
}

/** The tick files at hand, read in one zone. */
export interface TickCatalog {
  /** Oldest contract first. */
  groups: TickGroup[];
  /** Files looked at, with those that hold no trade. */
  inspected: number;
  /** What is wrong with a file, one sentence each. */
  remarks: string[];
  /** Every chosen file that holds trades is in the store. */
  isStored: boolean;
}

/** Who follows the making of a catalog. */
export interface CatalogReport {
  progress(text: string): void;
  storage(text: string): void;
}

/** Sorts the files that hold trades by their contract. */
function groupEntries(entries: readonly TickEntry[], zone: TickZone): TickGroup[] {
  const groups = new Map<string, TickGroup>();
  for (const entry of entries) {
    const { first, last } = entry.coverage[zone]!;
    const code = entry.contract ?? canonicalReplayContract(tickFileContract(entry.file.name), last);
    const key = code ?? entry.key;
    const group = groups.get(key) ?? {
      key,
      code,
      entries: [],
      first,
      last,
      range: fileLeadRange(code ?? ''),
    };
    group.entries.push(entry);
    group.first = Math.min(group.first, first);
    group.last = Math.max(group.last, last);
    groups.set(key, group);
  }
  const startOf = ({ range, first }: TickGroup) => range?.start ?? first;
  return [...groups.values()].sort((a, b) => startOf(a) - startOf(b));
}

/** The next expiry of the same product after a group. */
export function nextFileContract(
  groups: readonly TickGroup[],
  key: string | undefined,
): TickGroup | undefined {
  const current = groups.find(group => group.key === key);
  if (!current?.range) return undefined;
  const { start } = current.range;
  const product = current.key.slice(0, -5);
  return groups.find(({ code, range }) => code?.slice(0, -5) === product && range!.start > start);
}

const holdsTrades = (coverage: TickCoverage | undefined) => Number.isFinite(coverage?.first);

function remarksOn(file: File, coverage: TickCoverage): string[] {
  if (!file.size) return ['Ce fichier est vide.'];
  if (!holdsTrades(coverage))
    return ['Aucune transaction reconnue. Format attendu : date, heure, prix et volume, en UTF-8 ou UTF-16.'];
  return [
    coverage.cut ? 'Le fichier semble coupé : sa dernière ligne, incomplète, est ignorée.' : '',
    coverage.chronological
      ? ''
      : 'Les transactions ne sont pas dans l’ordre : le replay les classe par heure.',
  ].filter(Boolean);
}

/** The stored files and the chosen ones; nothing is stored when the store can't be read. */
async function gather(chosen: readonly File[], report: CatalogReport) {
  const entries = new Map<string, TickEntry>();
  let canStore = true;
  try {
    // A damaged record is no reason to hide the file: it is read again.
    for (const { file, ...record } of await storedReplayFiles())
      if (file) entries.set(record.key, { ...record, coverage: record.coverage ?? {}, file, saved: true });
  } catch {
    canStore = false;
    report.storage('Stockage local indisponible.');
  }
  for (const file of chosen) {
    const key = tickFileKey(file);
    if (!entries.has(key)) entries.set(key, { key, file, coverage: {} });
  }
  return { entries: [...entries.values()], canStore };
}

/**
 * Looks at the stored files and some chosen ones, and stores those that hold trades. A bad file gets a remark and
 * leaves the others as they are.
 */
export async function buildCatalog(
  chosen: readonly File[],
  zone: TickZone,
  signal: AbortSignal,
  report: CatalogReport,
): Promise<TickCatalog> {
  const { entries, canStore } = await gather(chosen, report);
  const chosenKeys = new Set(chosen.map(tickFileKey));
  const remarks: string[] = [];
  const changed = new Set<TickEntry>();
  for (const [index, entry] of entries.entries()) {
    const { file } = entry;
    // An earlier version didn't note the minutes, and a load would read the whole file each time.
    const isNew = !entry.coverage[zone]?.indexed;
    try {
      if (!isNew) restoreReplayTickCoverage(file, zone, entry.coverage[zone]!);
      else if (!replayTickCoverage(file, zone))
        await inspectReplayTicks([file], zone, signal, (...step) =>
          report.progress(`Analyse ${index + 1}/${entries.length} · ${file.name} · ${step[3]} %`),
        );
      const coverage = replayTickCoverage(file, zone)!;
      entry.coverage[zone] = coverage;
      if (isNew && holdsTrades(coverage)) changed.add(entry);
      if (isNew || chosenKeys.has(entry.key))
        remarks.push(...remarksOn(file, coverage).map(text => `${file.name} · ${text}`));
    } catch (error) {
      signal.throwIfAborted();
      remarks.push(`${file.name} · Analyse impossible. ${messageOf(error)}`);
    }
  }
  signal.throwIfAborted();
  const valid = entries.filter(({ coverage }) => holdsTrades(coverage[zone]));
  const refused = entries.filter(entry => chosenKeys.has(entry.key) && !valid.includes(entry)).length;
  const isStored = canStore && (await store([...changed], valid.length, refused, report));
  return { groups: groupEntries(valid, zone), inspected: entries.length, remarks, isStored };
}

async function store(changed: TickEntry[], kept: number, refused: number, report: CatalogReport) {
  try {
    if (changed.length) {
      report.storage('Enregistrement des fichiers sur cet appareil…');
      await saveReplayFiles(changed);
    }
  } catch (error) {
    report.storage(
      `Enregistrement impossible. Les fichiers importés restent utilisables pour cette session. ${messageOf(error)}`,
    );
    return false;
  }
  for (const entry of changed) {
    entry.saved = true;
    await keepNotedMinutes(entry.file);
  }
  const without = refused ? ` ${refused} fichier(s) importé(s) sans tick valide.` : '';
  report.storage(`${kept} fichier(s) enregistré(s) sur cet appareil.${without}`);
  return true;
}
