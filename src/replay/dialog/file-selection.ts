import type { Contract } from '../../feeds/types';
import { minute } from '../../market-time/time/clock';
import { timeFormat } from '../../shell/formats';
import { loadLocalReplay } from '../data/load-local';
import type { LeadRange } from '../data/replay-contract';
import type { TickZone, TradeRange } from '../data/ticks/types';
import { nyText } from '../data/times';
import { hasBars, type ReplayData } from '../data/types';
import { latestFileStart, rangeEndLimit } from './range';
import type { TickCatalog, TickGroup } from './tick-catalog';
import type { FileReach, ReplayRequest } from './types';

/** The group of files that the trader chose, with what is known of its contract. */
export interface FileSelection {
  group: TickGroup;
  zone: TickZone;
  /** The group's code, or the one that the trader typed; empty without either. */
  code: string;
  range?: LeadRange;
  /** The first and the last trade within the range. */
  trades?: TradeRange;
}

/** How far a selection reaches. */
export function reachOf({ group, range, trades }: FileSelection): FileReach {
  const { first, last } = group;
  return { first, end: last + 1000, defaultStart: trades?.first ?? first, maximumEnd: range?.end };
}

/** The line that tells what a selection covers. */
export function coverageText(
  { inspected, groups }: TickCatalog,
  { group, range, trades }: FileSelection,
): string {
  const valid = groups.reduce((sum, { entries }) => sum + entries.length, 0);
  const found = `${inspected} fichier(s) analysé(s), ${valid} valide(s) · ${group.entries.length} pour la sélection. Ticks détectés du ${nyText(group.first)} au ${nyText(group.last)} NY.`;
  if (!range) return `${found} Échéance non identifiée. Début au premier tick du fichier.`;
  const rolls = `${found} Rollover CME : ${range.incoming}. Ouverture Globex : ${nyText(range.start)} NY. Prochain rollover : ${nyText(range.end)} NY.`;
  return trades
    ? rolls
    : `${rolls} Aucun tick durant la période de référence. Début au premier tick du fichier.`;
}

/** The line that tells the trades at both ends of the contract's lead; empty without a contract. */
export function rolloverText({ range, trades }: FileSelection): string {
  if (!range) return '';
  if (!trades) return 'Premier et dernier trades du rollover indisponibles.';
  return `Premier trade du rollover : ${nyText(trades.first)} NY · Dernier trade du rollover : ${nyText(trades.last)} NY`;
}

/** The contract that is traded on the files' prices: NQ or MNQ as chosen, else as their code says. */
function simulatedContract(code: string, chosen: string): Contract {
  const instrument = chosen || (code.startsWith('MNQ') ? 'MNQ' : 'NQ');
  return {
    id: `local:${instrument}:${code}`,
    symbolId: instrument,
    name: `${instrument} simulé · ${code || 'Ticks locaux'}`,
    tickSize: 0.25,
    tickValue: instrument === 'MNQ' ? 0.5 : 5,
  };
}

/** Loads a range of a selection. An empty one is moved to where the files have trades. */
export async function loadSelection(
  selection: FileSelection,
  instrument: string,
  { start: asked, minutes, count }: Pick<ReplayRequest, 'start' | 'minutes' | 'count'>,
  signal: AbortSignal,
  say: (text: string) => void,
): Promise<ReplayData | string> {
  const { group, zone, code } = selection;
  const reach = reachOf(selection);
  const maximumEnd = rangeEndLimit(reach);
  const files = group.entries.map(({ file }) => file);
  const contract = simulatedContract(code, instrument);
  const progress = (index: number, total: number, name: string, percent: number) =>
    say(`Fichier ${index}/${total} · ${name} · ${percent} %`);
  const read = (start: number) =>
    loadLocalReplay({ contract, files, start, minutes, count, zone, maximumEnd, signal, progress });

  say('Lecture des fichiers sur cet appareil…');
  let loaded = await read(asked);
  if (!hasBars(loaded)) {
    const moved =
      loaded.nextTick ?? (reach.end <= asked ? latestFileStart(reach, minutes) : reach.defaultStart);
    if (moved !== asked && moved < Math.min(maximumEnd, Date.now())) {
      say(`Plage vide · Recherche des ticks autour du ${timeFormat(moved)} NY…`);
      loaded = await read(moved);
    }
  }
  if (!hasBars(loaded))
    return `Aucun tick chargé. Plage détectée du ${nyText(group.first)} au ${nyText(group.last)} NY.`;
  return {
    ...loaded,
    requestedStart: loaded.start === asked ? undefined : asked,
    plannedEnd: Math.min(loaded.start + minutes * minute, maximumEnd),
    localCode: group.key,
    fileCount: files.length,
  };
}
