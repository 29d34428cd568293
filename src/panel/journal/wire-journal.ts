import { officialSchedule } from '../../calendar-macro/calendar/official-schedule';
import type { MarketState } from '../../feeds/types';
import { releaseDays } from '../../journal/analysis/session-contexts';
import { journalArguments } from '../../journal/arguments/journal-arguments';
import type { ConfirmedHorizonReader } from '../../journal/outlook/confirmed-bias';
import { createJournalChoices, type JournalChoiceStore } from '../../journal/panel/choices';
import {
  type ArguedBias,
  biasQuestion,
  createBiasReader,
  createConfirmedReader,
} from '../../journal/pass/bias-readers';
import { createJournal, type Journal } from '../../journal/pass/journal';
import { quickBiasEntries } from '../../journal/pass/quick-bias';
import { type RecognitionBias, recognitionBias } from '../../journal/pass/recognition-bias';
import { prepareUnits } from '../../journal/pass/units';
import type { JournalReaders } from '../../journal/readers';
import { horizonForChartFrame } from '../../journal/units';
import { frames } from '../../market-time/time/frames';
import type { Bar } from '../../market-time/types';
import { isNqHistoryContract } from '../../recognition/archive/nq-contract';
import { $ } from '../../shell/lookup';
import { passOrder } from '../../tables-alerts/panel-pass';
import { sessionTechnicalBias } from '../../tables-alerts/tables/session-bias';
import type { Panel } from '../panel';

declare module '../panel' {
  interface Panel {
    /** The market journal: other wirings add their steps, groups and views. */
    journal?: Journal;
    journalChoices?: JournalChoiceStore;
    /** The journal's bias of a horizon for an order at a price and a time; nothing without a price. */
    journalBias?(
      market: MarketState | undefined,
      price: number,
      now: number,
    ): ((horizon: string) => ArguedBias) | undefined;
    /** The bias of a horizon on the closed bars of the units only. */
    confirmedTradeBias?(
      market: MarketState,
      time: number,
      closedFor: (key: string) => readonly Bar[],
    ): ConfirmedHorizonReader;
    /** The last bias of the journal for the chart recognition. */
    recognitionBias?(market: MarketState | undefined, now: number): RecognitionBias | undefined;
  }
}

/** How old a reading of the journal may be for those who ask between two passes. */
const readingLife = 15_000;

/** In so many tasks the units are read ahead of the pass that follows a close. */
const unitShares = 3;

/** Connects the market journal with the panel pass and with all who ask for its bias. */
export function wireJournal(panel: Panel): void {
  const { chart, tables, pass, mode, settings, local } = panel;
  // A detached table shows what its main window sends.
  if (mode.detached || !chart) return;
  const choices = createJournalChoices({ settings, local, refresh: panel.scheduleRender });
  Object.assign(panel.journalReaders, builtReaders(panel));
  const needs = { choices, isNasdaq: isNqHistoryContract };
  const journal = createJournal({
    ...needs,
    readers: panel.journalReaders,
    chartUnit: chart.unitKey,
    cards: () => (tables?.miniCandleView === 'time' ? tables.quoteSummary.keys() : []),
  });
  panel.journal = journal;
  panel.journalChoices = choices;
  let hasOpened = false;
  pass?.add(passOrder.journal, 'journal', reading => {
    // It would read without the trader's settings, and hold up the features that are still to be built.
    if (panel.isBuilding) return;
    const { historyLoaded, refreshingAlertHistory } = panel.market ?? {};
    hasOpened ||= historyLoaded === true || reading.replay;
    // Half a history would be read for nothing, and the first candles would wait for it.
    if (hasOpened || !refreshingAlertHistory) reading.planOf = journal.run(reading);
  });
  for (let share = 0; share < unitShares; share++)
    pass?.prepare('journal units', reading => {
      if (hasOpened) prepareUnits(journal.analyze, journal.marketOf(reading), share, unitShares);
    });
  journal.view('quick bias', record => {
    const asked = panel.quickBiasUnits?.() ?? [];
    const units = frames.filter(({ key }) => asked.includes(key));
    panel.showQuickBias?.(quickBiasEntries(record, units));
  });

  panel.readSessionBias = (key, series, now, partial) => {
    const tickSize = panel.displayMarket()?.contract?.tickSize;
    const bar = series.current ?? series.closed.at(-1);
    const row = journal.analyze(key, series, bar?.c, { time: now, tickSize });
    const { technical } = choices.weights();
    return sessionTechnicalBias(row, journalArguments(row), series.closed.length, partial, technical);
  };
  const readBias = createBiasReader({ ...needs, analyze: journal.analyze });
  panel.journalBias = (market, price, now) =>
    readBias(biasQuestion(market, price, now, panel.journalReaders.repairedMinutes?.()));
  const readConfirmed = createConfirmedReader(needs);
  panel.confirmedTradeBias = ({ contract, series }, time, closedFor) =>
    readConfirmed({
      time,
      contract,
      tickSize: contract?.tickSize,
      minutes: series.get('1m'),
      closedFor,
    });
  panel.recognitionBias = (market, now) => {
    const record = journal.latest(market, now, readingLife);
    return record && recognitionBias(record);
  };
  panel.journalPredictionsVisible = () => choices.read().projection;
  followUnits(panel, choices);
}

/** What the features that are already built tell the journal. */
function builtReaders(panel: Panel): JournalReaders {
  return {
    archive: panel.nqArchive,
    isReleaseDate: releaseDays(officialSchedule),
    calendarEvents: () => panel.economicCalendar?.getEvents() ?? [],
    marketIndices() {
      const { snapshot, state } = panel.finviz?.read('marketIndices') ?? {};
      return { snapshot, state: panel.mode.showProviderLogins ? state : undefined };
    },
  };
}

/** The journal's horizon follows the chart's unit; a click on a quote card also opens the journal there. */
function followUnits(panel: Panel, choices: JournalChoiceStore): void {
  const unit = $<HTMLSelectElement>('chart-frame')!;
  const select = (key: string, store: boolean) => {
    const horizon = horizonForChartFrame(key);
    if (horizon !== undefined) choices.selectHorizon(horizon, { store });
    return horizon !== undefined;
  };
  panel.selectHorizon = key => {
    const horizon = $('market-outlook-horizon');
    if (!select(key, true) || !horizon) return;
    // On the phone the journal itself lies in a section that can be closed.
    let section = horizon.closest('details');
    for (; section; section = section.parentElement!.closest('details')) section.open = true;
    panel.tabs?.choose('technical');
    horizon.ownerDocument.defaultView?.focus();
    horizon.focus();
  };
  unit.addEventListener('change', () => select(unit.value, false));
  let wasReplay = false;
  panel.pass?.add(passOrder.journal - 1, 'journal horizon', ({ replay }) => {
    if (replay !== wasReplay) select(unit.value, false);
    wasReplay = replay;
  });
  panel.settings.add({
    name: 'journal horizon',
    order: 55,
    keys: [],
    restore: () => void select(unit.value, false),
  });
}
