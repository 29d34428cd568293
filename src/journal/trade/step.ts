/*
 * Makes the trade call of each pass and gathers what it rests on. `read` works in one direction:
 * rows and closed bars become the setup, the guarded signals and the fast entry; these facts go to
 * `decide`; its answer then leads to the idea to size, the idea's past, the sizing input and the
 * previews. Two things outlive a pass: the reader of bias studies, which asks for a new pass
 * through `refresh`, and the map of invalidated pullbacks, which `forget` empties. A real-time
 * reading, where there is one, takes the place of the facts read from the pass.
 */
import type { Contract } from '../../feeds/types';
import type { Bar } from '../../market-time/types';
import { dailyFibonacciChoice } from '../arguments/sequence-cues';
import { closedBiasHistory } from '../candles/closed-history';
import type { JournalPass } from '../pass/record';
import type { JournalReaders } from '../readers';
import { positionExitContext } from '../sizing/position-exit-context';
import { commentaryScoresForHistory } from '../statistics/history-scores';
import { createBiasStatistics } from '../statistics/study-reader';
import type { BiasStudy, StatisticalSignal } from '../statistics/types';
import type { JournalRow } from '../types';
import { candleFrameWindow, frameDuration } from '../unit-window';
import { studyUnit } from '../units';
import { journalTradeDurationMs, journalTradeFrame } from './durations';
import { activePullback } from './entry/active-pullback';
import { type EntryAnswer, entryDecision, usableVoiceDecision } from './entry/entry-decision';
import { journalEntryGuard } from './entry/entry-guards';
import { type ExecutionUnit, readEntryReadings, testedLevels } from './entry/entry-readings';
import { fastAverageEntry } from './entry/fast-average-entry';
import { entryForecast } from './forecast-conflict';
import { type ReadEntryReferences, readRealtimeTrade } from './realtime-trade';
import { classifyJournalSetup } from './setup';
import { readSizingInput } from './sizing-input';
import { ideaToSize, pastOfIdea, targetPreviews } from './step-idea';
import type {
  EntryConfirmation,
  EntryReadings,
  FastAverageEntryReading,
  JournalSetup,
  JournalTargets,
  NamedSignal,
  OpenPosition,
  PassTrade,
  ReadTradeStudy,
} from './types';

/** What the trade call needs beside the pass. */
export interface TradeStepNeeds {
  readers: JournalReaders;
  /** The targets that the trader chose for a contract. */
  targets(contract: Contract | undefined): JournalTargets;
  /** Without it the entries of real-time speech wait for tested levels only. */
  references?: ReadEntryReferences;
  /** Asks for a pass when a study is complete. */
  refresh(): void;
}

/** The step that makes the trade call of each pass. */
export interface TradeStep {
  read(pass: JournalPass): PassTrade;
  /** Another market, or a replay that went back. */
  forget(): void;
}

const stale =
  'La cotation n’est pas suffisamment récente ou le flux est interrompu. Attendre des données à jour évite d’entrer sur une analyse périmée.';

/**
 * Gives the signed side that the guards take; whatever isn't 'buy' counts as short.
 */
const sideOf = ({ side }: Pick<JournalSetup, 'side'>) => (side === 'buy' ? 1 : -1);

/** The setup that the last closed bar of the studied unit shows. */
function readSetup(
  { market, bias, context, session, study }: JournalPass,
  setupRow: JournalRow,
  invalidated: Map<string, number>,
): JournalSetup | undefined {
  const { now, quoted, quote, tickSize = 0 } = market;
  if (!quoted || !quote || !study) return undefined;
  // The same map goes in with each pass until `forget` clears it, so what is noted there still
  // counts in later passes.
  const pullback = activePullback(study.study, bias.plan, quote.price, now, invalidated);
  const { regimeShift, setups, direction, rangeReentries } = setupRow;
  const { range } = context;
  // A range breakout is passed on only if the range belongs to the studied unit, since the bars
  // and their ends are of that unit too. Range setups are off while a session gap is in progress;
  // without a known gap they stay on.
  return classifyJournalSetup({
    bars: study.history,
    now,
    price: quote.price,
    tickSize,
    endFor: candleFrameWindow(study.key, study.history).endFor,
    regime: regimeShift,
    pullback,
    breakRetest: setups?.breakout,
    trendDirection: direction,
    rangeReentries,
    rangeBreakout: range?.key === study.key ? range.breakout : undefined,
    rangeSetups: !session.gap?.inProgress,
  });
}

