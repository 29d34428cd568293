/*
 * Judges each horizon and gives it a row with an offer or a French diagnostic. The horizons of one
 * scan share a key and a map of unit readings. A bias must be settled first; a position against it
 * leads to a closing, and otherwise the refusals that need no past cases come before the archive
 * is asked. Its answers then go through selection, a check against the present quote and sizing.
 * The batches come from the caller and can outlive a scan, so a pending count is asked again with
 * the same grid, price and time.
 */
import type { TradeBiasPlan } from '../../journal/review/types';
import { journalTradeFrame } from '../../journal/trade/durations';
import { calibrationSplit, type RequestHistory } from '../../journal/trade/past-trades';
import type { TradeSide } from '../../journal/trade/types';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import type { HistoricalContext } from '../../recognition/archive/types';
import {
  closedBars,
  entryContextKey,
  entryRequest,
  exitAgainst,
  horizonPlan,
  minuteBars,
  neutralRsi,
  quoteSuits,
  rsiLimits,
} from './horizon';
import { type SampledCandidate, selectCalibratedTrade } from './rules/calibration';
import { type Grid, proposalGrid } from './rules/grid';
import type { NewsShift } from './rules/news-shift';
import { noCapital } from './rules/scope';
import { sizeCalibratedTrade } from './rules/sizing';
import type { HorizonRow, Moment } from './types';

/** What the automation asks of the archive of minutes. */
export interface ScanArchive {
  historicalPot: RequestHistory;
  currentHistoricalContext(bars: readonly Bar[]): HistoricalContext | undefined;
}

/** A grid with the price and the time at which it was made: asked with the moving price, the archive would never answer. */
export interface Batch {
  price?: number;
  time: number;
  grid: Grid;
}

/** What a scan works with beside its moment. */
export interface ScanNeeds {
  archive: ScanArchive;
  /**
   * Changed in place by batchOf, so the caller must hand in the same map again for a pending count
   * to be found.
   */
  batches: Map<string, Batch>;
  news?: NewsShift;
}

/** The unit in which the past cases of a horizon are counted. */
interface UnitReading {
  bars: readonly Bar[];
  frame: number;
  context?: HistoricalContext;
  rsi?: number;
}

interface Scan extends Moment, ScanNeeds {
  /** The same until a minute closes or the account changes. */
  key: string;
  rewardRisk: number;
  /**
   * Filled on first use by readUnit, so horizons counted in the same unit share their bars,
   * context and RSI.
   */
  units: Map<string, UnitReading>;
}

/** A horizon whose bias has a side. */
interface Call {
  minutes: number;
  side: TradeSide;
  plan: TradeBiasPlan;
}

type Finding = Omit<HorizonRow, 'minutes'>;

const mostBatches = 100;
/** A position is added to only after the price has made so many ATR in so many bars. */
const progress = { bars: 5, atr: 0.5 };

function unsettledBias(plan: TradeBiasPlan, news: NewsShift | undefined): string | undefined {
  const { regimeShift, regimeMessage, direction } = plan;
  // A shift that is neither active nor confirmed blocks the horizon before its direction is looked
  // at.
  if (regimeShift && !regimeShift.active && regimeShift.phase !== 'confirmed')
    return `${regimeMessage} · entrée en attente de confirmation`;
  if (plan.regimeConflict) return `${regimeMessage} · opposition au biais de fond à réconcilier`;
  // Lets through just 1 and -1, on which the cast to a side in judgeHorizon relies.
  if (direction !== 1 && direction !== -1) return regimeMessage || 'Biais directionnel non confirmé';
  if (news && !(news.confirmed && news.direction === direction))
    return 'Nouvelle importante : ancien biais suspendu, nouveau biais potentiel à confirmer';
  return undefined;
}

function refusedEntry({ reason, scope }: Scan, { plan, side }: Call): string | undefined {
  if (plan.regimeShift?.active && plan.regimeShift.entryExtended)
    return `${plan.regimeMessage} · prix étendu : attendre un repli ou retest`;
  // findEntry reads the scope without a check of its own, and relies on this refusal.
  if (reason || !scope) return reason ?? noCapital;
  if (plan.extreme || plan.marketConfirmation?.direction === -side)
    return 'Épuisement ou divergence du biais';
  return undefined;
}

