import { followsGlobexBreak } from '../../market-time/time/globex-rest';
import type { Bar } from '../../market-time/types';
import { counted } from '../../shell/french';
import type { ChartSource, HistoryExtension } from '../chart-source';

/** What the sentence about the chart's history is made from. */
export interface HistoryFacts {
  source: ChartSource;
  /** The bars on screen, and how many the trader asked for. */
  visible: readonly Bar[];
  wanted: number;
  /** Bars that the slider walks. */
  loaded: number;
  contractName: string;
  /** Name of the chart's feed. */
  feed: string;
  /** Tells the start and the end of a daily bar. */
  bounds(bar: Bar): { start: number; end: number };
}

const sentence = (parts: readonly (string | false | undefined)[]) => parts.filter(Boolean).join(' · ');

/** Where the bars on screen come from and what is still missing. */
export function historyText(facts: HistoryFacts): string {
  const { source, loaded } = facts;
  const extension = source.brokerDailyHistory ?? source.zirivezDailyHistory;
  if (extension) return dailyText(facts, extension);
  if (source.chartArchiveLoading) return 'Chargement de l’historique…';
  if (source.chartArchiveError) return 'Historique indisponible. Réessaie.';
  if (source.fromMinutes) return 'Bougies reconstruites à partir de l’historique 1 min';
  return source.chartArchive ? counted(loaded, 'bougie chargée') : '';
}

/** How far the paging of older bars has come. */
export function depthText({ source, feed }: Pick<HistoryFacts, 'source' | 'feed'>): string {
  const { pending, error, complete } = source.brokerOlderHistory ?? {};
  if (pending) return 'Chargement des bougies plus anciennes…';
  return error || (complete ? `Début de l’historique ${feed} accessible pour cet instrument.` : '');
}

function dailyText(facts: HistoryFacts, { pending, error, short }: HistoryExtension): string {
  const { source, visible, wanted, contractName, feed } = facts;
  const { finvizDailyHistory: fallback, rithmicDailyArchive: archive } = source;
  const isMissing = visible.length < wanted;
  const continuous = visible.filter(bar => bar.continuous).length;
  const received = error || (short && `Historique reçu incomplet pour ${contractName}.`);
  return sentence([
    `${contractName} · ${visible.length} / ${wanted} bougies Daily · ${providers(visible, feed)}`,
    continuous > 0 && `${continuous} en continu`,
    hasArchiveGap(facts) && 'Intervalle sans données entre l’archive NQ et Rithmic',
    pending ? `Chargement de l’historique ${feed}…` : isMissing && received,
    isMissing && (fallback?.pending ? 'Chargement de l’historique de secours…' : fallback?.error),
    isMissing && (archive?.pending ? 'Chargement de l’archive NQ…' : archive?.error),
  ]);
}

/** "VevozudU" alone, or how many bars each provider gave, the chart's own feed first. */
function providers(visible: readonly Bar[], feed: string): string {
  if (!visible.some(bar => bar.fallbackSource)) return feed;
  const counts = new Map([[feed, 0]]);
  for (const { fallbackSource = feed } of visible)
    counts.set(fallbackSource, (counts.get(fallbackSource) ?? 0) + 1);
  return Array.from(counts, ([name, count]) => count && `${count} ${name}`)
    .filter(Boolean)
    .join(' + ');
}

/** Days without data between the last bar of the NQ archive and the bars of the feed. */
function hasArchiveGap({ source, visible, bounds }: HistoryFacts): boolean {
  const newest = source.rithmicDailyArchive?.bars?.at(-1);
  if (!newest || !visible.some(({ time, fallbackSource }) => fallbackSource && time <= newest.time))
    return false;
  const archiveEnd = bounds(newest).end;
  return visible.some((bar, index) => {
    const previous = visible[index - 1];
    if (!previous || bar.time < archiveEnd) return false;
    const { end } = bounds(previous);
    return end < bar.time && !followsGlobexBreak(end, bar.time);
  });
}
