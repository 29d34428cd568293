/*
 * Turns a relay snapshot into the money figures of one account and estimates the price at which a
 * futures position would use up its cushion. The figures are picked among the account summary, the
 * account window and the P&L stream: amounts in another currency or too old are passed over, and
 * of two usable ones the later usually wins. A figure without a usable source stays undefined
 * rather than zero, except for the open P&L of a flat account. The margin projection takes these
 * figures back as input, next to the positions of a snapshot.
 */
import { sameIbkrFuture } from '../../../feeds/relays/ibkr-contracts';
import type { Contract } from '../../../feeds/types';
import { roundToTick } from '../../../market-time/levels/price-grid';
import { isPositive } from '../../../trading/risk/limits/limits';
import { isTodaysResult } from '../../lane/day-result';
import {
  type IbkrAccountDetail,
  type IbkrPnl,
  type IbkrRelaySnapshot,
  type IbkrValueRecord,
  isListed,
} from '../snapshot';
import { ibkrAge, isWithin } from '../times';
import { holdingsOf, isFuture } from './holdings';

/** An amount with the time at which TWS reported it. */
export interface Reported {
  value: number;
  time?: number;
}

type Tags = Record<string, IbkrValueRecord | undefined>;

/**
 * XXX is the ISO code for no currency. The marker BASE has four letters, so it never passes for a
 * currency here.
 */
const isCurrency = (code: string | undefined) => /^(?!XXX)[A-Z]{3}$/.test(code ?? '');

/**
 * When both are there, a tie or a missing time leaves the first in place, since a comparison with
 * undefined is false. An untimed summary record thus gives way to the window's.
 */
const latest = (first: Reported | undefined, second: Reported | undefined) =>
  !first || (second && second.time! > first.time!) ? second : first;

function baseCurrency(summary: Tags, detail: IbkrAccountDetail | undefined): string | undefined {
  // Only a single currency of open P&L can name the base; with two, nothing tells which is the
  // account's.
  const open = Object.keys(detail?.pnlValues?.UnrealizedPnL ?? {});
  return [
    summary.NetLiquidation?.currency,
    detail?.values?.NetLiquidation?.currency,
    summary.TotalCashValue?.currency,
    open.length === 1 ? open[0] : undefined,
  ].find(isCurrency);
}

/** Of the futures segment's equity, margin and cushion, any two give the third. */
function futuresSegment(read: (tag: string) => Reported | undefined) {
  const [equity, margin, cushion] = ['NetLiquidation-C', 'MaintMarginReq-C', 'ExcessLiquidity-C'].map(read);
  if (equity && margin && !cushion)
    return { margin, cushion: { value: equity.value - margin.value, time: equity.time } };
  if (equity && cushion && !margin) {
    // A derived margin is only as recent as the older of its two sources: equity 90 and cushion 60
    // give 30.
    const time = Math.min(equity.time!, cushion.time!);
    return { cushion, margin: { value: equity.value - cushion.value, time } };
  }
  return { margin, cushion };
}

function profits(
  stream: IbkrPnl,
  windowPnl: (tag: string) => Reported | undefined,
  isFlat: boolean,
  now: number,
) {
  const streamed = (name: 'daily' | 'unrealized' | 'realized'): Reported | undefined =>
    Number.isFinite(stream[name])
      ? { value: stream[name]!, time: stream[`${name}Time`] ?? stream.time }
      : undefined;
  const recent = (record: Reported | undefined, age: number = ibkrAge.stream) =>
    isWithin(record?.time, age, now) ? record : undefined;
  // Without any time, NaN fails the comparison below, so the daily and realized amounts of the
  // stream are dropped as not today's.
  const dayTime = stream.dailyTime ?? stream.time ?? Number.NaN;
  const isToday = dayTime <= now + ibkrAge.stream && isTodaysResult(dayTime, now);
  const daily = isToday ? streamed('daily') : undefined;
  // A flat account's open amount counts only while the stream is fresh, as an older one may belong
  // to a position since closed. With a position it may be older, and then competes with the
  // window's by time.
  const streamOpen = recent(streamed('unrealized'), isFlat ? ibkrAge.stream : ibkrAge.accountValue);
  const open = recent(streamOpen) ?? latest(streamOpen, isFlat ? undefined : windowPnl('UnrealizedPnL'));
  const openSource = open === streamOpen ? 'PnL TWS' : 'Fenêtre de compte TWS';
  return {
    /** Recent enough to decide a limit. */
    daily: recent(daily)?.value,
    displayDaily: daily?.value,
    displayUnrealized: open?.value ?? (isFlat ? 0 : undefined),
    displayRealized: ((isToday ? streamed('realized') : undefined) ?? windowPnl('RealizedPnL'))?.value,
    pnlAt: isToday ? dayTime : undefined,
    unrealizedAt: open?.time,
    unrealizedStale: now - (open?.time ?? now) > ibkrAge.stream,
    pnlSource: open ? openSource : isFlat ? 'Compte à plat dans TWS' : undefined,
  };
}

