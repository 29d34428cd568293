/*
 * Turns a snapshot of an option chain into a signed put/call signal, the weight it may carry in
 * the bias, and French text for the trader. Rows with both legs feed the displayed totals, while a
 * stricter selection, near the price and freshly quoted, feeds the signal. Doubts about the
 * session, the quotes or the sample are gathered as reasons, and a single one brings the weight to
 * 0 while the figures stay available. Nothing is kept between calls: the result follows from the
 * snapshot, the settings, the time and the chart symbol.
 */
import { journalPercentNumber } from '../../journal/formats';
import {
  calendarDay,
  globexSession,
  minute,
  newYorkDate,
  sessionClock,
  tradingDate,
} from '../../market-time/time/clock';
import { missing } from '../../shell/formats';
import { clamp } from '../../shell/values/clamp';
import { isAmount, isPositive, optionFigure, optionMid, optionPriceMetrics, putCallRatio } from './prices';
import { expiryDate, isExpiry, type OptionsSettings, readOptionsSettings } from './settings';
import type { OptionContract, OptionsSnapshot } from './types';

/** How old in ms the quotes of a leg may be. */
export const optionQuoteAge = 2 * minute;

/**
 * A symbol that is not listed gives undefined, which no number equals, so its chain is turned
 * down.
 */
const multipliers = new Map([
  ['NQ', 20],
  ['MNQ', 2],
]);

/** Whether a snapshot holds CME options with the multiplier of its symbol. */
export const isCmeChain = ({ securityType, exchange, symbol = '', multiplier }: OptionsSnapshot): boolean =>
  securityType === 'FOP' && exchange === 'CME' && Number(multiplier) === multipliers.get(symbol);

/**
 * The quarter of an hour from 16:15 up to, but not including, 16:30 counts as closed even when the
 * Globex session is open.
 */
function isInSession(now: number): boolean {
  const { minute: ofDay } = sessionClock(now);
  return globexSession(now).open && (ofDay < 16 * 60 + 15 || ofDay >= 16 * 60 + 30);
}

/**
 * Allows a stamp up to one second ahead of this clock, as two clocks may differ slightly. The
 * oldest permitted age still counts.
 */
const isRecent = (time: unknown, age: number, now: number) =>
  isAmount(time) && now - time >= -1000 && now - time <= age;

/**
 * Drops a row that is null, lacks a leg or has no positive strike, so later steps can read both
 * legs unchecked. Their volumes and prices may still be absent.
 */
function analysedRows({ rows = [], spot }: OptionsSnapshot) {
  return rows.flatMap(row => {
    const { strike, call, put } = row ?? {};
    if (!isPositive(strike) || !call || !put) return [];
    return {
      strike,
      call,
      put,
      volumeRatio: putCallRatio(put.volume, call.volume),
      oiRatio: putCallRatio(put.oi, call.oi),
      callPrice: optionPriceMetrics(call, strike, spot?.last, 'call'),
      putPrice: optionPriceMetrics(put, strike, spot?.last, 'put'),
    };
  });
}

/** A strike that has both legs. */
export type AnalysedRow = ReturnType<typeof analysedRows>[number];

const sum = (rows: AnalysedRow[], value: (row: AnalysedRow) => number) =>
  rows.reduce((total, row) => total + value(row), 0);

/**
 * A strike counts only if both legs have the value, or a gap on one side would tilt the ratio.
 * With 50 puts and 100 calls at one strike, and 500 puts beside an unknown call volume at another,
 * only the first counts and gives 0.5.
 */
function totalRatio(rows: AnalysedRow[], field: 'volume' | 'oi'): number | undefined {
  const known = rows.filter(({ call, put }) => isAmount(call[field]) && isAmount(put[field]));
  const calls = sum(known, ({ call }) => call[field]!);
  const puts = sum(known, ({ put }) => put[field]!);
  return putCallRatio(puts, calls);
}

function spotOf({ spot }: OptionsSnapshot): { price?: number; time?: number } {
  if (!spot) return {};
  if (isPositive(spot.last)) return { price: spot.last, time: spot.lastTime };
  // The mid is only as fresh as its older side. A missing time becomes NaN, which fails the later
  // test of age.
  return { price: optionMid(spot), time: Math.min(spot.bidTime ?? NaN, spot.askTime ?? NaN) };
}

