/*
 * Turns recorded replays into the readings that a statistics dialog draws from. Closings are
 * gathered replay by replay in order of creation, with their costs taken off and a record of their
 * return attached; the beta and the open positions follow rules of their own over the same
 * replays. A reading asks the feed again whenever closings, beta or open positions are requested,
 * while its choices and warning are fixed when it is made.
 */
import { withinDates } from '../../selection/calendar';
import { dateAndClock } from '../figures/formats';
import { dayKey, quickPeriod } from '../figures/periods';
import { replayNet } from '../figures/replay-net';
import { type BetaFigure, type OpenPositionReport, openTiles, type Refusal } from '../figures/tiles';
import { betaFromReplaySeries } from '../returns/account-beta';
import { closedTradeReturnSeries, summarizeGeometricClosures } from '../returns/geometric';
import type { Closing } from '../types';
import type { RecordedSession, ReplayFeed } from './feeds';
import type { TradeFilters, TradeSource } from './source';

/** A closing of a replay, with its return on that replay's capital. */
export interface ReplayClosing extends Closing {
  replayId: string;
  geometric: ReturnType<typeof closedTradeReturnSeries>['records'][number];
}

const refusal = (reason: string): Refusal => ({ ready: false, reason });

/**
 * A replay counts as soon as it has a trade, an equity or a beta point. The oldest comes first,
 * and the id settles equal creation times so that the order does not depend on the feed. Sorting
 * works on a copy, never on the feed's own list.
 */
function chosenSessions(feed: ReplayFeed, chosen = ''): RecordedSession[] {
  return [...feed.sessions()]
    .filter(({ trades, equity, beta }) => trades.length || equity || beta?.points.length)
    .filter(({ id }) => !chosen || id === chosen)
    .sort((a, b) => a.created - b.created || (a.id < b.id ? -1 : 1));
}

function sessionClosings(session: RecordedSession, { unit, from, to }: TradeFilters): ReplayClosing[] {
  const trades = session.trades.map(trade => ({ ...trade, net: replayNet(trade, session.costs) }));
  // The capital before a closing comes from all earlier ones, whatever the filters keep.
  const { records } = closedTradeReturnSeries(trades, {
    startingBalance: session.startingBalance,
    flowsKnown: session.capitalPolicy === 'replay-realized-capital-v1',
    cashFlows: session.cashFlows ?? [],
  });
  // Records are matched to trades by index, so the filter has to come after the map; filtering
  // first would give closings the returns of others. A closing is kept only when its own unit is
  // the chosen one, as nothing is converted between USD and points.
  return trades
    .map((trade, index) => ({
      ...trade,
      day: dayKey(trade.exit.time),
      contract: session.contract,
      geometric: records[index],
      replayId: session.id,
    }))
    .filter(({ usd, day }) => usd === (unit === 'usd') && withinDates(day, from, to));
}

/**
 * The first condition that fails gives the reason shown. Dates and period are not refused, since
 * they only narrow the points of the series further down.
 */
function selectedBeta(sessions: readonly RecordedSession[], filters: TradeFilters): BetaFigure {
  if (filters.unit !== 'usd') return refusal('Le bêta du compte exige le capital et les rendements en USD.');
  if (filters.direction || filters.duration || filters.hour)
    return refusal('Le bêta mesure le compte entier; retire les filtres de sens, durée ou heure de clôture.');
  if (sessions.length !== 1)
    return refusal('Sélectionne un seul replay : les comptes indépendants ne sont pas regroupés.');
  const series = sessions[0].beta;
  // Without points there is no last time to count the period from, so `betaFromReplaySeries` gets
  // the absent or empty series as it is and decides on the answer.
  if (!series?.points.length) return betaFromReplaySeries(series);
  // The period is measured from the last point of the whole series, not from the present time.
  const inPeriod = quickPeriod(filters.period, series.points.at(-1)!.time);
  const points = series.points.filter(({ time }) => {
    const day = dayKey(time);
    return withinDates(day, filters.from, filters.to) && inPeriod(time, day);
  });
  return betaFromReplaySeries({ ...series, points });
}

/** Each replay has its own balance: drawdowns are compared, never added. */
function openPositions(feed: ReplayFeed, { session, unit }: TradeFilters): OpenPositionReport {
  const running = feed.running();
  // Falsy unless a replay is running, is the chosen one or none is chosen, and has an equity in
  // the chosen unit. Direction, dates and the other filters play no part.
  const live = (!session || running?.id === session) && running?.equity?.unit === unit && running.equity;
  const equities = chosenSessions(feed, session).flatMap(({ equity }) =>
    equity?.unit === unit ? equity : [],
  );
  // Goes last so that `at(-1)` shows the running replay. If it is also among the recorded ones,
  // nothing is counted twice, because only the maximum of the drawdowns is taken: 70, 5 and a
  // running 8 give 70.
  if (live) equities.push(live);
  const shown = equities.at(-1);
  // The leading 0 is the result for an empty list, where `Math.max` would otherwise give
  // -Infinity.
  const drawdown = Math.max(0, ...equities.map(equity => equity.drawdown));
  const ofAll = live
    ? 'PnL du replay actif · Drawdown maximal par replay'
    : 'PnL du dernier replay disponible · Drawdown maximal par replay';
  return {
    scope: session ? 'Replay sélectionné' : ofAll,
    tiles: openTiles(shown ? { ...shown, drawdown } : {}, unit),
  };
}

/** The closings of all recorded replays. */
export function replaySource(feed: ReplayFeed): TradeSource<ReplayClosing> {
  function choice({ id, contract, start, created }: RecordedSession): [string, string] {
    const state = id === feed.running()?.id ? 'en cours' : `lancé le ${dateAndClock(created)}`;
    return [id, `${contract} · ${dateAndClock(start)} NY · ${state}`];
  }
  return {
    title: 'Replay Stat',
    pageSize: 100,
    // `known` is fixed to true, and the choices run from the newest replay to the oldest;
    // `reverse` may change the list in place because `chosenSessions` makes a new one at each
    // call.
    read: () => ({
      known: true,
      warning: feed.storageFailed() ? 'L’enregistrement local a échoué.' : '',
      choices: [['', 'Tous les replays'], ...chosenSessions(feed).reverse().map(choice)],
      closings: filters =>
        chosenSessions(feed, filters.session).flatMap(session => sessionClosings(session, filters)),
      geometric: (closings, unit) => summarizeGeometricClosures(closings, { unit, live: false }),
      beta: filters => selectedBeta(chosenSessions(feed, filters.session), filters),
      openPositions: filters => openPositions(feed, filters),
      journal: closing => ({
        source: 'Replay',
        scope: closing.replayId,
        // Kept as a function, so the feed is asked for a chart only when the journal calls it.
        loadChart: () => feed.chart(closing.replayId, closing),
      }),
    }),
  };
}