/** The signals that the guards let through: that of the statistics, and the setup that has a name. */
function readSignals(
  { market, study }: JournalPass,
  entry: EntryReadings,
  setup: JournalSetup | undefined,
): Pick<PassTrade, 'signal' | 'validated' | 'namedSignal'> {
  const { now, quote, choices } = market;
  const allows = (side: number, price: number | undefined) =>
    journalEntryGuard(entry, side, price, now).allowed;
  const found: StatisticalSignal | undefined = study?.signal;
  // The statistics' signal must pass the guards at two prices, the present one and its own entry,
  // so it is dropped as soon as either is refused. The setup is checked at the present price
  // alone.
  const isFree = found && allows(sideOf(found), quote?.price) && allows(sideOf(found), found.entry);
  const signal = isFree ? found : undefined;
  const validated = setup && allows(sideOf(setup), quote?.price) ? setup : undefined;
  if (!validated || !choices.chartSignals) return { signal, validated };
  // Setup and signal of the same side and time are one event, so the signal just takes on the
  // setup's name and level. Otherwise the setup stands alone, and `setupOnly` marks it as not
  // coming from the statistics.
  const isSame = signal?.side === validated.side && signal.time === validated.time;
  const { setupLabel, level, side, time } = validated;
  const namedSignal: NamedSignal = isSame
    ? { ...signal, setupLabel, level }
    : { side, time, setupLabel, level, setupOnly: true };
  return { signal, validated, namedSignal };
}

/** The entry at once that a pullback asks for while the price is still near its trigger. */
function immediateConfirmation(
  fast: FastAverageEntryReading | undefined,
  price: number,
  tickSize: number,
): EntryConfirmation | undefined {
  if (!fast?.available || !fast.candidate?.triggerReached || !fast.rejectionConfirmed) return undefined;
  const { triggerPrice, confirmedAt } = fast.candidate;
  // The reach is the larger of two ticks and a tenth of the ATR. With a tick of 0.25 and an ATR of
  // 20 that is max(0.5, 2) = 2, so a trigger at 21,000 holds from 20,998 to 21,002. The negated
  // form also turns away NaN, which `read` passes when there is no quote; `price > reach`
  // wouldn't.
  if (!(Math.abs(price - triggerPrice) <= Math.max(2 * tickSize, 0.1 * fast.atr))) return undefined;
  return {
    confirmed: true,
    requiresImmediate: true,
    side: fast.side,
    triggerPrice,
    time: confirmedAt,
    frameMs: fast.frameMs,
  };
}

/** What the last minutes say of leaving the open position. */
function readExit({ market }: JournalPass, position: OpenPosition | undefined): PassTrade['exit'] {
  const { live, quote, sources, now, tickSize } = market;
  if (!position || !live || !quote) return undefined;
  // The chart's minutes are preferred, and the other source is asked only when there are none. If
  // both are missing, the exit is still worked out, from an empty list.
  const minutes = sources.chart('1m') ?? sources.of('1m');
  const bars = minutes ? closedBiasHistory(minutes) : [];
  const { side: positionSide, entry: average } = position;
  return positionExitContext({ positionSide, average, price: quote.price, bars, now, tickSize });
}

/** Keeps the studies of one pass: to know that a study still holds, its reader looks at all bars. */
function readOnce(read: ReadTradeStudy): ReadTradeStudy {
  const known = new Map<string, { bars: readonly Bar[]; study: BiasStudy }>();
  return (key, bars, extraBars = 0) => {
    // The extra bars are part of the name because the same unit read with another number of them
    // is a different study.
    const name = `${key}/${extraBars}`;
    let found = known.get(name);
    // Bars are compared by identity, not content. Another array under the same name is read again
    // and replaces the entry, so callers save work only by handing in the same array.
    if (found?.bars !== bars) known.set(name, (found = { bars, study: read(key, bars, extraBars) }));
    return found.study;
  };
}

