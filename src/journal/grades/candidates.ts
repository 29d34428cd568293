/*
 * Builds the long and short candidates of a pass with their sizes, then adds an estimated duration
 * where past trades allow one. `sizedCandidates` comes first: it keeps a report that a candidate
 * already has and sizes the others against the same archive. The function made by
 * `createDurations` takes that list and returns it with some entries replaced, in the same order.
 * It holds its study reader, its comparison and the latest settings between calls, so it is meant
 * to be made once and not for each pass.
 */
import type { JournalPass } from '../pass/record';
import type { JournalReaders } from '../readers';
import { readJournalSizing } from '../sizing/position-sizing';
import type { QualityEvidence, SizingEligibility, SizingSettings } from '../sizing/types';
import { commentaryScoresForHistory } from '../statistics/history-scores';
import { tradeIdeaOutcomes } from '../statistics/idea-outcomes';
import { createBiasStatistics } from '../statistics/study-reader';
import type { BiasStudy } from '../statistics/types';
import { dailyTradeSelection, journalTradeFrame, type TradeFrame } from '../trade/durations';
import { entryForecast } from '../trade/forecast-conflict';
import { journalDirectionalGradeCandidates } from '../trade/grade-candidates';
import type { GradeCandidate, PassTrade, ReadTradeStudy, TradeSide } from '../trade/types';
import type { JournalSettings } from '../types';
import { createJournalDurationComparison } from './duration-comparison';
import type { ScenarioCandidate, SizedCandidate } from './scenario-card';
import type { PositionSizing, TechnicalRisk } from './types';

/** The journal's trade in a pass, and what sizes it. */
export interface SizedTrade {
  trade: PassTrade;
  /** The sizing of the journal's own trade. */
  report: PositionSizing;
  policy?: SizingSettings;
  archive: JournalReaders['archive'];
}

/** Sizes a scenario that isn't the journal's own trade: its entry isn't confirmed by anything. */
function sizeScenario(
  { idea, sample }: GradeCandidate,
  direction: number | undefined,
  { trade, policy, archive }: SizedTrade,
): PositionSizing {
  const { quality, eligibility } = trade.sizing;
  const { fibonacciContext } = trade.setupRow;
  // True where the vote of the Fibonacci context points against the scenario: a vote of 1 with a
  // short gives -1. A missing vote counts as 0 and so speaks against neither side.
  const isGivenBack = fibonacciContext?.available === true && (fibonacciContext.vote ?? 0) * idea.side < 0;
  // The evidence was gathered for the journal's own trade, so what depends on the side is worked
  // out again. With a direction of 0 or none, no scenario is countertrend.
  const evidence: QualityEvidence = {
    ...quality,
    countertrend: Boolean(direction) && idea.side !== direction,
    uncertain: quality?.uncertain || isGivenBack,
  };
  // `allowed` is left out on purpose of the object: the scenario is neither confirmed nor refused,
  // and the reason says what is still to be checked.
  const open: SizingEligibility = {
    reason: 'Scénario opposé : confirmations et gardes d’entrée à vérifier.',
  };
  // The order of the spread matters: the fields after it replace those of the journal's own trade.
  // A refusal of that trade also holds for this scenario, but its approval isn't lent to it.
  return readJournalSizing(
    {
      ...trade.sizing,
      idea,
      sample,
      policy,
      quality: evidence,
      eligibility: eligibility?.allowed === false ? eligibility : open,
    },
    archive,
  );
}

/** Reads each study once for all sides: to see that its bars are still the same is most of its work. */
function readOnce(read: ReadTradeStudy): ReadTradeStudy {
  // The map lives as long as one call of `sizedCandidates`, so the next pass reads its studies
  // anew. The bars aren't part of the name, which means that within one call the same key and
  // extra bars must stand for the same bars.
  const known = new Map<string, BiasStudy>();
  return (key, bars, extraBars) => {
    const name = `${key} ${extraBars}`;
    const study = known.get(name) ?? read(key, bars, extraBars);
    known.set(name, study);
    return study;
  };
}

