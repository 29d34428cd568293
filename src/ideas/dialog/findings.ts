/*
 * Gathers what is known of an idea on one unit and condenses it into a single verdict.
 * `readFindings` takes plan, signals and levels from the unit's analysis, adds the sample and its
 * qualification, and hands the whole to `verdictOf`. There the first matching case wins, so
 * missing quotes and unfinished counts come before any opinion. Nothing here depends on an
 * account; sizing is added elsewhere.
 */
import type { IdeaLevel, TradeIdeaSnapshot } from '../../journal/review/types';
import { evaluateTradeProbability } from '../../journal/sizing/trade-probability';
import type { ProbabilityPolicy } from '../../journal/sizing/types';
import { minimumPotCases } from '../../journal/statistics/comparable-windows';
import { formatElapsed } from '../../journal/statistics/elapsed';
import type { OutcomeSample } from '../../journal/statistics/types';
import { bringLevelsToTrade, opinion, regimeTradeOpinion, reversalOpinion } from '../model/opinion';
import type { IdeaAnalysis, TradeOpinion, TypedIdea } from '../model/types';
import { shownSample, type UnitSamples } from './unit-samples';

/** What the journal and the past say of an idea on one unit, before any account is asked. */
export interface Findings extends Omit<IdeaAnalysis, 'sizing'> {
  unit: UnitSamples;
  /** A break of regime or a reversal, which goes before the journal's opinion. */
  technical?: TradeOpinion;
  obstacle?: IdeaLevel;
  protective?: IdeaLevel;
  /** The levels from the nearest on. */
  ranked: readonly IdeaLevel[];
}

/**
 * Gives no text below `minimumPotCases` or without a median. A median of zero is a real result,
 * not a missing one: it reads as "in the same candle", with the resolution as upper bound when
 * that is known.
 */
function medianTextOf(sample: OutcomeSample | undefined): string | undefined {
  const { count = 0, median, resolution } = sample?.duration ?? {};
  if (count < minimumPotCases || median === undefined) return undefined;
  if (median > 0) return formatElapsed(median);
  return `dans la même bougie${resolution ? ` (< ${formatElapsed(resolution)})` : ''}`;
}

function verdictOf(found: Omit<Findings, 'verdict'>, isLate: boolean): TradeOpinion {
  const { idea, snapshot, plan, technical, qualification, obstacle, unit } = found;
  const { pending, error } = unit;
  // A retained sample does not count for the verdict. While its recount is pending, the verdict is
  // "Calcul en cours", even if `isLate` is set.
  const sample = unit.retained ? undefined : unit.sample;
  const waiting = (title: string, text: string): TradeOpinion => ({ title, text, tone: '' });
  // Comes first, so that without a live quote neither a finished sample nor a technical opinion is
  // presented as current.
  if (!snapshot.live)
    return waiting('Analyse en attente', 'Une cotation actuelle est nécessaire pour analyser l’idée.');
  // The recount at a later close has only just begun, however long ago the idea was analysed.
  if (pending && !sample && isLate && !unit.retained)
    return {
      title: 'Calcul trop long',
      text: 'Le calcul est toujours en cours ; il n’est pas remplacé par un avis provisoire. Relance Analyser si nécessaire.',
      tone: 'warn',
    };
  if (pending && !sample)
    return waiting(
      'Calcul en cours',
      'Comparaison sur les bougies clôturées ; les nouvelles cotations ne relancent pas le calcul.',
    );
  // An error matters only without a usable sample; one that is there still leads to an opinion.
  if (!sample && error) return { title: 'Calcul indisponible', text: error, tone: 'warn' };
  // Placed after the pending and error cases, so a technical opinion appears only once the count
  // has settled, but before the plan's direction is required.
  if (technical) return technical;
  // Only an absent direction stops here. A direction of 0 would pass and go on to the sample.
  if (plan?.direction === undefined)
    return waiting('Historique insuffisant', 'Il manque des données sur les unités du biais.');
  if (sample) return opinion(idea, plan, sample, qualification, obstacle);
  return waiting(
    'Historique insuffisant',
    'Il manque des bougies comparables pour estimer les probabilités.',
  );
}

/** Judges an idea on a unit. `isLate` once its first count should have ended. */
export function readFindings(
  idea: TypedIdea,
  unit: UnitSamples,
  snapshot: TradeIdeaSnapshot,
  policy: ProbabilityPolicy,
  isLate: boolean,
): Findings {
  const { profile, analysis, pending } = unit;
  const plan = analysis?.plan;
  // Without an analysis both lists are empty, so the searches below find nothing instead of
  // failing.
  const { signals = [], levels = [] } = analysis?.journal() ?? {};
  const { obstacle, protective, levels: ranked } = bringLevelsToTrade(idea, levels);
  // This sample feeds the qualification and the median text, whereas `verdictOf` reads the unit's
  // own and ignores a retained one.
  const sample = shownSample(unit);
  const found = {
    idea,
    snapshot,
    profile,
    unit,
    plan,
    signals,
    levels,
    ranked,
    obstacle,
    protective,
    candleSignal: signals.find(({ kind, direction }) => kind === 'candlestick' && direction),
    openingSignals: signals.filter(({ kind }) => kind === 'opening-test'),
    pending,
    sample,
    medianText: medianTextOf(sample),
    qualification: evaluateTradeProbability(idea, snapshot.contract, sample, policy),
    technical: regimeTradeOpinion(idea, plan) ?? reversalOpinion(idea, plan),
  };
  // Added last because `verdictOf` needs the technical opinion, the qualification and the
  // obstacle.
  return { ...found, verdict: verdictOf(found, isLate) };
}