/** Chooses each value of a listed account among the summary, the account window and the P&L stream. */
function valuesOf(snapshot: IbkrRelaySnapshot, account: string, now: number) {
  const summary: Tags = snapshot.summary?.[account] ?? {};
  const detail = [snapshot.accountDetail, snapshot.earlierDetails?.get(account)].find(
    one => one?.account === account && one.ready,
  );
  // Without a base no balance, cash or margin is usable, and the P&L stream, whose amounts are
  // read without a currency, is left out too.
  const base = baseCurrency(summary, detail);
  const isCurrent = (record: Reported) => isWithin(record.time, ibkrAge.accountValue, now);
  // A record in another currency is never converted: it counts as absent. Only the summary's may
  // come without a time.
  function usable(record: IbkrValueRecord | undefined, mayLackTime = false): Reported | undefined {
    if (!base || !record || !Number.isFinite(record.value)) return undefined;
    const isOwn = record.currency === base || record.currency === 'BASE';
    return isOwn && ((mayLackTime && record.time === undefined) || isCurrent(record)) ? record : undefined;
  }
  const inWindow = (tag: string) => usable(detail?.values?.[tag]);
  const value = (tag: string) => latest(inWindow(tag), usable(summary[tag], true));
  function windowPnl(tag: string): Reported | undefined {
    const [own, inBase] = [base ?? '', 'BASE']
      .map(currency => detail?.pnlValues?.[tag]?.[currency])
      .map(record => (record && Number.isFinite(record.value) && isCurrent(record) ? record : undefined));
    return latest(own, inBase);
  }
  const isKnown = Boolean(snapshot.positionsReady) && Array.isArray(snapshot.positions);
  // Unread positions don't make an account flat: without a source its open P&L then stays
  // undefined instead of showing 0.
  const isFlat = isKnown && !holdingsOf(snapshot, account).positions.length;
  const [balance, cash, accountMargin] = ['NetLiquidation', 'TotalCashValue', 'MaintMarginReq'].map(value);
  const { margin, cushion } = futuresSegment(inWindow);
  return {
    ...profits((base && snapshot.pnl?.[account]) || {}, windowPnl, isFlat, now),
    base,
    balance: balance?.value,
    balanceAt: balance?.time,
    cash: cash?.value,
    cashAt: cash?.time,
    availableFunds: value('AvailableFunds')?.value,
    marginAt: (margin ?? accountMargin)?.time,
    futuresMargin: margin?.value,
    accountMargin: accountMargin?.value,
    /** Negative for a deficit. */
    cushion: cushion && { value: cushion.value, time: cushion.time },
    portfolio: detail?.portfolio,
    /** Units of the account's currency a US dollar. */
    usdRate: base === 'USD' ? 1 : detail?.rates?.USD,
  };
}

/** The money of an account in its own currency. What isn't known is absent. */
export type IbkrAccountValues = Partial<ReturnType<typeof valuesOf>>;

/** Reads the money of an account off a snapshot. */
export const ibkrAccountValues = (
  snapshot: IbkrRelaySnapshot | undefined,
  account: string,
  now: number,
): IbkrAccountValues => (snapshot && isListed(snapshot, account) ? valuesOf(snapshot, account, now) : {});

/** Estimates at which price the chart's position would use up the futures cushion, or tells why that isn't known. */
export function ibkrMarginProjection(
  snapshot: IbkrRelaySnapshot | undefined,
  account: string,
  contract: Pick<Contract, 'name' | 'tickSize'> | undefined,
  future: { conId: number } | undefined,
  { portfolio, cushion, usdRate }: IbkrAccountValues,
  now: number,
) {
  if (!snapshot?.positionsReady || !contract?.name) return {};
  const futures = holdingsOf(snapshot, account).positions.filter(isFuture);
  const position =
    futures.find(row => row.conId === future?.conId) ??
    futures.find(row => sameIbkrFuture(contract.name, row));
  if (!position) return {};
  // Right after a fill the portfolio may still describe the former size, so a mark for another
  // quantity doesn't count.
  const mark = portfolio?.[position.conId];
  const isMark =
    mark?.quantity === position.quantity &&
    isWithin(mark.time, ibkrAge.accountValue, now) &&
    isPositive(mark.price) &&
    isPositive(mark.multiplier) &&
    mark.currency === 'USD';
  if (!isMark) return { position, message: 'Cours de référence IBKR de la position en attente.' };
  // The cushion is measured against the mark's time and not against now, because the estimate
  // combines the two as of one moment.
  if (!cushion || !isWithin(cushion.time, ibkrAge.markGap, mark.time))
    return { position, message: 'Coussin futures IBKR et cours de référence à synchroniser.' };
  if (!isPositive(usdRate)) return { position, message: 'Taux USD vers la devise du compte en attente.' };
  // The divisor is what one point moves the account in its own currency: 2 contracts at 20 dollars
  // and a rate of 0.9 make 36, so a cushion of 7200 lasts 200 points. A short's negative quantity
  // puts the threshold above the mark.
  const threshold = mark.price - cushion.value / (position.quantity * mark.multiplier * usdRate);
  if (!isPositive(threshold))
    return { position, message: 'Le seuil estimé est hors de la plage des prix positifs.' };
  return { position, price: roundToTick(threshold, contract.tickSize), markTime: mark.time };
}
