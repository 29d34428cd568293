import { updateAverages } from '../../feeds/closed-indicators';
import { errorStatus, historyRequest, retrieveBars } from '../../feeds/history-request';
import { addAlerts } from '../../feeds/market-helpers';
import type { AlertSink, LiveMarketState, MarketState, SessionBias, SessionSeries } from '../../feeds/types';
import {
  type SessionSnapshotRow,
  type SessionSummary,
  sessionArchive,
  sessionSnapshot,
} from '../../market-time/candles/session-summaries';
import { nextBarStats } from '../../market-time/indicators/next-bar';
import { priceCrossDirection } from '../../market-time/levels/price-events';
import { calendarDay as day } from '../../market-time/time/clock';
import { sessionArchiveLimit } from '../../market-time/time/frames';
import type { Bar } from '../../market-time/types';
import { missing, number } from '../../shell/formats';
import { $ } from '../../shell/lookup';
import { isCancelled } from '../../shell/net/failures';
import { paint, paintAttribute } from '../../shell/paint';
import type { BiasListEntry } from '../technical/technical-views';
import { drawRow, type SessionRow } from './candle-table';
import { paintBias } from './cells';
import { drawQuoteSummary, type QuoteCards, type QuotePlan, type QuoteSource } from './quote-summary';

const archiveDays = 120;
const archiveLife = 3_600_000;
/** The averages up to 50 bars: a session happens once a day. */
const averageCount = 4;

/** How the journal reads a session's series. */
export type SessionReader = (
  key: string,
  series: SessionSeries,
  now: number,
  partial: boolean,
) => SessionBias | undefined;

/** What the session table needs. */
export interface SessionTableContext {
  market(): MarketState | undefined;
  /** The live market, shown or not. */
  live(): LiveMarketState | undefined;
  replaying(): boolean;
  token(): string | undefined;
  alerts(): AlertSink;
  rejectSession(token: string): void;
  requestPanel(): void;
  rows: readonly SessionRow[];
  cards: QuoteCards<number>;
  /** The candle table shows the sessions. */
  tableShown(): boolean;
  /** The mini candles show the sessions. */
  cardsShown(): boolean;
  /** The trader follows the bias of this session. */
  followed(key: string): boolean;
  /** The dialog that lists the bias of every session is open. */
  allBiasesShown(): boolean;
  readBias(): SessionReader | undefined;
  paintQuickBias(key: string, text: string): void;
  /** Draws what else follows the sessions. */
  sessionsRead(sessions: readonly SessionSnapshotRow[]): void;
}

/** The key of a session among the units whose bias can be followed. */
export const sessionKey = (index: number): string => `session:${index}`;

/** The name of a session with its hours. */
export const sessionScope = ({
  label,
  from,
  to,
}: Pick<SessionSnapshotRow, 'label' | 'from' | 'to'>): string => `${label} · ${from}–${to} NY`;

/** Brings the series of a session up to date; it lasts as long as the shown occurrence. */
export function updateSessionSeries(
  previous: SessionSeries | undefined,
  { summary, active, partial }: SessionSnapshotRow,
  archive: SessionSummary[] | undefined,
): SessionSeries {
  const date = summary?.date;
  const canClose = summary !== undefined && !active && !partial;
  if (previous && previous.history === archive && previous.date === date && previous.canClose === canClose)
    return previous;

  const closed: Bar[] = date ? (archive ?? []).filter(past => past.date < date) : [];
  if (canClose) closed.push(summary);
  // The same occurrence keeps its alerts and the bar that the next alerts are told against.
  const series: SessionSeries =
    previous?.date === date && previous
      ? previous
      : {
          closed,
          revision: 0,
          alerts: [],
          lastTradeTime: -Infinity,
          canClose,
          inProgress: active,
          status: '',
        };
  Object.assign(series, { closed, date, canClose, history: archive, nextBarStats: nextBarStats(closed) });
  series.revision++;
  updateAverages(series, averageCount);
  return series;
}

/** What happened to a running session between two looks at it. */
export function sessionEvents(
  previous: Bar | undefined,
  bar: Bar,
): { name: string; price: number; time?: number }[] {
  if (!previous) return [];
  const events: { name: string; price: number; time?: number }[] = [];
  const crossing = Number.isFinite(bar.o) && priceCrossDirection(previous.c, bar.c, previous.o);
  if (crossing) events.push({ name: `Open ${crossing}`, price: bar.c });
  if (bar.h > previous.h) events.push({ name: 'Nouveau high', price: bar.h, time: bar.hTime });
  if (bar.l < previous.l) events.push({ name: 'Nouveau low', price: bar.l, time: bar.lTime });
  return events;
}

function sessionStatus({ summary, active, partial }: SessionSnapshotRow): string {
  if (!summary) return active ? 'En attente de données' : missing;
  return `${active ? 'En cours' : 'Dernière occurrence'} · ${summary.date}${partial ? ' · partiel' : ''}`;
}

const noSessions = 'Indisponible pour une action';

const archiveTexts = {
  loading: 'Chargement de l’historique des sessions…',
  error: 'Historique des sessions indisponible · nouvelle tentative en cours',
  ready: 'Ratios sur 50 sessions clôturées · Prévisions à partir de 30 transitions · Range médian et P20–P80',
};

