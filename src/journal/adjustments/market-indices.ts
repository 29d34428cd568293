/*
 * Turns quotes of two exchange-traded funds into signed points that strengthen or weaken a plan's
 * bias. Control runs in two stages: readMarketIndexBias judges each quote at a given time, weighs
 * the usable ones and sums them up; applyMarketIndexBias later takes that reading, limits its
 * points so that the plan keeps its side, and derives strength, tone and label anew. The unscaled
 * points travel in contextPoints, so the second stage can scale them again from the same base.
 * Plans and readings are copied, not mutated.
 */
import { nyCashClose } from '../../market-time/time/cash-calendar';
import { minute, newYorkDate, sessionClock } from '../../market-time/time/clock';
import { decimal, moment } from '../../shell/formats';
import { biasFromOutlookScore, outlookBiasScore } from '../analysis/bias-score';
import { signed } from '../formats';
import type { JournalPlan } from '../types';
import { biasLabel } from './bias-label';
import type {
  IndexFundQuote,
  IndexFundReading,
  IndexFundSnapshot,
  IndexFundStatus,
  MarketIndexReading,
} from './types';

/**
 * The largest millisecond value that a JavaScript Date can hold; beyond it a date is invalid and
 * can't be split into day and minute.
 */
const lastTime = 8.64e15;
/**
 * Minutes since midnight in New York: 570.
 */
const cashOpen = 9 * 60 + 30;
const marketTimeLife = 5 * minute;
const receiptLife = 2 * minute;
/** What the points of a quote count whose market time is unknown. */
const receiptShare = 0.5;
/** The least score that keeps the side of a bias. */
const leastScore = 0.2;

/** The funds, with the changes in per cent from which they count and count in full. */
const funds = [
  { key: 'VIX', symbol: 'VIXY', label: 'volatilité', deadBand: 0.75, fullMove: 4, maxPoints: 4 },
  { key: 'DXY', symbol: 'UUP', label: 'dollar US', deadBand: 0.12, fullMove: 0.6, maxPoints: 2 },
] as const;

type Fund = (typeof funds)[number];

/**
 * Excluding "eligible" makes the compiler ask for a note as soon as a status is added to the
 * union.
 */
const notes: Readonly<Record<Exclude<IndexFundStatus, 'eligible'>, string>> = {
  unavailable: 'cotation indisponible',
  closed: 'hors séance régulière NY',
  'unknown-delay': 'délai de diffusion non vérifié',
  unverified: 'fraîcheur non vérifiée',
  stale: 'relevé périmé',
  'missing-change': 'variation quotidienne indisponible',
};

const fundPrice = decimal({ minimumFractionDigits: 2, maximumFractionDigits: 3 });
const clock = moment({ hour: '2-digit', minute: '2-digit' });

/**
 * Number.isInteger also turns away undefined, NaN and fractions, so the assertions after it are
 * sound.
 */
const isTime = (time: number | undefined): time is number =>
  Number.isInteger(time) && time! > 0 && time! <= lastTime;

/** Two decimals, halves away from zero. */
const rounded = (points: number) => (Math.sign(points) * Math.round(Math.abs(points) * 100)) / 100 || 0;

/** The New York date of the regular stock session that holds a time. */
export function nyCashSession(time: number): string | undefined {
  if (!isTime(time)) return undefined;
  const { date, minute: minuteOfDay } = sessionClock(time);
  // A day without a cash close gets 0, and no minute of the day lies below 0, so the test that
  // follows fails for the whole day.
  const close = nyCashClose(date, newYorkDate(time)) ?? 0;
  // The opening minute belongs to the session and the closing minute doesn't: with a close at 960,
  // minute 959 is in and 960 is out.
  return minuteOfDay >= cashOpen && minuteOfDay < close ? date : undefined;
}

/** A quote as it is judged: what it tells for certain. */
interface Judged {
  status: IndexFundStatus;
  price?: number;
  changePct?: number;
  time?: number;
  /** The time is the market's own. */
  isMarketTime: boolean;
}

/**
 * The checks run from identity to price to status. Without the right fund and a positive finite
 * price nothing else is read; after that, price, change and time are returned even if the status
 * keeps the quote from counting, so that they can still be displayed.
 */
