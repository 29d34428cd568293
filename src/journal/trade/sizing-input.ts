/*
 * Turns a pass and the idea chosen for it into the single object that a sizing report starts from.
 * `readSizingInput` takes the idea, its sample and the setup row as given and leaves the
 * judgements to helpers: how good the evidence is, how often the studied trend went on, and
 * whether a size may be acted on. Nothing is kept between calls; the accounts and the probability
 * policy are asked for at the moment of the call, and either reader may be absent.
 */
import { closedBiasHistory } from '../candles/closed-history';
import type { JournalPass } from '../pass/record';
import type { JournalReaders } from '../readers';
import type { ContinuationCounts, JournalSizingInput, QualityEvidence } from '../sizing/types';
import type { OutcomeSample, PassStudy } from '../statistics/types';
import type { JournalRow } from '../types';
import { frameName } from '../units';
import { dailyTradeSelection, journalTradeFrame } from './durations';
import type { PassTrade, TradeIdea } from './types';

/** The trade to size and what was found of it. */
export interface SizedIdea {
  idea?: TradeIdea;
  sample?: OutcomeSample;
  /** The idea is that of the trade call, whose past was looked up. */
  isCounted: boolean;
  /** The trade call stands. */
  isCalled: boolean;
  durationMs: number;
  setupRow: JournalRow;
  exit?: PassTrade['exit'];
}

function dataQuality({ market }: JournalPass, { bar, partial }: JournalRow): QualityEvidence['dataQuality'] {
  // Missing wins over limited: a market that isn't live gives 'missing' even if the row holds a
  // partial bar.
  if (!market.live || !bar) return 'missing';
  return partial || bar.partial ? 'limited' : 'good';
}

function readQuality(pass: JournalPass, { idea, isCounted, setupRow, exit }: SizedIdea): QualityEvidence {
  const { direction, regimeConflict } = pass.bias.plan;
  const { biasVotes, candleSequence, fibonacciContext: fibonacci } = setupRow;
  // The product is negative only for opposite signs: a vote of 1 with side -1 gives -1. A missing
  // vote or idea counts as 0, so it is never against.
  const isAgainst = (fibonacci?.vote ?? 0) * (idea?.side ?? 0) < 0;
  // `available` comes first, so the flags of a context that isn't available raise no doubt.
  const isDoubtful = fibonacci?.available && (fibonacci.pending || fibonacci.violentGiveback || isAgainst);
  const isWeak = candleSequence?.available && candleSequence.strength === 'weak';
  // Momentum falls back on the regression vote when the short trend's direction is missing or 0,
  // as `||` skips both. A plan without direction has no countertrend.
  return {
    trendDirection: direction,
    momentumDirection: exit?.shortTrend?.direction || biasVotes?.regression,
    reclaim: exit?.code === 'reclaim-holds',
    dataQuality: dataQuality(pass, setupRow),
    countertrend: idea !== undefined && Boolean(direction) && idea.side !== direction,
    candleSequence,
    fibonacci,
    uncertain: Boolean(!isCounted || pass.study?.extreme || regimeConflict || isWeak || isDoubtful),
  };
}

/** How often trends like the studied one went on. */
function readContinuation({ key, study, results }: PassStudy): ContinuationCounts | undefined {
  // A study without results gives no counts at all, so it can't be taken for 0 out of 0.
  return (
    results && {
      total: results.total,
      continued: results.continued,
      direction: study.regime?.direction,
      frame: key,
      definition: `Clôture suivante dans le sens du biais étudié, unité ${frameName(key)}.`,
    }
  );
}

/**
 * There are three answers: refused, allowed, and `allowed` left out with a reason. The last is for
 * an idea without a standing call: a test for `allowed === false` doesn't catch it.
 */
function readEligibility({ market }: JournalPass, { idea, isCalled }: SizedIdea) {
  if (!market.live || !idea)
    return { allowed: false, reason: 'Attendre une cotation récente et des niveaux TP/SL valides.' };
  if (isCalled) return { allowed: true };
  return {
    reason: 'Scénario de taille à étudier : les confirmations d’une nouvelle entrée restent à vérifier.',
  };
}

/** Gathers what a sizing report of this pass starts from. */
export function readSizingInput(
  pass: JournalPass,
  sized: SizedIdea,
  readers: Pick<JournalReaders, 'sizingAccounts' | 'probabilityPolicy'>,
): JournalSizingInput {
  const { market, bias, study } = pass;
  const { choices, sources, contract, now, quote } = market;
  const { idea, sample, durationMs, setupRow } = sized;
  const { tradeMinutes } = choices;
  // A trade of the day is measured by what is left of the day.
  const frame = journalTradeFrame(tradeMinutes === dailyTradeSelection ? durationMs / 60_000 : tradeMinutes);
  // For the daily selection, 5,400,000 ms left choose the frame for 90 minutes. Without a source
  // the report gets an empty list of bars.
  const source = sources.execution(frame.key);
  return {
    idea,
    sample,
    setupFrame: setupRow.key,
    contract,
    plan: bias.plan,
    price: quote?.price,
    asOf: now,
    varBars: source ? closedBiasHistory(source) : [],
    varFrameMs: frame.minutes * 60_000,
    accounts: readers.sizingAccounts?.(),
    probabilityPolicy: readers.probabilityPolicy?.(),
    continuation: study && readContinuation(study),
    quality: readQuality(pass, sized),
    eligibility: readEligibility(pass, sized),
  };
}
