/*
 * Turns a pass into a snapshot whose plain values are read at once and whose biases, analyses and
 * archives are worked out on demand. Two lifetimes matter: the study readers and the daily reader
 * are made once per review and serve many passes, while the kept biases belong to one snapshot.
 * `biasFor` and `analysisFor` share those, so the same question is answered once.
 */
import { marketNow } from '../../feeds/market-clock';
import type { JournalPass } from '../pass/record';
import type { JournalReaders } from '../readers';
import { commentaryScoresForHistory } from '../statistics/history-scores';
import { createSourceStudies } from '../statistics/source-studies';
import { createBiasStatistics } from '../statistics/study-reader';
import { entryForecast } from '../trade/forecast-conflict';
import type { PassTrade } from '../trade/types';
import { ideaArchiveLimit } from './archive-limit';
import { createDailyBias } from './daily-bias';
import { type TradeBiasQuestion, tradeBias } from './trade-bias';
import { tradeJournal } from './trade-journal';
import type { IdeaArchive, TradeIdeaSnapshot, TradeProfile, TradeProfileAnalysis } from './types';

/** Reads a unit from the trader's files, up to a time. */
export type ReadIdeaArchive = (key: string, symbol: string, time: number) => IdeaArchive | undefined;

/** What the review needs beside the pass. */
export interface ReviewNeeds {
  readers: JournalReaders;
  readArchive: ReadIdeaArchive;
  /** Asks for a pass when a study is complete. */
  refresh(): void;
}

/** Bars that a study looks ahead for the levels that were touched. */
const touchBars = 650;

/** Makes a bias when it is asked for, and keeps it for the pass. */
function biasReader(pass: JournalPass, trade: PassTrade, readers: JournalReaders) {
  const known = new Map<string, ReturnType<typeof read>>();
  // The journal is a function, so asking for a plan alone doesn't build its signals and levels.
  function read(question: TradeBiasQuestion) {
    const { plan, rows } = tradeBias(pass, trade.entry, question, readers);
    return { plan, journal: () => tradeJournal(pass, rows, plan) };
  }
  return (question: TradeBiasQuestion) => {
    // The override counts by its key alone, which keeps a whole row out of the text. The order of
    // the weights is part of the key: the same weights in another order are read again.
    const key = JSON.stringify({ ...question, override: question.override?.key });
    if (!known.has(key)) known.set(key, read(question));
    return known.get(key)!;
  };
}

/** Makes what turns a pass into the snapshot of ideas and automation. A stock has none. */
export function createTradeReview({ readers, readArchive, refresh }: ReviewNeeds) {
  // These stand outside the returned function so that studies can outlast a pass. The archive has
  // a reader of its own, with its own limits on bars.
  const readIdeaStudy = createSourceStudies(createBiasStatistics(commentaryScoresForHistory, refresh));
  const readIdeaArchiveStudy = createBiasStatistics(
    commentaryScoresForHistory,
    refresh,
    ideaArchiveLimit,
    ideaArchiveLimit,
  );
  const readDaily = createDailyBias(readers);

  // The bias may come from another unit than the study: `biasResolution` steers the plan,
  // `resolution` the study and the archive. Without the former both use the same unit.
  function analyse(
    { market }: JournalPass,
    readBias: ReturnType<typeof biasReader>,
    { weights, resolution, biasResolution = resolution, durationMs }: TradeProfile,
    isDaily: boolean,
  ): TradeProfileAnalysis {
    const { sources, settings, contract, now } = market;
    const daily = isDaily ? readDaily(market) : undefined;
    const { plan, journal } = readBias({
      weights,
      resolution: biasResolution,
      durationMs,
      override: daily?.row,
    });
    const analysis: TradeProfileAnalysis = {
      plan,
      journal,
      study: readIdeaStudy(
        resolution,
        sources.of(resolution) ?? sources.chart(resolution),
        settings,
        touchBars,
      ).study,
      archive() {
        // The contract is certain here, as the snapshot isn't made without one.
        const archive = readArchive(resolution, contract!.name, now);
        // An archive that is absent, empty or still pending is handed on as it is, without a
        // study.
        if (!archive?.bars?.length || archive.pending) return archive;
        return { ...archive, study: readIdeaArchiveStudy(resolution, archive.bars, settings, touchBars) };
      },
    };
    if (!daily) return analysis;
    // The bars are taken out so that the spread below doesn't copy the daily history into the
    // analysis.
    const { bars: _, ...context } = daily.context;
    const label = context.biasPending ? 'Chargement du biais 1J depuis l’archive' : 'Biais 1J indisponible';
    // The undefined direction has to be written out: spread last, it overrides the direction that
    // the plan would otherwise keep. When there is a daily direction, this is `false` and its
    // spread adds nothing.
    const missing = context.biasDirection === undefined && { direction: undefined, label };
    const { biasCoverage } = context;
    return { ...analysis, ...context, biasSettings: settings, plan: { ...plan, biasCoverage, ...missing } };
  }

  return (pass: JournalPass): TradeIdeaSnapshot | undefined => {
    const { market, context, trade } = pass;
    const { state, contract, quote, now, live, replay, equity, choices, sources } = market;
    // Also nothing when the pass has no trade or no contract yet.
    if (!state || !contract || !trade || equity) return undefined;
    const readBias = biasReader(pass, trade, readers);
    // A replay goes by the time of the pass, otherwise the market's clock decides.
    const time = state.replayTime === undefined ? marketNow(state, now) : now;
    const forecast = entryForecast(trade.forecast);
    return {
      state,
      contract,
      live,
      replay,
      price: quote?.price,
      time: quote?.time,
      now: time,
      minimumRewardRisk: choices.rewardRisk,
      // It is dated by this computer's clock: where that is fast, every entry would refuse it as one of the future.
      forecast:
        forecast && forecast.asOf <= now ? { ...forecast, asOf: Math.min(forecast.asOf, time) } : forecast,
      fastEntry: trade.fastEntry,
      entryConfirmation: trade.confirmation,
      legacyKey: trade.setupFrame,
      newsBias: context.news,
      sourceFor: key => sources.of(key) ?? sources.chart(key),
      biasFor(weights, durationMs) {
        const { plan, journal } = readBias({ weights, durationMs });
        return { ...plan, journal };
      },
      // The closed days are read only for a profile that names "1d" as its `biasResolution`
      // itself.
      analysisFor: profile => analyse(pass, readBias, profile, profile.biasResolution === '1d'),
    };
  };
}