/** Keeps a series for each named session and draws whatever shows them. */
export function createSessionTable(context: SessionTableContext) {
  let quickBias: BiasListEntry[] = [];

  function readSession(
    market: MarketState | undefined,
    row: SessionSnapshotRow,
    index: number,
    now: number,
  ): SessionSeries {
    const { summary, active, label } = row;
    const known = market?.sessionIndicators[index];
    const series = updateSessionSeries(known, row, market?.sessionHistory?.[index]);
    if (market) market.sessionIndicators[index] = series;
    // Without its first minute the session's open is unknown.
    const bar = summary && { ...summary, o: summary.firstMinute === row.start ? summary.o : Number.NaN };
    if (market && active && bar) {
      const events = sessionEvents(series.current, bar);
      const at = market.replayTime === undefined ? undefined : now;
      addAlerts(
        series,
        events.map(({ name }) => name),
        at,
      );
      for (const { name, price, time } of events)
        context.alerts().record(market, label, name, number(price), time ?? now);
    }
    series.current = series.canClose ? undefined : bar;
    series.inProgress = active;
    series.status = sessionStatus(row);
    if (market) context.alerts().indicators(market, series, label, now);
    return series;
  }

  /** Reads all sessions at `now`, raises their alerts and draws the views that are shown. */
  function renderSessions(now: number, threshold: number): void {
    // The sessions are those of the futures: under a stock nothing may stay of the contract before it.
    const stock = context.market()?.contract?.secType === 'STK';
    const market = stock ? undefined : context.market();
    const minute = market?.series.get('1m');
    const sessions = sessionSnapshot(minute?.sessionSummaries ?? [], minute?.current, now);
    const tableShown = context.tableShown();
    const cardsShown = context.cardsShown();
    const readBias = context.readBias();
    const sources = new Map<number, QuoteSource>();
    const plans = new Map<number, QuotePlan>();
    quickBias = [];

    sessions.forEach((row, index) => {
      const key = sessionKey(index);
      const scope = sessionScope(row);
      const series = readSession(market, row, index, now);
      if (stock) series.status = noSessions;
      const followed = !stock && context.followed(key);
      if (tableShown || cardsShown || followed || context.allBiasesShown())
        series.bias = readBias?.(key, series, now, row.partial || row.active);
      const { bias, status } = series;
      const text = bias?.bias ?? (stock ? noSessions : 'En attente de données');
      context.paintQuickBias(key, `${scope} · ${text}`);
      if (followed) {
        const source = status === missing ? '' : status;
        quickBias.push({ key, scope, bias: text, source, sessionIndex: index });
      }
      if (cardsShown) {
        const when = row.active ? 'En cours' : row.summary?.date;
        sources.set(index, { ...series, partial: row.partial, session: true });
        plans.set(index, {
          selected: row.active,
          direction: bias?.direction,
          label: bias?.bias,
          context: stock ? noSessions : row.summary && `${row.from}–${row.to} NY · ${when}`,
        });
      }
      if (tableShown) drawSession(context.rows[index], series, now, threshold);
    });

    if (cardsShown) {
      const approxSeconds = market?.replayTime !== undefined && !market.local;
      drawQuoteSummary(context.cards, sources, plans, { approxSeconds, ratioThreshold: threshold });
    }
    context.sessionsRead(sessions);
    const status = $('session-history-status');
    if (status) paint(status, archiveTexts[market?.sessionArchiveStatus ?? 'ready'], 'detail');
  }

  /**
   * Brings the past sessions of the live market, at most once an hour. Does nothing where there are none to be had:
   * without a session of VevozudU, on another feed and during a replay.
   */
  async function loadSessionArchive(): Promise<void> {
    const state = context.live();
    const token = context.token();
    if (!state?.contract || !token || context.replaying() || state.feedProvider !== 'zirivez') return;
    const end = Date.now();
    if (state.sessionArchiveStatus === 'loading' || end - (state.sessionArchiveAt ?? -Infinity) < archiveLife)
      return;
    state.sessionArchiveStatus = 'loading';
    context.requestPanel();
    try {
      const fiveMinutes = { unit: 2, size: 5 };
      const request = historyRequest(fiveMinutes, end - archiveDays * day, end, sessionArchiveLimit);
      const bars = await retrieveBars(state.contract.id, request, token, state.abort.signal);
      if (context.live() !== state) return;
      state.sessionHistory = sessionArchive(bars, end);
      state.sessionArchiveAt = end;
      state.sessionArchiveStatus = 'ready';
    } catch (error) {
      if (context.live() !== state || isCancelled(error)) return;
      state.sessionArchiveStatus = 'error';
      if (errorStatus(error) === 401) context.rejectSession(token);
    }
    context.requestPanel();
  }

  return {
    renderSessions,
    loadSessionArchive,
    /** The biases of the followed sessions, as last read. */
    quickBias: () => quickBias,
  };
}

function drawSession(row: SessionRow, series: SessionSeries, now: number, threshold: number): void {
  const { inProgress, bias } = series;
  paintAttribute(row.sessionName, 'class', inProgress ? 'session-active' : '');
  drawRow(row, series, now, threshold);
  paintBias(row.bias, bias?.bias, bias?.direction);
  if (row.bias.disabled !== !bias) row.bias.disabled = !bias;
}
