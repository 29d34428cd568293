import { normalizeBiasWeights } from '../../journal/analysis/normalize-bias-weights';
import {
  normalizeTradeBiasSelection,
  tradeBiasSelectionRestriction,
} from '../../journal/bias-table/trade-bias-table';
import { commentaryBiasRestriction, commentaryRiskRules } from '../../journal/outlook/bias-filter';
import { commentaryBiasFrames } from '../../journal/outlook/bias-frames';
import { createConfirmedTradeBiasReader } from '../../journal/outlook/confirmed-bias';
import { commentaryOutlook } from '../../journal/outlook/horizon-outlook';
import { applySessionOutlook } from '../../journal/session/session-outlook';
import { createSessionBiasReader } from '../../journal/session/window-bias';
import { commentaryScoresForHistory, type ReadHistoryScore } from '../../journal/statistics/history-scores';
import type { JournalRow, JournalSettings } from '../../journal/types';
import { frameName } from '../../journal/units';
import { calendarDay, minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { isNqHistoryContract } from '../../recognition/archive/nq-contract';
import type { BacktestConfig } from '../run/types';
import type { TrackerBar } from '../types';
import { createUnitHistories, type Trackers, trackedUnit } from './unit-histories';
import type { BiasObjection } from './verdicts';

/** The journal's bias as it would have been at each bar of a run. Sides are 1 and -1. */
export interface BacktestMarketBias {
  /** The units that the run has to rebuild for it, and those of them on which a signal rests. */
  frames: readonly string[];
  signalFrames: readonly string[];
  /** It may object to an entry at its price. Otherwise its signals say all, and a run that has them rebuilds no unit for it. */
  objects: boolean;
  /** Wants to hear of every closed minute. */
  addMinute?(bar: TrackerBar): void;
  /** What the strengths that may not be opposed have against an entry at a price, and then the table of allowed biases. */
  objection(states: Trackers, time: number, price: number, side: number): BiasObjection | undefined;
  /** What the table has against an entry by bias. The stamp changes when one of its units has closed another bar. */
  signal(states: Trackers, time: number, side: number): { stamp: string; objection?: BiasObjection };
}

/** A side as the journal names it. */
export const sideName = (side: number): 'buy' | 'sell' => (side > 0 ? 'buy' : 'sell');

/** Reads units at a price, and analyses each again only when its closed bars have changed. */
function createUnitReader(settings: JournalSettings) {
  const known = new Map<string, { bars: readonly Bar[]; read: ReadHistoryScore }>();
  return (key: string, closed: readonly Bar[], price: number, time: number): JournalRow => {
    let unit = known.get(key);
    if (
      unit?.bars.length !== closed.length ||
      unit.bars[0] !== closed[0] ||
      unit.bars.at(-1) !== closed.at(-1)
    ) {
      known.set(key, (unit = { bars: closed, read: commentaryScoresForHistory(closed, settings) }));
    }
    return { key, label: frameName(key), levels: [], ...unit.read(key, price, time) };
  };
}

/** The bias of a run; nothing when the configuration asks for none. It reads no archive, news or index: they know the future. */
export function createBacktestMarketBias(config: BacktestConfig): BacktestMarketBias | undefined {
  const rules = commentaryRiskRules(config);
  const selection = normalizeTradeBiasSelection(config.biasSelection);
  const selected = Object.keys(selection);
  if (!rules.length && !selected.length) return undefined;

  const { tickSize, biasFrames } = config;
  const settings = { ...normalizeBiasWeights(config.marketBiasWeights), tickSize };
  const hasSessions = settings.sessions.enabled && config.resolution <= minute;
  const planOf = (horizon: string) =>
    commentaryBiasFrames(horizon, settings).filter(key => biasFrames?.includes(key) ?? true);
  const tracked = (units: string[]) => [
    ...new Set([...units.map(trackedUnit), ...(hasSessions ? ['1m'] : [])]),
  ];
  const required = [...rules.map(({ horizon }) => horizon), ...selected].flatMap(planOf);
  const selectedUnits = selected.flatMap(planOf);
  const signalFrames = selectedUnits.length ? tracked(selectedUnits) : [];

  const histories = createUnitHistories(new Set(required), hasSessions ? calendarDay / minute : 0);
  const readUnit = createUnitReader(settings);
  const readConfirmed = createConfirmedTradeBiasReader(settings);
  const readSession = createSessionBiasReader();
  const sessionOptions = {
    tickSize,
    settings: settings.sessions,
    nq: isNqHistoryContract(config.instrument),
  };

  const sessionAt = (time: number) =>
    hasSessions ? readSession({ closed: histories.minutes() }, time, sessionOptions) : undefined;
  const confirmedAt = (states: Trackers, time: number) =>
    readConfirmed(key => histories.closedFor(states, key, time), time, sessionAt(time));

  return {
    frames: tracked(required),
    signalFrames,
    objects: rules.length > 0 || !config.biasEntryEnabled,
    addMinute: histories.needsMinutes ? histories.addMinute : undefined,

    objection(states, time, price, side) {
      const rows = new Map<string, JournalRow>();
      function rowOf(key: string): JournalRow {
        if (!rows.has(key)) rows.set(key, readUnit(key, histories.closedFor(states, key, time), price, time));
        return rows.get(key)!;
      }
      const against = commentaryBiasRestriction(rules, sideName(side), horizon => {
        const outlook = commentaryOutlook(planOf(horizon).map(rowOf), [], { horizon, settings });
        return applySessionOutlook(outlook, sessionAt(time), { horizon });
      });
      // An entry by bias has passed the table: it is what made the entry.
      if (against || !selected.length || config.biasEntryEnabled) return against?.code;
      return tradeBiasSelectionRestriction(selection, sideName(side), confirmedAt(states, time))?.code;
    },

    signal(states, time, side) {
      const biasFor = confirmedAt(states, time);
      const stamp = JSON.stringify(selected.map(horizon => biasFor(horizon)?.closedStamp));
      const options = { directional: true };
      const refusal = tradeBiasSelectionRestriction(selection, sideName(side), biasFor, options);
      return { stamp, objection: refusal?.code };
    },
  };
}
