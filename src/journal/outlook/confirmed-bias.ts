import { firstBarFrom, isWholeBar } from '../../market-time/candles/bars';
import { candleBounds } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { hasSoundPrices, isKnownBy } from '../readings/observed-bar';
import { applySessionOutlook } from '../session/session-outlook';
import type { SessionBiasReading } from '../session/types';
import { commentaryScoresForHistory } from '../statistics/history-scores';
import type { JournalPlan, JournalRow, JournalSettings } from '../types';
import { unitFrame } from '../unit-window';
import { frameName, horizonLabels } from '../units';
import { commentaryBiasFrames } from './bias-frames';
import { commentaryOutlook } from './horizon-outlook';

/** The bias of a horizon from closed bars only. */
export interface ConfirmedTradeBias extends JournalPlan {
  /** End of the newest bar that it was read from. */
  confirmedAt?: number;
  /** Changes only when a unit of the horizon closes another bar. */
  closedStamp: string;
}

/** Gives the confirmed bias of a horizon; nothing for a horizon that no trade is made on. */
export type ConfirmedHorizonReader = (horizon: string) => ConfirmedTradeBias | undefined;

/** What is known of a unit until it closes another bar. */
interface KnownUnit {
  /** The first bar of its list, the last one that had closed, and what tells them from others. */
  inputs: readonly unknown[];
  confirmedAt: number;
  close: number;
  readScores: ReturnType<typeof commentaryScoresForHistory>;
}

interface ConfirmedUnit {
  row: JournalRow;
  confirmedAt?: number;
}

function endOf(key: string, bar: Bar): number {
  const frame = unitFrame(key);
  return bar.endTime ?? (frame ? candleBounds(frame, bar).end : Number.NaN);
}

/** Whether a bar had fully closed by a time, with nothing in it from later. */
function isClosedBy(bar: Bar, end: number, time: number): boolean {
  return isWholeBar(bar) && end > bar.time && end <= time && hasSoundPrices(bar) && isKnownBy(bar, end);
}

/** The bars that had closed by a time, each beginning after the one before it. */
function closedBars(key: string, bars: readonly Bar[], time: number): readonly Bar[] {
  const closed: Bar[] = [];
  let closedUntil = -Infinity;
  for (const bar of bars) {
    const end = endOf(key, bar);
    if (bar.time < closedUntil || !isClosedBy(bar, end, time)) continue;
    closed.push(bar.endTime === undefined ? { ...bar, endTime: end } : bar);
    closedUntil = end;
  }
  return closed;
}

/**
 * Reads the bias of horizons at the close of each unit's newest bar, for rules that must not change their mind within a
 * bar. It keeps the analysis of each unit from one reading to the next.
 */
export function createConfirmedTradeBiasReader(settings: JournalSettings) {
  const known = new Map<string, KnownUnit>();

  /** The analysis of the bars of a unit that had closed by a time. */
  function readHistory(key: string, bars: readonly Bar[], time: number): KnownUnit | undefined {
    let count = firstBarFrom(bars, time);
    while (count > 0 && !isClosedBy(bars[count - 1], endOf(key, bars[count - 1]), time)) count--;
    if (!count) return undefined;
    const inputs = [bars[0], bars[count - 1], count, endOf(key, bars[count - 1])];
    const before = known.get(key);
    if (before?.inputs.every((input, index) => input === inputs[index])) return before;
    const closed = closedBars(key, bars.slice(0, count), time);
    const last = closed[closed.length - 1];
    const readScores = commentaryScoresForHistory(closed, settings);
    const unit = { inputs, confirmedAt: endOf(key, last), close: last.c, readScores };
    known.set(key, unit);
    return unit;
  }

  return (
    closedFor: (key: string) => readonly Bar[],
    time: number,
    session?: SessionBiasReading,
  ): ConfirmedHorizonReader => {
    const units = new Map<string, ConfirmedUnit>();
    const biases = new Map<string, ConfirmedTradeBias>();

    function readUnit(key: string): ConfirmedUnit {
      let unit = units.get(key);
      if (!unit) {
        const history = readHistory(key, closedFor(key), time);
        const scores = history?.readScores(key, history.close, time);
        unit = {
          row: { key, label: frameName(key), levels: [], ...scores },
          confirmedAt: history?.confirmedAt,
        };
        units.set(key, unit);
      }
      return unit;
    }

    function readHorizon(horizon: string): ConfirmedTradeBias {
      const read = commentaryBiasFrames(horizon, settings).map(readUnit);
      const outlook = commentaryOutlook(
        read.map(({ row }) => row),
        [],
        { horizon, settings },
      );
      const closed = read.filter(({ confirmedAt }) => confirmedAt !== undefined);
      return {
        ...applySessionOutlook(outlook, session, { horizon }),
        confirmedAt: closed.length ? Math.max(...closed.map(({ confirmedAt }) => confirmedAt!)) : undefined,
        closedStamp: closed.map(({ row, confirmedAt }) => `${row.key}:${confirmedAt}`).join('|'),
      };
    }

    return horizon => {
      if (!Number.isFinite(time) || !Object.hasOwn(horizonLabels, horizon)) return undefined;
      let bias = biases.get(horizon);
      if (!bias) biases.set(horizon, (bias = readHorizon(horizon)));
      return bias;
    };
  };
}
