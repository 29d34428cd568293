/*
 * Translates a trade idea into a question for the archive, and the answer's criteria back into
 * French text. refusedIdea turns away what no archive content could answer. outcomeQuery needs the
 * present context, price and time, and expresses the idea's distances in ATR so that they can be
 * compared with other periods. historicalCriteria describes what the counted cases have in common.
 */
import { minute, sessionClock } from '../../market-time/time/clock';
import type { ArchiveState, PotIdea, PotOptions } from './client';
import { isNqHistoryContract } from './nq-contract';
import { historicalFrame, longestTrade, shortestTrade } from './outcomes';
import { type CoverageInput, nqHistorySourcePolicy } from './source-policy';
import type { HistoricalContext, OutcomeQuery, OutcomeSample } from './types';

/** Why the archive can never answer an idea, whatever it holds (French). */
export function refusedIdea(
  { durationMs }: PotIdea,
  { contract, frame = 1 }: PotOptions,
): string | undefined {
  // The instrument comes first, so another contract gets this reason whatever its duration.
  if (!isNqHistoryContract(contract)) return 'L’archive intégrée concerne le NQ et le MNQ.';
  if (durationMs < shortestTrade)
    return nqHistorySourcePolicy({ contract, frameMs: frame * minute, horizonMs: durationMs }).message;
  // The negated comparison also refuses a duration of NaN, which passes the test above.
  if (!(durationMs <= longestTrade))
    return 'L’archive 1 min ne résout pas une durée supérieure à 24 h avec cette méthode.';
  return undefined;
}

/** Turns an idea and the present market into a question about the past, or tells in French what is missing. */
export function outcomeQuery(
  idea: PotIdea,
  options: PotOptions,
  context: HistoricalContext | undefined,
  archive: Pick<ArchiveState, 'ready'> & { coverage?: CoverageInput },
): { query: OutcomeQuery } | { unsupported: string } {
  const { side, entry, stop, target, durationMs } = idea;
  // A missing price or time becomes NaN, which fails the checks further down instead of entering
  // the query.
  const { contract, price = Number.NaN, time = Number.NaN, bars = [] } = options;
  const frame = options.frame ?? historicalFrame(durationMs);
  // Every distance is divided by the ATR, so a missing, zero or NaN value has to stop here.
  if (!context || !(context.atr > 0))
    return {
      unsupported: nqHistorySourcePolicy({
        contract,
        frameMs: frame * minute,
        horizonMs: durationMs,
        asOf: time,
        archive,
        currentBars: Math.min(bars.length, 199),
      }).message,
    };
  if (!Number.isFinite(time) || !(price > 0))
    return {
      unsupported:
        'La référence de prix actuelle est indisponible. L’archive NQ ne remplace pas une cotation récente.',
    };

  // With an ATR of 2 and a price of 100, a buy at 98 with its stop at 95 and target at 110 gives a
  // risk of 1.5, a reward of 6 and an offset of -1. New York minute 600 falls in slot 20, and the
  // time is cut to the whole minute so that seconds don't make a new question.
  const { atr, direction, band } = context;
  const { biasFrame, biasDirection, biasSettings, validationSplit, rsiLimits, reinforcement } = options;
  // queryHistory throws on such a direction; catching it here gives the reader a reason instead.
  if (biasFrame === '1d' && ![-1, 0, 1].includes(biasDirection!))
    return { unsupported: 'Il faut un biais journalier calculé sur les sessions Globex déjà clôturées.' };
  // The order of the fields is the identity of the question: equal ones share an answer.
  const query: OutcomeQuery = {
    side,
    riskAtr: Math.abs(entry - stop) / atr,
    rewardAtr: Math.abs(target - entry) / atr,
    offsetAtr: (entry - price) / atr,
    direction,
    band,
    slot: Math.floor(sessionClock(time).minute / 30),
    durationMs,
    frame,
    asOf: Math.floor(time / minute) * minute,
    ...(biasFrame === '1d' && { biasFrame, biasDirection, biasSettings }),
    ...(Number.isFinite(validationSplit) && { splitAt: validationSplit }),
    ...(rsiLimits && { rsiMin: rsiLimits.min, rsiMax: rsiLimits.max }),
    ...(reinforcement && {
      momentumLookbackMs: reinforcement.lookbackMs,
      momentumMinAtr: reinforcement.minimumAtr,
    }),
  };
  // An entry equal to its stop or target gives a distance of zero, and NaN prices fail here too.
  if (!(query.riskAtr > 0 && query.rewardAtr > 0))
    return { unsupported: 'TP et SL trop proches pour la résolution de l’archive.' };
  return { query };
}

/**
 * The words are ordered for positive, negative and zero, and both lists below must keep that
 * order.
 */
const wording = (value: number, [above, below, none]: readonly [string, string, string]) =>
  value > 0 ? above : value < 0 ? below : none;
const trends = ['haussier', 'baissier', 'neutre'] as const;
const bands = ['élevée', 'faible', 'normale'] as const;

/** In what the cases of an archive sample are alike, in French; empty for a sample of another source. */
export function historicalCriteria(
  sample: Partial<Pick<OutcomeSample, 'fullArchive' | 'criteria' | 'coverage'>> | undefined,
): string {
  // All three parts are needed: the flag marks an archive sample, and the text is built from the
  // other two.
  if (!sample?.fullArchive || !sample.criteria || !sample.coverage) return '';
  const { frame, direction, band, slot, biasFrame, biasDirection = 0 } = sample.criteria;
  const { start, end } = sample.coverage;
  // Half hour 21 becomes 10:30. The end of slot 47 is 48, which the remainder turns into 00:00
  // instead of 24:00.
  const clock = (half: number) =>
    `${String(Math.floor(half / 2) % 24).padStart(2, '0')}:${half % 2 ? '30' : '00'}`;
  // Without a daily bias its entry is undefined, and the filter removes it before joining so that
  // no empty separator remains.
  return [
    `NQ ${start.slice(0, 10)}–${end.slice(0, 10)}`,
    biasFrame && `biais 1J ${wording(biasDirection, trends)}, sessions Globex clôturées avant l’entrée`,
    `contexte d’exécution ${frame} min ${wording(direction, trends)}`,
    `volatilité ${wording(band, bands)}`,
    `${clock(slot)}–${clock(slot + 1)} NY`,
    'distances normalisées par ATR 14',
    'cas sans chevauchement',
    'touches en 1 min',
  ]
    .filter(Boolean)
    .join(' · ');
}
