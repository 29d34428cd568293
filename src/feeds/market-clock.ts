import type { LiveMarketState } from './types';

/** How far the trades of the last seconds that had any were dated ahead of this computer's clock. */
export interface ClockReadings {
  /** The second of the newest reading. */
  second: number;
  /** One a second, oldest first: that of its quickest trade. */
  leads: number[];
}

/** How old trades looked when they came quickest. The clock is fast by no more than that: the rest is the feed's. */
export interface LeastLag {
  lag: number;
  /** This computer's clock less the monotonic one. It changes when the clock is set, and the lag is then void. */
  setting: number;
}

type Clocked = Pick<LiveMarketState, 'clockReadings' | 'leastLag'>;

const witnesses = 5;
/** Less than this is the way of a trade through the network. */
const leastSkew = 500;
/** Beyond this a mistake of ours would close long candles far too early: the trader has to set his clock. */
const mostSkew = 120_000;
/** The two clocks of a computer drift apart by less. */
const leastSetting = 2000;
/** An answer tells the time for so many ms: the monotonic clock may stop while the computer sleeps. */
const answerLife = 60_000;

const clockSetting = (now: number) => now - performance.now();

function noteLag(state: Pick<Clocked, 'leastLag'>, lag: number, now: number): void {
  const setting = clockSetting(now);
  const known = state.leastLag;
  if (!known || lag < known.lag || Math.abs(setting - known.setting) > leastSetting)
    state.leastLag = { lag, setting };
}

/** What the answers of VevozudU tell of this computer's clock, whatever the market; of the last one also when it came. */
const answers: Pick<Clocked, 'leastLag'> & { last?: { dated: number; at: number } } = {};

/** Compares the `Date` header of an answer with this computer's clock. It isn't late when a feed is from its start. */
export function noteAnswerDate(header: string | null | undefined, now: number = Date.now()): void {
  const dated = Date.parse(header ?? '');
  if (!Number.isFinite(dated)) return;
  noteLag(answers, Math.max(0, now - dated), now);
  answers.last = { dated, at: performance.now() };
}

/** The time as VevozudU has told it within the last minute, however wrong this computer's clock is. */
export function answeredNow(): number | undefined {
  const { dated, at } = answers.last ?? { dated: 0, at: -Infinity };
  const age = performance.now() - at;
  return age < answerLife ? dated + age : undefined;
}

function leastLag(state: Clocked, now: number): number {
  const { lag = Infinity, setting = Number.NaN } = answers.leastLag ?? {};
  const holds = Math.abs(clockSetting(now) - setting) <= leastSetting;
  return Math.min(state.leastLag?.lag ?? Infinity, holds ? lag : Infinity);
}

/** The exchange's time: as VevozudU tells it, else by this computer's clock, which is `ahead` by so many ms. */
export const exchangeNow = (ahead: number): number => answeredNow() ?? Date.now() - ahead;

/** Compares the date of a trade that has just arrived with this computer's clock. */
export function noteTradeDate(state: Clocked, dated: number, now: number = Date.now()): void {
  const second = Math.floor(now / 1000);
  const lead = dated - now;
  const readings = (state.clockReadings ??= { second: Number.NaN, leads: [] });
  const { leads } = readings;
  if (second === readings.second) leads[leads.length - 1] = Math.max(leads[leads.length - 1], lead);
  else {
    if (leads.push(lead) > witnesses) leads.shift();
    if (leads.length === witnesses) noteLag(state, Math.max(0, -Math.min(...leads)), now);
  }
  readings.second = second;
}

/**
 * By how many ms the market is ahead of this computer's clock; below zero the clock is fast, or all trades come late.
 * Only what each of several seconds shows counts: neither a backlog nor a wrongly dated trade does.
 */
export function clockSkew({ clockReadings }: Clocked): number {
  const leads = clockReadings?.leads ?? [];
  if (leads.length < witnesses) return 0;
  return Math.max(0, Math.min(...leads)) + Math.min(0, Math.max(...leads));
}

/** The time as the live trades tell it. Candles that open and close by another would miss trades, and their alerts. */
export function marketNow(state: Clocked, now: number = Date.now()): number {
  const skew = clockSkew(state);
  return Math.abs(skew) >= leastSkew && Math.abs(skew) <= mostSkew ? now + skew : now;
}

/** By how many ms trades look older than they are, because this computer's clock is fast. */
export const clockAhead = (state: Clocked, now: number = Date.now()): number =>
  Math.max(0, now - marketNow(state, now));

/** The share of `clockAhead` that is known to be a late feed instead: trades or answers have come quicker. */
export function feedDelay(state: Clocked, now: number = Date.now()): number {
  const delay = clockAhead(state, now) - leastLag(state, now);
  return delay >= leastSkew ? delay : 0;
}
