import { closedBiasHistory } from '../../journal/candles/closed-history';
import type { TradeIdeaSnapshot, TradeProfileAnalysis } from '../../journal/review/types';
import { minimumPotCases } from '../../journal/statistics/comparable-windows';
import { tradeIdeaOutcomes } from '../../journal/statistics/idea-outcomes';
import type { BiasStudy, OutcomeSample } from '../../journal/statistics/types';
import { frameDuration } from '../../journal/unit-window';
import type { ArchiveClient } from '../../recognition/archive/client';
import { guard } from '../../shell/guard';
import { type FrameSample, fullFrameSample } from '../model/frame-sample';
import type { TradeAnalysisProfile, TypedIdea } from '../model/types';

/** A finished count, and the close that it rests on. */
export interface CountedSample {
  sample: OutcomeSample;
  time?: number;
}

/** The past cases of an idea on one unit, and where they come from. */
export interface UnitSamples {
  profile: TradeAnalysisProfile;
  /** Absent without a live quote, and when the journal failed. */
  analysis?: TradeProfileAnalysis;
  archive: FrameSample;
  sample?: OutcomeSample;
  /** Unit of the bars that were counted. */
  studyKey?: string;
  /** Name of the trader's file, when the sample is from it. */
  fallbackLabel?: string;
  pending: boolean;
  /** The last finished count, while a new one runs and has nothing to show. */
  retained?: CountedSample;
  /** French text. */
  error?: string;
}

/** Reads the cases of an idea on a unit. It answers at once: what is still counted shows in a later pass. */
export type ReadUnitSamples = (
  idea: TypedIdea,
  profile: TradeAnalysisProfile,
  snapshot: TradeIdeaSnapshot,
) => UnitSamples;

/** Whether a sample tells both how trades ended and how long they took. */
export const isSufficient = (sample: OutcomeSample | undefined): boolean =>
  sample !== undefined && Math.min(sample.entered, sample.duration.count) >= minimumPotCases;

function prefersFallback(fallback: OutcomeSample | undefined, local: OutcomeSample | undefined): boolean {
  if (!fallback?.entered) return false;
  if (!local || isSufficient(fallback)) return true;
  return (fallback.duration.count - local.duration.count || fallback.entered - local.entered) > 0;
}

const counted = new WeakMap<BiasStudy, { reference: BiasStudy; idea: TypedIdea; sample?: OutcomeSample }>();

/** Outcomes against the last close, so that a moving quote counts nothing again. */
function computeOutcomes(idea: TypedIdea, study: BiasStudy | undefined, reference: BiasStudy) {
  const close = reference.bars.at(-1)?.c;
  if (!study || study.pending || reference.pending || close === undefined) return undefined;
  if (idea.durationMs < (frameDuration(study.key) ?? 0)) return undefined;
  const known = counted.get(study);
  if (known?.reference === reference && known.idea === idea) return known.sample;
  const sample = tradeIdeaOutcomes(study, close, idea, { reference });
  counted.set(study, { reference, idea, sample });
  return sample;
}

/** The cases in the loaded bars, or in the trader's file where that knows more. */
function loadedCases(idea: TypedIdea, { study, archive }: TradeProfileAnalysis) {
  const local = computeOutcomes(idea, study, study);
  const file = study.pending || isSufficient(local) ? undefined : archive();
  const fromFile = computeOutcomes(idea, file?.study, study);
  const isFile = prefersFallback(fromFile, local);
  return {
    sample: isFile ? fromFile : local,
    studyKey: isFile ? file?.study?.key : study.key,
    fallbackLabel: isFile ? file?.label : undefined,
    pending: Boolean(study.pending || file?.pending || file?.study?.pending),
    error: study.error || file?.error || file?.study?.error,
  };
}

/** Chooses the sample of a unit: the NQ archive's, none while that is awaited, else what is loaded. */
export function createUnitSamples(historicalPot: ArchiveClient['historicalPot']): ReadUnitSamples {
  const finished = new WeakMap<TypedIdea, Map<string, CountedSample>>();

  return (idea, profile, snapshot) => {
    if (!snapshot.live) return { profile, archive: {}, pending: false };
    const analysis = guard('analysis of an idea', () => snapshot.analysisFor(profile));
    if (!analysis) {
      const error = 'Analyse de cette unité indisponible. Relance Analyser ou vérifie le flux.';
      return { profile, archive: {}, pending: false, error };
    }
    const source = snapshot.sourceFor(profile.resolution);
    const bars = source ? closedBiasHistory(source) : [];
    const archive = fullFrameSample(idea, profile, snapshot, bars, analysis, historicalPot);
    const isDaily = profile.biasResolution === '1d';
    const loaded = isDaily || archive.sample || archive.pending ? undefined : loadedCases(idea, analysis);
    const sample = archive.sample ?? loaded?.sample;
    const pending = Boolean(archive.pending || loaded?.pending);

    const byUnit = finished.get(idea) ?? new Map<string, CountedSample>();
    finished.set(idea, byUnit);
    const last = bars.at(-1);
    if (sample && !pending)
      byUnit.set(profile.biasKey, { sample, time: archive.reference?.time ?? last?.endTime ?? last?.time });
    return {
      profile,
      analysis,
      archive,
      sample,
      studyKey: archive.sample ? '1m' : (loaded?.studyKey ?? analysis.study.key),
      fallbackLabel: loaded?.fallbackLabel,
      pending,
      retained: pending ? byUnit.get(profile.biasKey) : undefined,
      error: loaded?.error || archive.error || (isDaily ? archive.unsupported : undefined),
    };
  };
}

/** The sample that is shown and sized on: a recount doesn't take the last finished one away. */
export const shownSample = ({ retained, sample }: UnitSamples): OutcomeSample | undefined =>
  retained?.sample ?? sample;