function judge(
  { symbol }: Fund,
  quote: IndexFundQuote | undefined,
  fetchedAt: number,
  now: number,
  session: string | undefined,
): Judged {
  const isFund = quote?.symbol === symbol && quote.instrument === 'etf';
  const price = isFund && quote.price > 0 && quote.price < Infinity ? quote.price : undefined;
  if (!isFund || price === undefined) return { status: 'unavailable', isMarketTime: false };
  // Comparisons with undefined or NaN are false, so a missing change ends up as undefined too. A
  // positive price can't have lost 100 % or more.
  const changePct = quote.changePct! > -100 && quote.changePct! < Infinity ? quote.changePct : undefined;
  const { timeBasis, delay, freshnessVerified } = quote;
  // A time later than the fetch or than now can't be right, and a time without a basis could be
  // either kind; both count as unknown.
  const isKnownTime = isTime(quote.time) && quote.time <= Math.min(now, fetchedAt) && timeBasis !== undefined;
  const time = isKnownTime ? quote.time : undefined;
  const isMarketTime = time !== undefined && timeBasis !== 'received';

  // The first test that fails names the status, so the order decides which note the reader sees.
  const statusOf = (): IndexFundStatus => {
    if (!session) return 'closed';
    if (delay !== 'realtime') return 'unknown-delay';
    // A market time speaks for itself; a time of arrival counts only if the answer was verified as
    // fresh.
    if (time === undefined || !(isMarketTime || freshnessVerified)) return 'unverified';
    const isOld = now - time > (isMarketTime ? marketTimeLife : receiptLife);
    // Age alone isn't enough: at 9:32 a quote of 9:29 is only three minutes old, but it comes from
    // before the opening and is stale.
    if (isOld || nyCashSession(time) !== session) return 'stale';
    return changePct === undefined ? 'missing-change' : 'eligible';
  };
  return { status: statusOf(), price, changePct, time, isMarketTime };
}

/** What a judged quote says; a rising fund weighs on the index. */
function readFund(
  fund: Fund,
  quote: IndexFundQuote | undefined,
  judged: Judged,
): Omit<IndexFundReading, 'points' | 'text'> {
  const { key, symbol, label, deadBand, fullMove, maxPoints } = fund;
  const { status, price, changePct, time, isMarketTime } = judged;
  let contextPoints = 0;
  if (status === 'eligible') {
    // The force grows in a straight line from 0 at the dead band to 1 at the full move. VIXY at +2
    // % gives (2 - 0.75) / (4 - 0.75) = 0.385, times 4 points = -1.54, or -0.77 when only the time
    // of arrival is known.
    const force = Math.min(1, Math.max(0, (Math.abs(changePct!) - deadBand) / (fullMove - deadBand)));
    contextPoints = rounded(-Math.sign(changePct!) * force * maxPoints * (isMarketTime ? 1 : receiptShare));
  }
  const details = [`Finviz Elite · ${symbol} (${label})${price === undefined ? '' : ` ${fundPrice(price)}`}`];
  if (changePct !== undefined) details.push(`${signed(changePct)} % vs clôture précédente`);
  if (time !== undefined)
    details.push(
      isMarketTime ? `cotation ${clock(time)} NY` : `relevé ${clock(time)} NY · heure de marché non fournie`,
    );
  if (status !== 'eligible') details.push(notes[status]);
  else if (!isMarketTime) details.push('poids réduit');
  return {
    key,
    symbol,
    label,
    status,
    details,
    maxPoints,
    contextPoints,
    direction: Math.sign(contextPoints),
    price,
    changePct,
    time,
    timeBasis: time === undefined ? undefined : quote?.timeBasis,
  };
}

const pointsText = (points: number) => `${signed(points)} ${Math.abs(points) <= 1 ? 'pt' : 'pts'} de biais`;