/**
 * Decides whether a leg may feed the signal. Its volume must belong to the present trading day,
 * and both sides of its quote must be recent. The spread may reach 35 % of the mid: 3.5 for a mid
 * of 10. Puts have negative deltas, hence the absolute value; an unknown delta doesn't exclude a
 * leg.
 */
function isReliable(leg: OptionContract, now: number): boolean {
  const mid = optionMid(leg);
  const delta = Number.isFinite(leg.delta) ? Math.abs(leg.delta!) : undefined;
  return (
    isAmount(leg.volume) &&
    isAmount(leg.volumeTime) &&
    leg.volumeTime < now + calendarDay &&
    tradingDate(leg.volumeTime) === tradingDate(now) &&
    leg.mode === 1 &&
    !leg.error &&
    isPositive(mid) &&
    isRecent(leg.bidTime, optionQuoteAge, now) &&
    isRecent(leg.askTime, optionQuoteAge, now) &&
    leg.ask! - leg.bid! <= 0.35 * mid &&
    (delta === undefined || (delta >= 0.1 && delta <= 0.9))
  );
}

/** Options of the day say little of the next hours, distant ones little of today. */
function expiryFactor(expiry: string | undefined, now: number): number {
  const days = isExpiry(expiry) ? (Date.parse(expiryDate(expiry)) - newYorkDate(now)) / calendarDay : -1;
  // Written as a negation so that NaN ends here too, along with past and malformed expiries.
  if (!(days >= 0)) return 0;
  return days === 0 ? 0.35 : days <= 7 ? 0.8 : days <= 45 ? 1 : 0.5;
}

function largestInterest(rows: AnalysedRow[], side: 'call' | 'put'): number | undefined {
  // The sort works on a copy and is stable, so of equal interests the earlier row wins.
  return rows.filter(row => isPositive(row[side].oi)).toSorted((a, b) => b[side].oi! - a[side].oi!)[0]
    ?.strike;
}

function ratioText(ratio: number | undefined): string {
  if (ratio === undefined) return 'indisponible';
  return ratio === Infinity ? '∞ (calls à zéro)' : optionFigure(ratio);
}