/** The wanted sides as trades with their sizes. */
export function sizedCandidates(
  { market, bias }: JournalPass,
  sized: SizedTrade,
  sides: readonly TradeSide[],
): readonly ScenarioCandidate[] {
  const { trade, report, policy, archive } = sized;
  const { sources, quote, tickSize, choices, now, contract, nasdaq } = market;
  // The `selected…` fields hand over the journal's own trade with its finished report. Afterwards
  // a candidate with an idea but no report is sized by `sizeScenario`, and one without an idea
  // passes through unsized.
  return journalDirectionalGradeCandidates({
    sides,
    tickSize,
    contract,
    nasdaq,
    policy,
    sourceFor: sources.execution,
    price: quote?.price,
    minutes: choices.tradeMinutes,
    rewardRisk: trade.rewardRisk,
    asOf: now,
    readStudy: readOnce(trade.readStudy),
    requestHistory: archive?.historicalPot,
    selectedIdea: trade.idea,
    selectedReport: report,
    selectedSample: trade.sizing.sample,
    selectedHistoryPending: trade.historyPending,
    selectedEntryPolicy: trade.policy,
    selectedProjection: trade.levels,
    setup: trade.validated,
    fastEntry: trade.fastEntry,
    manualTargets: trade.targets,
    entryContext: {
      readings: trade.entry,
      forecast: entryForecast(trade.forecast),
      supports: trade.supports,
      resistances: trade.resistances,
    },
    enforceRewardRisk: false,
  }).map(candidate =>
    candidate.idea
      ? { ...candidate, report: candidate.report ?? sizeScenario(candidate, bias.plan.direction, sized) }
      : candidate,
  );
}

/** The unit whose bars are compared: a trade of the day is measured by what is left of it. */
function comparedFrame({ durationMs, execution }: PassTrade, tradeMinutes: number): TradeFrame {
  // The duration is in milliseconds and the frame is chosen by minutes: 5,400,000 ms asks for the
  // frame of a trade of 90 minutes.
  return tradeMinutes === dailyTradeSelection ? journalTradeFrame(durationMs / 60_000) : execution;
}

/** Completes the scenarios of the bias with the duration that past trades speak for. */
export type AddDurations = (
  pass: JournalPass,
  sized: SizedTrade,
  candidates: readonly ScenarioCandidate[],
  risk: TechnicalRisk | undefined,
) => readonly ScenarioCandidate[];

/** Makes the comparison of durations. `refresh` asks for a pass when a study is complete. */
export function createDurations(archive: () => JournalReaders['archive'], refresh: () => void): AddDurations {
  const readStudy = createBiasStatistics(commentaryScoresForHistory, refresh);
  // Shared with `fallbackSample`, which isn't given the settings: each pass must store its own
  // here before it calls `compare`.
  let settings: JournalSettings | undefined;
  const compare = createJournalDurationComparison({
    requestHistory: (idea, { contract, price, time, bars, frame }) =>
      archive()?.historicalPot(idea, {
        price,
        time,
        bars,
        contract: contract?.name,
        frame: frame.minutes,
      }),
    fallbackSample(idea, { price, bars, frame }, maximumMinutes) {
      // Rounded up so that the bars cover the whole duration: 100 minutes on a 15-minute frame
      // need 7 bars, as 6 would end after 90.
      const study = readStudy(frame.key, bars, settings, Math.ceil(maximumMinutes / frame.minutes));
      return { sample: tradeIdeaOutcomes(study, price, idea), pending: study.pending };
    },
  });

  return ({ market, bias }, { trade, policy }, candidates, risk) => {
    const { choices, quote, now, live, state, contract } = market;
    const { direction } = bias.plan;
    // Only a scenario in the direction of the bias, with a favourable probability, is worth
    // comparing. The risk blocks it only by an explicit `false`; a side without a risk reading
    // passes.
    const isCompared = (candidate: ScenarioCandidate): candidate is SizedCandidate =>
      candidate.idea !== undefined &&
      candidate.side === direction &&
      candidate.report.probability.allowed &&
      candidate.report.probability.favorable &&
      risk?.[candidate.side]?.allowed !== false;
    const compared = candidates.filter(isCompared);
    // With nothing to compare, no quote, or a choice beyond the trade of the day, the caller gets
    // its own list back and no study is read.
    if (!compared.length || !quote || choices.tradeMinutes > dailyTradeSelection) return candidates;
    settings = market.settings;
    const frame = comparedFrame(trade, choices.tradeMinutes);
    const estimates = compare({
      ideas: compared.map(({ idea }) => idea),
      market: { contract, price: quote.price, time: now, bars: trade.sizing.varBars, frame },
      policy,
      context: [
        ...[state, choices.horizon, choices.tradeMinutes, market.settings],
        archive()?.historicalNqArchive().revision,
      ],
      maximumMinutes: trade.durationMs / 60_000,
      live,
    });
    // Estimates are matched by position, so they must come back in the order of `ideas`. The map
    // is keyed by the candidate object itself; a copy made in between would no longer be found.
    const found = new Map<ScenarioCandidate, SizedCandidate>(
      compared.map((candidate, index) => [candidate, { ...candidate, idealDuration: estimates[index] }]),
    );
    return candidates.map(candidate => found.get(candidate) ?? candidate);
  };
}
