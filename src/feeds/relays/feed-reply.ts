import type { TradingHours } from '../../market-time/time/equity-bounds';
import type { Bar } from '../../market-time/types';
import type { FeedAction, FeedKey } from '../types';
import type { ConfirmedMicroFuture, IbkrContractRow } from './ibkr-contracts';
import type { RelayDepthSnapshot } from './relay-book';
import { RelayError } from './relay-error';

/** The feeds that come through a relay. */
export type RelayFeedKey = Exclude<FeedKey, 'zirivez'>;

/** One trade of a relay's stream. */
export interface ChartFeedEvent {
  /** Rises from trade to trade. */
  seq: number;
  time: number;
  price: number;
  volume: number;
  /** 0 buy, 1 sell, anything else unknown. */
  type?: number;
}

/** What a relay answers to one poll of its chart stream. */
export interface ChartFeedReply
  extends Partial<ConfirmedMicroFuture>,
    Partial<Pick<IbkrContractRow, 'secType' | 'currency' | 'exchange'>> {
  schema: number;
  provider: string;
  symbol: string;
  /** Names the stream: another one has to be read from its beginning. */
  epoch: string;
  /** The newest trade that the answer covers. */
  sequence: number;
  events: ChartFeedEvent[];
  /** Trades after the asked one are lost. */
  gap?: boolean;
  connected?: boolean;
  mode?: string;
  error?: string;
  tickError?: string;
  tickPermissionDenied?: boolean;
  hours?: string;
  regularHours?: TradingHours;
  extendedHours?: TradingHours;
  relayVersion?: string;
  readOnly?: boolean;
  depth?: RelayDepthSnapshot;
  /** Rises when the relay's history has changed. */
  historyRevision?: number;
  historyReady?: boolean;
  bars?: Bar[];
  /** Minutes from here on belong to the live stream. */
  historyCutoff?: number;
  historyError?: string;
  historyPending?: boolean;
  historyDelayed?: boolean;
  historyFallback?: boolean;
}

/** How a relay feed is, as the client tells it after each poll. */
export interface ChartFeedStatus {
  /** Live trades flow. */
  ready: boolean;
  connected: boolean;
  degraded: boolean;
  /** French text for the trader. */
  message: string;
  action?: FeedAction;
  /** The stream begins anew: everything received so far is void. */
  reset?: boolean;
  /** IBKR refuses the live trades of a stock. */
  tickDenied?: boolean;
  historyReady?: boolean;
  historyPending?: boolean;
  historyFallback?: boolean;
  historyDelayed?: boolean;
}

/** What goes with the minutes that seed a chart. */
export interface SeedDetails {
  /** The chart has had no seed yet. */
  initial: boolean;
  /** The minutes before this time are complete. */
  historyCutoff?: number;
  /** The minutes of a stock are delayed. */
  historyDelayed?: boolean;
}

/** What a relay confirms of the instrument that it charts. */
export interface ChartInstrument {
  conId: number;
  tickSize?: number;
  contractSymbol?: string;
  multiplier?: number;
  /** A relay without order access charts it. */
  chartOnly?: boolean;
  regularHours?: TradingHours;
  extendedHours?: TradingHours;
}

const eventLead = 60_000;
const legacyPrompt = /^sélectionne une échéance cme nq( ou |\/)mnq\.?$/i;
const deniedTicks =
  /\b(10189|10187|10089|354)\b|no market data permissions|not subscribed|(tick|market data).*(entitlement|permission|subscription refused)/i;

/** Whether a text is an old relay's request for an index future: it charts nothing else. */
export const isLegacyExpiryPrompt = (text: unknown): boolean =>
  typeof text === 'string' && legacyPrompt.test(text.trim());

/** Whether IBKR refuses the live trades for lack of market data rights. */
export const isDeniedTickSubscription = (text: string | undefined): boolean =>
  text !== undefined && deniedTicks.test(text);

/** A relay's message about a stock: an old relay asks for an index future instead. */
export function equityRelayMessage(symbol: string, message: string): string {
  return isLegacyExpiryPrompt(message)
    ? `Le relais IBKR actif ne prend pas en charge ${symbol} sur cette route.`
    : message;
}

/** Whether two symbols name the same contract, whether its year is written with one or two digits. */
export function sameChartSymbol(first: string, second: string): boolean {
  const short = (symbol: string) => symbol.replace(/([HMUZ])\d(\d)$/, '$1$2');
  return short(first) === short(second);
}

/** Fails unless an answer is about this chart and has the fields that everything else rests on. */
export function checkReply(
  reply: Partial<ChartFeedReply> | undefined,
  provider: RelayFeedKey,
  symbol: string,
): asserts reply is ChartFeedReply {
  const isSound =
    reply?.schema === 1 &&
    reply.provider === provider &&
    typeof reply.symbol === 'string' &&
    sameChartSymbol(reply.symbol, symbol) &&
    typeof reply.epoch === 'string' &&
    Number.isSafeInteger(reply.sequence) &&
    Array.isArray(reply.events);
  if (!isSound) throw new RelayError('Réponse du flux graphique invalide.');
}

/** Fails when any trade of an answer makes no sense, so that none of them is applied. */
export function checkEvents({ events, sequence }: ChartFeedReply, since: number, now: number): void {
  let previous = since;
  for (const event of events as (ChartFeedEvent | null)[]) {
    const { seq = Number.NaN, time = Number.NaN, price = 0, volume = 0 } = event ?? {};
    const isNext = Number.isSafeInteger(seq) && seq > previous && seq <= sequence;
    const isTrade =
      Number.isFinite(time) &&
      time <= now + eventLead &&
      Number.isFinite(price) &&
      price > 0 &&
      Number.isFinite(volume) &&
      volume > 0;
    if (!isNext || !isTrade) throw new RelayError('Transaction du flux graphique invalide.');
    previous = seq;
  }
}

const hasOtherId = (id: number | undefined, conId: number | undefined) =>
  conId !== undefined && Number.isSafeInteger(id) && id !== conId;

/** Whether an answer is surely about the stock with this contract id. */
export function confirmsStock({ conId: id }: ChartFeedReply, conId: number | undefined): boolean {
  return Number.isSafeInteger(id) && id! > 0 && !hasOtherId(id, conId);
}

/** Whether an answer brings data that can't be trusted to be those of the stock. */
export function isOfOtherStock(reply: ChartFeedReply, conId: number | undefined): boolean {
  const { depth, events, bars } = reply;
  const hasData = events.length || bars?.length || depth?.bid?.length || depth?.ask?.length;
  return hasOtherId(reply.conId, conId) || Boolean(hasData);
}

/** How many rows the chart took over, from what its seeding answered. */
export function acceptedHistoryCount(rows: readonly unknown[], answer: number | undefined): number {
  if (answer === undefined) return rows.length;
  return Number.isSafeInteger(answer) ? Math.min(rows.length, Math.max(0, answer)) : 0;
}