function activityOf(
  snapshot: OptionsSnapshot = {},
  settings?: Partial<OptionsSettings>,
  now = Date.now(),
  chart = 'MNQ',
) {
  const { weight: maxWeight, baseline, enabled } = readOptionsSettings(settings);
  const isDirect = isCmeChain(snapshot) && snapshot.underlying?.securityType === 'FUT';
  const rows = analysedRows(snapshot);
  const spot = spotOf(snapshot);
  // Distance as a logarithm: from a spot of 20000, a strike of 21000 is 0.049 away and passes the
  // limit of 0.05, while 19000 is 0.051 away and doesn't. Without a spot the result is NaN, and no
  // row is eligible.
  const distance = ({ strike }: AnalysedRow) => Math.abs(Math.log(strike / (spot.price ?? NaN)));
  const eligible = rows.filter(
    row => distance(row) <= 0.05 && isReliable(row.call, now) && isReliable(row.put, now),
  );
  // The share of the requested strikes that can be used, or of the rows received where no number
  // was requested. The floor of 1 avoids dividing by zero on an empty chain.
  const coverage = eligible.length / Math.max(1, snapshot.requestedStrikes || rows.length);
  // Strikes count less the further they are from the spot: fully at the spot, about 0.37 at a
  // distance of 0.025 and 0.14 at 0.05.
  const weighted = (value: (row: AnalysedRow) => number) =>
    sum(eligible, row => value(row) * Math.exp(-distance(row) / 0.025));
  const calls = weighted(({ call }) => call.volume!);
  const puts = weighted(({ put }) => put.volume!);
  const weightedRatio = putCallRatio(puts, calls);
  // Measured against the trader's baseline: an equal or unknown ratio gives 0, three times the
  // baseline gives -1 and a third of it gives 1. With a baseline of 1, a ratio of 1.5 gives about
  // -0.37.
  const signal = clamp(Math.log(baseline / (weightedRatio ?? baseline)) / Math.log(3), -1, 1);
  const factor = expiryFactor(snapshot.selectedExpiry, now);

  const isQuoted = spot.price && snapshot.spot?.mode === 1 && isRecent(spot.time, minute, now);
  const reasons = [
    !snapshot.connected && 'Relais IBKR déconnecté',
    !isInSession(now) && 'Hors séance Globex ou en pause CME',
    !isDirect && 'Options futures CME NQ/MNQ requises',
    !isQuoted && 'Sous-jacent non coté en temps réel récent',
    eligible.length < 3 && 'Moins de 3 strikes avec calls/puts et cotations fiables',
    !(coverage >= 0.7) && 'Couverture fiable inférieure à 70 %',
    calls + puts < 100 && 'Moins de 100 contrats pondérés dans l’échantillon',
    !factor && 'Échéance absente ou expirée',
  ].filter(reason => reason !== false);
  // A relay that sends more strikes than were asked for must not lift the weight over the trader's maximum.
  const quality = reasons.length
    ? 0
    : Math.min(1, coverage) * Math.min(1, Math.sqrt((calls + puts) / 1000)) * factor;
  // MNQ, NQ1! and MNQH6 pass, ES doesn't. Another chart adds no reason and leaves the quality as
  // it is; only the effective weight becomes 0.
  const exposure = isDirect && /^M?NQ([HMUZ]\d{1,4}|1!?|!)?$/i.test(chart) ? 1 : 0;

  // With no reasons, a coverage of 0.8, 250 weighted contracts and a factor of 0.8 give a quality
  // of 0.8 × 0.5 × 0.8 = 0.32. A maximum weight of 20 then becomes 6.4.
  return {
    rows,
    /** Puts for each call, over the strikes whose two legs both have the value. */
    volumeRatio: totalRatio(rows, 'volume'),
    oiRatio: totalRatio(rows, 'oi'),
    weightedRatio,
    premiumRatio: putCallRatio(
      weighted(({ put, putPrice }) => put.volume! * putPrice.mid!),
      weighted(({ call, callPrice }) => call.volume! * callPrice.mid!),
    ),
    /** From -1 (puts dominate) to 1 (calls dominate). */
    signal,
    direction: Math.abs(signal) < 0.1 ? 0 : Math.sign(signal),
    /** From 0 to 1; 0 whenever there is a reason. */
    quality,
    /** In per cent. */
    effectiveWeight: enabled ? maxWeight * quality * exposure : 0,
    maxWeight,
    exposure,
    coverage,
    eligible: eligible.length,
    reasons,
    symbol: snapshot.symbol,
    expiry: snapshot.selectedExpiry,
    spot: spot.price,
    nearCallOi: largestInterest(rows, 'call'),
    nearPutOi: largestInterest(rows, 'put'),
  };
}

/** What the activity of a chain says at a time, and how much it may weigh for the contract that the chart shows. */
export function analyzeOptions(...question: Parameters<typeof activityOf>) {
  const activity = activityOf(...question);
  const { symbol, direction, volumeRatio, oiRatio, effectiveWeight, maxWeight, reasons } = activity;
  const dominant = direction > 0 ? 'activité calls dominante' : 'activité puts dominante';
  const text = [
    `Options ${symbol || missing}`,
    direction ? dominant : 'activité équilibrée ou indéterminée',
    `PCR volume ${ratioText(volumeRatio)}`,
    `PCR OI ${ratioText(oiRatio)}`,
    `poids effectif ${journalPercentNumber(effectiveWeight)} % (max. ${journalPercentNumber(maxWeight)} %)`,
    ...(reasons.length ? [reasons.join(' ; ')] : []),
  ].join(' · ');
  const speech = `${text}. Ratio d’activité, sans identification des achats, des ventes ni des couvertures.`;
  return { ...activity, text, speech };
}

/** The reading of a chain. */
export type OptionsAnalysis = ReturnType<typeof analyzeOptions>;
