import { technicalRiskData } from '../../chart/series/unit-source';
import { rollingHistoryTime } from '../../feeds/shown-bounds';
import type { Contract, MarketState } from '../../feeds/types';
import { type OpeningTest, sessionOpeningTests } from '../../market-time/levels/session-levels';
import type { Bar } from '../../market-time/types';
import type { AnalysisOptions } from '../analysis/analyze-frame';
import { journalArguments } from '../arguments/journal-arguments';
import { commentaryBiasFrames } from '../outlook/bias-frames';
import { createConfirmedTradeBiasReader } from '../outlook/confirmed-bias';
import { commentaryOutlook } from '../outlook/horizon-outlook';
import type { JournalChoiceStore } from '../panel/choices';
import { journalLongSource } from '../session/long-units';
import { applyOpeningTests } from '../session/opening-tests';
import { sessionBiasChoices } from '../session/session-choices';
import { applySessionOutlook } from '../session/session-outlook';
import type { MinuteSource } from '../session/types';
import { readVwapBias, type SessionVwapOptions } from '../session/vwap';
import { createSessionBiasReader } from '../session/window-bias';
import type { ChartChoice, JournalPlan, JournalRow, JournalSource } from '../types';
import { leadUnit } from './bias';
import { sourceAt } from './sources';
import type { AnalyzeUnit } from './unit-analysis';

/** The bias of a horizon with its arguments, which are made when they are read. */
export interface ArguedBias extends JournalPlan {
  readonly arguments: readonly ChartChoice[];
}

/** A market at a price and a time, as the bias of an order is asked for. */
export interface BiasQuestion extends SessionVwapOptions {
  price: number;
  time: number;
  tickSize?: number;
  contract?: Contract;
  sourceFor(key: string): JournalSource | undefined;
  minutes?: MinuteSource;
  openingTests: readonly OpeningTest[];
}

/** What the readers of a bias share with the journal's pass. */
export interface BiasReaderNeeds {
  analyze: AnalyzeUnit;
  choices: Pick<JournalChoiceStore, 'read' | 'weights'>;
  isNasdaq(contract: Contract | undefined): boolean;
}

/** Puts a market as a question: its units as the technical rules read them at a price and a time. */
export function biasQuestion(
  state: MarketState | undefined,
  price: number,
  now: number,
  repairedMinutes?: readonly Bar[],
): BiasQuestion {
  const live = state?.replayTime === undefined;
  const known = <Source extends JournalSource>(key: string, source: Source | undefined) =>
    source && !live ? sourceAt(key, source, now) : source;
  const minutes = known('1m', state?.series.get('1m'));
  const daily = known('1d', state?.series.get('1d'));
  const clock = minutes && live ? rollingHistoryTime(minutes, now) : now;
  const { contract, regularHours } = state ?? {};
  const tickSize = contract?.tickSize;
  const stock = state?.replayTime === undefined ? state : undefined;
  return {
    price,
    time: now,
    tickSize,
    contract,
    minutes,
    repairedMinutes,
    regularHours,
    equity: contract?.secType === 'STK',
    extended: stock?.equityExtendedHours,
    extendedHours: stock?.extendedHours,
    openingTests: minutes ? sessionOpeningTests(minutes, now, tickSize ?? 0, price) : [],
    sourceFor(key) {
      const source = known(key, technicalRiskData(state, key, key === 'week' ? now : clock));
      return source && (key === 'week' ? source : journalLongSource(key, source, daily, now));
    },
  };
}

/**
 * Reads the bias of any horizon for an order: closed bars and the session, without the news and the other markets.
 * Nothing without a price.
 */
export function createBiasReader({ analyze, choices, isNasdaq }: BiasReaderNeeds) {
  const readSession = createSessionBiasReader();
  return (question: BiasQuestion): ((horizon: string) => ArguedBias) | undefined => {
    const { price, time, tickSize, contract, minutes, openingTests, equity, regularHours } = question;
    if (!Number.isFinite(price)) return undefined;
    const options: AnalysisOptions = {
      time,
      tickSize,
      equity,
      regularHours,
      includeProvisional: false,
      sessionVwap:
        choices.weights().technical.vwap > 0
          ? readVwapBias(minutes, time, price, tickSize, question)
          : undefined,
    };
    const known = new Map<string, JournalRow | undefined>();
    function readRow(key: string): JournalRow | undefined {
      if (!known.has(key)) {
        const source = question.sourceFor(key);
        known.set(key, source && analyze(key, source, price, options));
      }
      return known.get(key);
    }

    return horizon => {
      const settings = choices.weights();
      const rows = commentaryBiasFrames(horizon, settings)
        .filter(choices.read().enabled)
        .flatMap(key => readRow(key) ?? []);
      const session = readSession(minutes, time, {
        tickSize,
        settings: settings.sessions,
        nq: isNasdaq(contract),
      });
      const outlook = commentaryOutlook(rows, [], { horizon, settings, tickSize });
      const plan = applyOpeningTests(applySessionOutlook(outlook, session, { horizon }), openingTests);
      return {
        ...plan,
        get arguments() {
          const lead = leadUnit(horizon);
          const main = rows.find(({ key }) => key === lead) ?? rows.find(({ bar }) => bar);
          return [
            ...sessionBiasChoices(plan.sessionBias),
            ...(plan.openingTests ?? []),
            ...(main ? journalArguments(main) : []),
          ];
        },
      };
    };
  };
}

/** What the bias on closed bars is read from. */
export interface ConfirmedQuestion {
  time: number;
  tickSize?: number;
  contract?: Contract;
  minutes?: MinuteSource;
  closedFor(key: string): readonly Bar[];
}

/** Reads the bias of any horizon from closed bars only, for rules that must not change their mind within a bar. */
export function createConfirmedReader({ choices, isNasdaq }: Omit<BiasReaderNeeds, 'analyze'>) {
  const readSession = createSessionBiasReader();
  let known:
    | { inputs: readonly unknown[]; read: ReturnType<typeof createConfirmedTradeBiasReader> }
    | undefined;
  return ({ time, tickSize, contract, minutes, closedFor }: ConfirmedQuestion) => {
    const { waveIndicators, ...settings } = choices.weights();
    const { horizons, technical, reversal, news, sessions } = settings;
    // The switches of the wave indicators say nothing here: only the weights make a new reader.
    const inputs = [horizons, technical, reversal, news, sessions, tickSize];
    if (!known?.inputs.every((input, index) => input === inputs[index]))
      known = { inputs, read: createConfirmedTradeBiasReader({ ...settings, tickSize }) };
    const session = readSession(minutes, time, { tickSize, settings: sessions, nq: isNasdaq(contract) });
    const { enabled } = choices.read();
    return known.read(key => (enabled(key) ? closedFor(key) : []), time, session);
  };
}
