/*
 * Compares published macro figures with their consensus and gives one piece of evidence per family
 * of indicators. Each release and its alternate sources are first reduced to a `Figure`, or
 * dropped when they can't be compared. Within a family only the best figure of each component is
 * kept, and `familyEvidence` then combines those that came out together. The two steps share the
 * five-minute window of `together`.
 */
import type { BiasEvidence } from '../../journal/adjustments/types';
import type { NewsWeights } from '../../journal/types';
import { minute } from '../../market-time/time/clock';
import { isTimedBiasNews } from '../article/times';
import { isInflation, type MacroSignal } from './macro-signal';
import {
  consensusOf,
  isCertainRelease,
  type MacroRelease,
  measureOf,
  releaseQuality,
  surpriseOf,
} from './release-figure';

/** What the two kinds of macro evidence can weigh. */
export type MacroWeights = Pick<NewsWeights, 'majorMacro' | 'otherMacro'>;

/** A figure that can be compared with its consensus. */
interface Figure {
  release: MacroRelease;
  time: number;
  signal: MacroSignal;
  surprise: number;
}

/** Figures so close belong to one publication. */
const together = 5 * minute;

function figureOf(release: MacroRelease, now: number): Figure | undefined {
  if (!isCertainRelease(release) || !isTimedBiasNews(release, now)) return undefined;
  const signal = measureOf(release);
  const surprise = signal && surpriseOf(release, signal);
  // The test is for undefined, not for falsy: a result equal to its consensus has a surprise of 0
  // and must remain, since it can replace an older figure.
  return surprise === undefined ? undefined : { release, time: release.time!, signal: signal!, surprise };
}

function replaces(figure: Figure, kept: Figure): boolean {
  // Beyond the window, the later publication wins whatever its quality.
  if (Math.abs(figure.time - kept.time) > together) return figure.time > kept.time;
  const byPeriod = (figure.signal.periodRank ?? 0) - (kept.signal.periodRank ?? 0);
  // Within the window a monthly figure beats an annual one, and quality decides only between equal
  // periods. On a full tie the result is false, so the figure offered first stays.
  return (byPeriod || releaseQuality(figure.release) - releaseQuality(kept.release)) > 0;
}

function figureText({ release }: Figure): string {
  const { title, actual, unit } = release;
  const published = typeof actual === 'number' && unit ? `${actual} ${unit}` : actual;
  return `${title} ${published} contre ${consensusOf(release)} attendu`;
}

function familyEvidence(all: Figure[], config: MacroWeights): BiasEvidence {
  const time = Math.max(...all.map(figure => figure.time));
  // Components older than the latest by more than the window belong to an earlier publication and
  // are left out. The sort puts the largest part first, and that figure leads the piece.
  const figures = all
    .filter(figure => time - figure.time <= together)
    .sort((a, b) => b.signal.part - a.signal.part);
  const lead = figures[0].signal;
  // An inflation figure that comes alone carries more than its usual part: 0.8 instead of 0.55 for
  // core, 0.7 instead of 0.45 for headline. Other families keep their part.
  const loneShare =
    figures.length === 1 && isInflation(lead) ? (lead.component === 'core' ? 0.8 : 0.7) : undefined;
  // With payrolls at a surprise of 0.5 and unemployment at 1, the score is 0.5 × 0.7 - 1 × 0.18 =
  // 0.17: the higher unemployment takes back part of the gain.
  const score = figures.reduce(
    (sum, { surprise, signal }) => sum + surprise * signal.sign * (loneShare ?? signal.part),
    0,
  );
  const category = lead.secondary ? 'otherMacro' : 'majorMacro';
  const sources = new Set(figures.map(({ release }) => release.source || release.provider));
  // Opposite surprises can cancel to a tiny remainder of floating-point arithmetic, so a score
  // under 0.00001 gets no direction.
  return {
    key: `macro:${lead.family}`,
    time,
    title: figures.map(figureText).join(' · '),
    direction: Math.abs(score) < 0.00001 ? 0 : Math.sign(score),
    weight: Math.abs(score) * config[category] * lead.intensity,
    verified: true,
    priority: lead.secondary ? 2 : 4,
    category,
    source: [...sources].filter(Boolean).join(' / '),
    signalBasis: 'Résultat comparé au consensus',
  };
}

/** What the recent figures of the United States weigh against their consensus: one piece for each family. */
export function macroReleaseEvidence(
  economy: readonly MacroRelease[],
  now: number,
  config: MacroWeights,
): BiasEvidence[] {
  // Figures by family, then by component.
  const families = new Map<string, Map<string, Figure>>();
  function offer(release: MacroRelease): void {
    const figure = figureOf(release, now);
    if (!figure) return;
    const { family, component } = figure.signal;
    const components = families.get(family) ?? new Map<string, Figure>();
    const kept = components.get(component);
    if (!kept || replaces(figure, kept)) families.set(family, components.set(component, figure));
  }
  for (const release of economy) {
    if (release.cancelled) continue;
    offer(release);
    // Alternate sources are offered even when the main release gave no figure, but a cancelled
    // release takes its alternates with it.
    release.alternateSources?.forEach(offer);
  }
  return [...families.values()].map(components => familyEvidence([...components.values()], config));
}