/** Sums up the funds with a part of their points; `isContext` says that the bias takes none of them. */
function summarize(
  funds: readonly Omit<IndexFundReading, 'points' | 'text'>[],
  scale = 1,
  isContext = false,
): MarketIndexReading {
  const items = funds.map(fund => {
    // Scales from contextPoints, not from points, so that repeated calls don't shrink the value
    // twice.
    const points = rounded(fund.contextPoints * scale);
    const ignored = isContext && fund.contextPoints ? ' · contexte technique insuffisant ou mixte' : '';
    return { ...fund, points, text: `${fund.details.join(' · ')} · ${pointsText(points)}${ignored}` };
  });
  // Adds the rounded parts, so the total agrees with the points shown for each fund.
  const points = rounded(items.reduce((sum, item) => sum + item.points, 0));
  const direction = Math.sign(points);
  const available = items.filter(({ status }) => status === 'eligible').length;
  // The direction of an item comes from its unscaled points, so a divergence stays visible even at
  // scale 0.
  const divergent = [1, -1].every(side => items.some(item => item.direction === side));
  let pressure = 'Pression neutre';
  if (!available) pressure = 'Aucun relevé utilisable';
  else if (divergent) pressure = 'Divergence VIXY / UUP';
  else if (direction) pressure = direction > 0 ? 'Pression haussière' : 'Pression baissière';
  const text = `Finviz Elite · ${pressure} · ${pointsText(points)}`;
  return { available, divergent, items, points, direction, text };
}

/** Reads the pressure of volatility and dollar on the Nasdaq-100 from the funds that stand for them; never in a replay. */
export function readMarketIndexBias(
  snapshot: IndexFundSnapshot | undefined,
  now: number,
  { replay = false, enabled = true }: { replay?: boolean; enabled?: boolean } = {},
): MarketIndexReading | undefined {
  if (replay || !enabled || snapshot?.source !== 'Finviz') return undefined;
  const { fetchedAt, quotes } = snapshot;
  // Written as a negation so that a NaN for now is refused as well.
  if (!isTime(fetchedAt) || !(fetchedAt <= now)) return undefined;
  const session = nyCashSession(now);
  return summarize(
    funds.map(fund => {
      const quote = quotes[fund.key];
      return readFund(fund, quote, judge(fund, quote, fetchedAt, now, session));
    }),
  );
}

/** The score from which the funds move a plan: the one of the options where the plan still stands for it. */
function baselineOf(plan: JournalPlan): number {
  const { direction = 0, strength, optionsScore } = plan;
  const fits = (score: number | undefined) => {
    const bias = Number.isFinite(score) ? biasFromOutlookScore(score!) : undefined;
    return bias?.direction === direction && bias.strength === strength;
  };
  // The options score comes first, then the plan's own. A score that no longer yields the plan's
  // side and strength is passed over; if neither fits, the score is built from side and strength
  // alone.
  const score = [optionsScore, outlookBiasScore(plan)].find(fits);
  return score ?? outlookBiasScore({ direction, strength });
}

/** Lets volatility and dollar change the strength of a bias, never its side. */
export function applyMarketIndexBias(
  plan: JournalPlan,
  reading: MarketIndexReading | undefined,
): JournalPlan {
  if (!reading) return plan;
  const { direction = 0 } = plan;
  const baseline = baselineOf(plan);
  // Without a side there is nothing to strengthen: the funds are shown with 0 points and marked as
  // mere context.
  if (!direction || !baseline) return { ...plan, marketIndexBias: summarize(reading.items, 0, true) };
  const { points } = reading;
  if (!points) return { ...plan, marketIndexBias: { ...reading, score: baseline } };

  // Multiplying by the direction before and after lets one floor serve both sides. A hundred
  // points make 1 of score.
  const moved = (by: number) => direction * Math.max(leastScore, direction * (baseline + by / 100));
  // The part of the points that the floor lets through. A bullish baseline of 0.22 with -6 points
  // would fall to 0.16 but stops at 0.2; only 2 of 6 points act, so the scale is 1/3 and parts of
  // -4 and -2 become -1.33 and -0.67.
  const scale = Math.min(1, Math.abs(((moved(points) - baseline) * 100) / points));
  const scaled = summarize(reading.items, scale);
  // Computed again from the rounded, scaled points, so that the stored score matches the points
  // displayed.
  const score = moved(scaled.points);
  const read: JournalPlan = { ...plan, marketIndexBias: { ...scaled, score } };
  const { strength, tone } = biasFromOutlookScore(score);
  // The plan keeps its own label and tone as long as the strength stays the same.
  if (strength === plan.strength) return read;
  return { ...read, strength, tone, label: biasLabel({ direction, strength }, plan.recap !== undefined) };
}