/** Makes the step that decides the journal's trade call and gathers everything that it rests on. */
export function createTradeStep(needs: TradeStepNeeds): TradeStep {
  const { readers } = needs;
  // One reader serves all passes, while `read` wraps it in a new `readOnce` each time. A study
  // that was pending in one pass is therefore asked for again in the next.
  const readBiasStudy = createBiasStatistics(commentaryScoresForHistory, needs.refresh);
  const invalidated = new Map<string, number>();

  /** The pullback on the fast averages that goes with the bias. */
  function readFastEntry(
    { market, bias }: JournalPass,
    { key, bars }: ExecutionUnit,
    realtime: PassTrade['realtime'],
  ): FastAverageEntryReading | undefined {
    const { live, quote, tickSize, now } = market;
    const { direction, strength } = bias.plan;
    // A real-time reading settles the matter by itself: if its row points another way than the
    // bias, there is no fast entry, and the execution bars aren't tried instead.
    if (realtime) return realtime.row.direction === direction ? realtime.fast : undefined;
    if (!live) return undefined;
    const frameMs = frameDuration(key);
    const request = { side: direction, strong: strength === 'strong', price: quote?.price, tickSize };
    return fastAverageEntry(bars, { ...request, frameMs, asOf: now });
  }

  function decide(
    { market, bias, study }: JournalPass,
    trade: Pick<
      PassTrade,
      | 'entry'
      | 'signal'
      | 'forecast'
      | 'fastEntry'
      | 'confirmation'
      | 'supports'
      | 'resistances'
      | 'targets'
      | 'readStudy'
      | 'setup'
      | 'position'
    >,
  ): EntryAnswer {
    const { live, quote, tickSize = 0, now, choices, contract, nasdaq, sources } = market;
    // With only a message in the answer, `counted` and `decision` are missing, so the rest of
    // `read` treats the pass as one without a call.
    if (!live) return { message: stale };
    const { entry, forecast, setup, position, ...known } = trade;
    // The position goes in as a mere yes or no, and a missing quote as NaN, which no comparison of
    // prices accepts. The reference is the plan of the 15m unit when there is a general bias, else
    // the technical one.
    const answer = entryDecision({
      ...known,
      plan: bias.plan,
      reference: bias.general ? bias.unitPlan('15m', true) : bias.technical,
      readings: entry,
      price: quote?.price ?? Number.NaN,
      tickSize,
      held: position !== undefined,
      asOf: now,
      minutes: choices.tradeMinutes,
      rewardRisk: choices.rewardRisk,
      contract,
      nasdaq,
      forecast: entryForecast(forecast),
      sourceFor: sources.execution,
      requestHistory: readers.archive?.historicalPot,
      sizeTrade: readers.sizeTrade,
    });
    const decision = usableVoiceDecision(answer.decision);
    // The setup lends its name only to a decision of the same side whose ATR frame is the studied
    // unit, where the setup was read. Two missing sides are equal as well, which is why
    // `!decision` is tested before this result. A label that the decision already has is kept.
    const isNamed = setup?.side === decision?.side && decision?.atrFrame === study?.key;
    if (!decision || decision.setupLabel || !isNamed) return { ...answer, decision };
    return { ...answer, decision: { ...decision, setupLabel: setup?.setupLabel } };
  }

  function read(pass: JournalPass): PassTrade {
    const { market, units, bias, study } = pass;
    const { now, quote, tickSize = 0, choices, sources, settings, contract } = market;
    const targets = needs.targets(contract);
    const durationMs = journalTradeDurationMs(choices.tradeMinutes, now);
    // The execution unit follows the chosen trade length. Without a source its bars are an empty
    // list, so the readings below still run.
    const frame = journalTradeFrame(choices.tradeMinutes);
    const source = sources.execution(frame.key);
    const execution: ExecutionUnit = {
      key: frame.key,
      source,
      bars: source ? closedBiasHistory(source) : [],
    };
    // Setups are read on the unit of the study or, while there is none, on the one derived from
    // the bias. That may be another unit than the execution frame above.
    const setupFrame = study?.key ?? studyUnit(bias);
    const setupRow = units.chartRow(setupFrame);
    const entry = readEntryReadings(pass, setupRow, execution);
    // The settings are bound here, so whoever gets `readStudy` gives only unit, bars and extra
    // bars, and shares the studies of this pass.
    const readStudy = readOnce((key, bars, extraBars) => readBiasStudy(key, bars, settings, extraBars));

    const setup = readSetup(pass, setupRow, invalidated);
    const signals = readSignals(pass, entry, setup);
    const realtime = readRealtimeTrade(pass, needs.references);
    const fastEntry = readFastEntry(pass, execution, realtime);
    // Forecast, supports and resistances switch to the real-time reading together, even where one
    // of them is undefined there, so the two origins are never mixed.
    const facts = {
      ...signals,
      entry,
      setup,
      targets,
      readStudy,
      fastEntry,
      forecast: realtime ? realtime.forecast : study?.forecast,
      confirmation: immediateConfirmation(fastEntry, quote?.price ?? Number.NaN, tickSize),
      supports: realtime ? realtime.supports : testedLevels(bias.main, 'l'),
      resistances: realtime ? realtime.resistances : testedLevels(bias.main, 'h'),
      position: readers.position?.(),
    };
    const answer = decide(pass, facts);
    // `counted` is kept out of the result: its sample, its pending flag and its size are handed on
    // one by one below.
    const { counted, ...call } = answer;
    const exit = readExit(pass, facts.position);
    const { idea, levels } = ideaToSize(pass, answer, targets, exit);
    // A counted idea had its past looked up for the call, and that answer is taken over. Any other
    // idea is looked up now, which can leave the sample missing.
    const past = counted
      ? { sample: counted.sample, pending: counted.historyPending }
      : pastOfIdea(pass, { idea, levels, readStudy }, readers);
    // Later keys win, so the order counts: the answer replaces facts of the same name, and the
    // levels of `ideaToSize`, which may have been projected just now, replace those of the answer.
    return {
      ...facts,
      ...call,
      execution: { ...frame, bars: execution.bars },
      durationMs,
      rewardRisk: choices.rewardRisk,
      setupFrame,
      setupRow,
      fibonacci: dailyFibonacciChoice(entry.dailyFibonacci),
      levels,
      idea,
      exit,
      size: counted?.size,
      historyPending: past.pending,
      sizing: readSizingInput(
        pass,
        {
          idea,
          sample: past.sample,
          isCounted: counted !== undefined,
          isCalled: call.decision !== undefined,
          durationMs,
          setupRow,
          exit,
        },
        readers,
      ),
      previews: targetPreviews(pass, targets, levels),
      realtime,
    };
  }

  // Only the pullbacks are forgotten. The study reader stays as it is.
  return { read, forget: () => invalidated.clear() };
}
