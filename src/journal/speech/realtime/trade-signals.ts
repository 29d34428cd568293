/*
 * Gathers what the trader should hear about entries: the current trade with its past statistics,
 * an urgent state of the open position, a confirmed setup, a test of the averages, or the reason
 * to wait. Each helper reads the shared moment and returns one signal or nothing. The caller
 * passes in the breakout, which is found first because classifying the setup needs it. Trade and
 * position parts are complete as they are; the other signals go through unitSignal, and the caller
 * sorts the result by priority.
 */
import type { VoicePart } from '../../arguments/types';
import { closedBiasHistory } from '../../candles/closed-history';
import { spokenPrice } from '../../formats';
import { commentaryRangePosition } from '../../outlook/range-position';
import type { RangeBreakout } from '../../outlook/types';
import { journalEntryGuard } from '../../trade/entry/entry-guards';
import { classifyJournalSetup } from '../../trade/setup';
import type { FastAverageEntry, JournalSetup } from '../../trade/types';
import { candleFrameWindow } from '../../unit-window';
import { averagePriceLines } from '../report/level-cues';
import { spokenPosition } from '../report/position-cue';
import { slowerAverageWatch } from './average-watch';
import { realtimeTradeStatistics } from './history';
import { type LiveMoment, type Signal, unitSignal } from './moment';

/** What a holder of a position must hear at once. */
const urgentCodes: readonly (string | undefined)[] = [
  ...['structure-lost', 'reclaim-invalidated', 'reclaim-holds', 'stop-reached'],
];

/** What the price does at the bounds of the unit's range. */
export function unitBreakout({ pass, row, price, now, tickSize }: LiveMoment): RangeBreakout | undefined {
  const { range } = pass.context;
  const { openingGap } = pass.bias.plan;
  // The range of the pass is used only if it belongs to this unit. For another unit the position
  // is worked out again from its row, with a neutral direction.
  const own =
    range?.key === row.key
      ? range
      : commentaryRangePosition({ direction: 0, openingGap }, row, price, { now, tickSize });
  return own?.breakout;
}

function unitSetup(moment: LiveMoment, rangeBreakout: RangeBreakout | undefined): JournalSetup | undefined {
  const { pass, row, price, now, tickSize } = moment;
  const { market, session, trade, study } = pass;
  // The studied unit already has its setup in the pass, so it is reused. Other units are
  // classified here from their own row and closed bars; a unit without a source gets an empty
  // history.
  if (row.key === study?.key) return trade?.setup;
  const source = market.sources.of(row.key);
  return classifyJournalSetup({
    now,
    price,
    tickSize,
    rangeBreakout,
    bars: source ? closedBiasHistory(source) : [],
    endFor: candleFrameWindow(row.key, row.averageSource).endFor,
    regime: row.regimeShift,
    breakRetest: row.setups?.breakout,
    trendDirection: row.direction,
    rangeReentries: row.rangeReentries,
    rangeSetups: !session.gap?.inProgress,
  });
}

function setupSignal(moment: LiveMoment, setup: JournalSetup | undefined): Signal | undefined {
  const { pass, price, now, trade, eventTime } = moment;
  if (!setup) return undefined;
  const { side, setupLabel, averages, level, time } = setup;
  // The guard is asked for the side of the setup, not for the direction of the unit as in
  // `moment.entry`, because the two may differ. `pass.trade` is present here: the reading stops
  // earlier without a live trade.
  const guard = journalEntryGuard(pass.trade!.entry, side === 'buy' ? 1 : -1, price, now);
  // A setup that bears the label of the announced trade is left out, since that announcement
  // already names it.
  if (!guard.allowed || (trade && pass.grades?.decision?.setupLabel === setupLabel)) return undefined;
  const place = averages ? 'sur la moyenne' : `au niveau ${spokenPrice(level)}`;
  return {
    section: 'setup',
    priority: 85,
    id: ['setup', setupLabel, eventTime(time)].join(':'),
    text: `${setupLabel}, confirmé en clôture ${place}.`,
    title: setupLabel,
    overlays: averages
      ? { lines: averagePriceLines(averages), fitLevels: true }
      : { lines: [{ price: level }] },
  };
}

function rejectionSignal(fast: FastAverageEntry, { eventTime }: LiveMoment): Signal | undefined {
  const { candidate, side, aligned20, zone, bar, averages, trendAverages } = fast;
  // A confirmed state alone isn't enough: the rejection must be confirmed too, and the candidate
  // supplies the threshold that is spoken.
  if (fast.state !== 'confirmed' || !fast.rejectionConfirmed || !candidate) return undefined;
  const { referenceTime, triggerReached, triggerPrice } = candidate;
  const trigger = spokenPrice(triggerPrice);
  const trend = aligned20 ? ' dans le sens des EMA et SMA 20' : '';
  const aim = side > 0 ? 'Recherche d’achat sur le rebond' : 'Recherche de short sur le rebond';
  const next = triggerReached
    ? `Seuil ${trigger} franchi.`
    : `Attendre le franchissement du seuil ${trigger}.`;
  // `triggerReached` is in the id, so the same rejection gets a second id once the threshold is
  // crossed, going from `:false` to `:true`.
  return {
    section: 'averages',
    priority: 87,
    id: ['fast', side, eventTime(referenceTime), triggerReached].join(':'),
    text: `Rejet EMA et SMA 9 et 10 confirmé en clôture${trend}. ${aim}. ${next}`,
    title: 'Rejet EMA / SMA 9 et 10',
    overlays: {
      zone,
      candle: bar,
      lines: averagePriceLines([...averages, ...trendAverages]),
      fitLevels: true,
    },
  };
}