function readUnit({ snapshot, now, archive, units }: Scan, minutes: number): UnitReading {
  const unit = journalTradeFrame(minutes);
  let reading = units.get(unit.key);
  if (!reading) {
    const bars = closedBars(snapshot, unit, now);
    const context = archive.currentHistoricalContext(bars);
    reading = { bars, frame: unit.minutes, context, rsi: neutralRsi(bars) };
    units.set(unit.key, reading);
  }
  return reading;
}

function unfitUnit({ now, position, news }: Scan, { side }: Call, unit: UnitReading): string | undefined {
  const { bars, context, rsi } = unit;
  // A bar's time is its opening, so its length is added to get the close. In a 15-minute unit, a
  // last bar opened at 10:00 closes at 10:15 and serves until 10:45.
  const length = unit.frame * minute;
  const last = bars.at(-1);
  if (!last || !context || now - (last.time + length) > 2 * length)
    return '200 clôtures récentes requises sur l’unité statistique';
  if (rsi === undefined) return 'Surachat / survente : entrée et renfort suspendus';
  if (context.direction !== side) return 'Contexte historique et biais du Journal non concordants';
  // What follows concerns additions; a first entry is fit by now.
  if (!position.quantity) return undefined;
  if (news && now - news.time < 5 * minute)
    return 'Renfort suspendu pendant les 5 minutes suivant la nouvelle';
  // The sixth bar from the end, five closes before the last. Its time must be exactly five lengths
  // earlier, so a gap in the bars refuses the addition. With an ATR of 8, a long needs a rise of
  // at least 4 between the two closes.
  const before = bars.at(-1 - progress.bars);
  const hasProgressed =
    before?.time === last.time - progress.bars * length &&
    (last.c - before.c) * side >= progress.atr * context.atr;
  return hasProgressed ? undefined : 'Renfort : progression préalable de 0,5 ATR sur 5 clôtures requise';
}

function batchOf(scan: Scan, call: Call): Batch & { key: string } {
  const { snapshot, now, batches } = scan;
  const request = entryRequest(snapshot, call, now);
  // The same key gives back the first grid with its own price and time, even if the quote has
  // moved since.
  const key = [scan.key, call.minutes, request.bars.at(-1)?.time, call.side, entryContextKey(request)].join(
    '/',
  );
  let batch = batches.get(key);
  if (!batch) {
    batch = { price: snapshot.price, time: now, grid: proposalGrid(request, scan.rewardRisk) };
    batches.set(key, batch);
    // A map keeps the order of insertion, so its first key is the oldest batch. One is added at a
    // time, so dropping one holds the limit.
    if (batches.size > mostBatches) batches.delete(batches.keys().next().value!);
  }
  return { ...batch, key };
}

function countCases(
  scan: Scan,
  { price, time, grid }: Batch,
  unit: UnitReading,
): SampledCandidate[] | Finding {
  const { bars, context, frame } = unit;
  // The archive gets the same progress condition that unfitUnit puts to the live position: five
  // bars of 15 minutes look back 75 minutes.
  const reinforcement = scan.position.quantity
    ? { lookbackMs: progress.bars * frame * minute, minimumAtr: progress.atr }
    : undefined;
  const { contract } = scan.snapshot;
  // Price and time are those of the batch, not of this scan, which keeps the question the same
  // from one scan to the next.
  const market = { contract, price, time, bars, context, frame };
  const options = { ...market, validationSplit: calibrationSplit, rsiLimits, reinforcement };
  // All candidates are asked before any answer is judged. One still pending holds back the whole
  // horizon, and one without a sample refuses it, so the choice is not made from part of the grid.
  const answers = grid.candidates.map(idea => ({ idea, ...scan.archive.historicalPot(idea, options) }));
  if (answers.some(({ pending }) => pending))
    return { pending: true, diagnostic: 'Calibrage historique en cours…' };
  const failed = answers.find(({ sample }) => !sample);
  if (failed) return { diagnostic: failed.error ?? failed.unsupported ?? 'Archive intégrale indisponible' };
  return answers.map(({ idea, sample }) => ({ idea, sample: sample! }));
}

function offerFacts({ snapshot, scope, position }: Scan, { minutes, plan }: Call) {
  // The position is copied, so the offer keeps the quantity and stop it was made with.
  return { state: snapshot.state, scopeKey: scope?.key, minutes, plan, position: { ...position } };
}

function findClosing(scan: Scan, call: Call): Finding {
  const { allowed, message } = exitAgainst(call.side, scan);
  if (!allowed) return { diagnostic: message };
  // The id below holds no price: the closing keeps its identity while the quote moves, until a
  // part of the scan's key changes.
  const { snapshot, position, now } = scan;
  return {
    offer: {
      ...offerFacts(scan, call),
      id: [scan.key, call.minutes, 'close'].join('/'),
      action: 'close',
      idea: { side: call.side, entry: snapshot.price! },
      quantity: Math.abs(position.quantity!),
      time: snapshot.time ?? now,
      exitMessage: message,
    },
  };
}

function findEntry(scan: Scan, call: Call, unit: UnitReading): Finding {
  const { snapshot, scope, settings, position, simulated } = scan;
  const batch = batchOf(scan, call);
  const { candidates, reason } = batch.grid;
  if (!candidates.length)
    return {
      diagnostic: reason || 'Protections ATR, mèches et volatilité incompatibles avec le R/R demandé.',
    };
  const sampled = countCases(scan, batch, unit);
  if (!Array.isArray(sampled)) return sampled;
  const trade = selectCalibratedTrade(sampled, snapshot.contract, settings);
  if ('reason' in trade) return { diagnostic: trade.reason };
  const { idea, validation } = trade;
  // The idea was priced when its batch was made, so it must still suit the present quote before it
  // is sized.
  if (!quoteSuits(idea, snapshot))
    return { diagnostic: 'Prix ou type d’ordre à réévaluer : attendre un nouveau calibrage' };
  const sizing = sizeCalibratedTrade(idea, snapshot.contract, scope!, validation, position, settings);
  if ('reason' in sizing) return { diagnostic: sizing.reason };
  const { quantity, action } = sizing;
  // The RSI is known here because unfitUnit refuses a unit without one. The time is that of the
  // batch, which may be earlier than this scan.
  return {
    offer: {
      ...offerFacts(scan, call),
      ...trade,
      id: [batch.key, idea.stop, idea.target, action].join('/'),
      action,
      quantity,
      sizing,
      simulated,
      rsi: unit.rsi!,
      time: batch.time,
      gridSize: candidates.length,
    },
  };
}

function judgeHorizon(scan: Scan, minutes: number): Finding {
  const plan = horizonPlan(scan.snapshot, minutes);
  const unsettled = unsettledBias(plan, scan.news);
  if (unsettled) return { diagnostic: unsettled };
  const call = { minutes, plan, side: plan.direction as TradeSide };
  // Short 2 under a rising bias gives -2, a position to close. This comes before the refusals of
  // an entry, so a missing scope or an exhausted bias doesn't hold back a closing.
  if ((scan.position.quantity ?? 0) * call.side < 0) return findClosing(scan, call);
  // The unit is read only if the entry isn't refused already; the second reading below comes from
  // the map.
  const diagnostic = refusedEntry(scan, call) ?? unfitUnit(scan, call, readUnit(scan, minutes));
  return diagnostic ? { diagnostic } : findEntry(scan, call, readUnit(scan, minutes));
}

/** Looks at every horizon for the one operation that goes with its bias. */
export function scanHorizons(moment: Moment, needs: ScanNeeds): HorizonRow[] {
  const { snapshot, scope, settings, position } = moment;
  const { horizons } = settings;
  // The stricter ratio wins: 1.5 in the settings and 2 in the snapshot ask for 2.
  const rewardRisk = Math.max(settings.rr, snapshot.minimumRewardRisk);
  const lastMinute = minuteBars(moment).at(-1)?.time;
  // Part of the batch keys and offer ids: a change in any of these, the held quantity included,
  // starts new grids and new offers.
  const key = [snapshot.contract.id, scope?.key, lastMinute, horizons, rewardRisk, position.quantity ?? 0];
  // The map of units is new at each scan, so a reading doesn't outlast the moment it was made
  // from.
  const scan: Scan = { ...moment, ...needs, key: key.join('/'), rewardRisk, units: new Map() };
  return horizons.map(minutes => ({ minutes, ...judgeHorizon(scan, minutes) }));
}