/** What the price does at the averages: the surest sign alone. */
function averageSignal(moment: LiveMoment): Signal | undefined {
  const { row, realtime, price, tickSize, entry, counter, last, bar, direction } = moment;
  if (!entry.allowed) return undefined;
  const fast = realtime.fast?.available ? realtime.fast : undefined;
  const rejection = fast && rejectionSignal(fast, moment);
  // The order of the returns sets the rank: a confirmed rejection hides the slower averages, and
  // these hide a mere approach. So at most one averages signal comes out.
  if (rejection) return rejection;
  // The time of the last candle, or of the current one when there is none, goes into the ids
  // below. A price that stays near the averages keeps the same id until that time changes.
  const time = moment.eventTime((last ?? bar).time);
  const watch = slowerAverageWatch(row, price, tickSize, realtime.fast, counter !== undefined);
  if (watch) {
    const { id, text, zone, averages } = watch;
    return {
      section: 'averages',
      priority: 67,
      id: `${id}:${time}`,
      text,
      title: 'Repli vers les moyennes lentes',
      overlays: { zone, lines: averagePriceLines(averages), fitLevels: true },
    };
  }
  if (fast?.state !== 'approach') return undefined;
  return {
    section: 'averages',
    priority: 65,
    id: ['fast-approach', direction, time].join(':'),
    text: 'Le prix teste les EMA et SMA 9 et 10. Attendre un rejet en clôture.',
    title: 'Test EMA / SMA 9 et 10',
    overlays: { zone: fast.zone, lines: averagePriceLines(fast.averages), fitLevels: true },
  };
}

/** Why there is no entry now. */
function waitSignal({ pass, trade, entry, direction }: LiveMoment): Signal | undefined {
  // No trade here means that the entry was refused, that there is no decision, or that the
  // decision failed the checks on side and levels.
  if (trade) return undefined;
  const { grades } = pass;
  const message = grades?.message ?? pass.trade?.message ?? '';
  const diverging = grades?.decision && 'Le scénario d’entrée diverge du biais de cette unité.';
  // The guard's reason comes first, then the divergence, then the first sentence of the message.
  // "Rien à signaler. Attendre." gives "Rien à signaler."; the split needs a space after the full
  // stop, so 20.5 stays whole. An empty message gives an empty reason and no signal.
  const reason = entry.allowed ? (diverging ?? message.split(/(?<=\.)\s/)[0]) : entry.reason;
  if (!reason) return undefined;
  // The reason of a guard may hold figures that move with each quote: its label changes only with its cause.
  const cause = entry.allowed ? reason : (entry.label ?? reason);
  return {
    section: 'trade',
    priority: 68,
    id: ['wait', direction, cause].join(':'),
    text: `Pas de nouvelle entrée validée. ${reason}`,
    title: 'Entrée en attente',
  };
}

/** The trade of now, the open position, and what an entry may wait for. */
export function tradeSignals(moment: LiveMoment, breakout: RangeBreakout | undefined): VoicePart[] {
  const { pass, row, trade } = moment;
  const parts: VoicePart[] = [];
  if (trade) {
    // The id of the trade gets the key of the unit in front, so the same trade on another unit
    // counts as another announcement. At 100 it stands above the other parts built here.
    parts.push({ ...trade, id: `${row.key}:${trade.id}`, priority: 100 });
    const text = realtimeTradeStatistics(pass.grades!.decision!);
    const id = `trade-statistics:${trade.id}`;
    const title = 'Statistiques TP et SL';
    if (text) parts.push(unitSignal(moment, { section: 'trade', priority: 77, id, text, title }));
  }
  const position = spokenPosition(pass)?.management;
  // This doesn't depend on the entry guard or on a current trade, so a holder hears it while new
  // entries are refused. Other position codes are left out.
  if (position && urgentCodes.includes(position.code))
    parts.push({
      ...position,
      id: `position:${position.signature}`,
      priority: 98,
      audioSection: 'trade',
    });
  const signals = [
    setupSignal(moment, unitSetup(moment, breakout)),
    averageSignal(moment),
    waitSignal(moment),
  ];
  // Helpers with nothing to say return undefined, and flatMap drops those while it wraps the
  // others for the unit.
  return [...parts, ...signals.flatMap(signal => (signal ? [unitSignal(moment, signal)] : []))];
}
