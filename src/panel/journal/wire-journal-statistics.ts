/*
 * Feeds the journal's passes with candles and studies, and shows the results as statistical lines,
 * a projection, touch probabilities and the trader's targets. The journal, its choices and the
 * chart must already be on the panel, or nothing is connected. Each part registers views that run
 * with a pass, and leaves readers or functions on the panel for other features. When repaired
 * candles, studies or targets change, they ask for a new render, so the next pass picks them up. A
 * reset of the journal clears the retained projection and the remembered lines.
 */
import type { MarketState } from '../../feeds/types';
import { createMinuteRepair, zirivezMinutes } from '../../journal/candles/minute-repair';
import {
  areCandlesCurrent,
  isRelayed,
  journalTradeCandleSource,
  tradeUnits,
} from '../../journal/candles/trade-candles';
import type { JournalPass } from '../../journal/pass/record';
import { createContinuationView } from '../../journal/statistics/continuation/continuation-view';
import { commentaryScoresForHistory } from '../../journal/statistics/history-scores';
import { potLevelsLayer } from '../../journal/statistics/pot/levels';
import { type MarketPot, setupMarketPot } from '../../journal/statistics/pot/panel';
import { currentPotProjection } from '../../journal/statistics/projection/projection';
import { createProjectionButton } from '../../journal/statistics/projection/projection-button';
import { passForecast, retainProjection } from '../../journal/statistics/projection/retained-projection';
import { createSignalLines } from '../../journal/statistics/signal-lines';
import { createSourceStudies } from '../../journal/statistics/source-studies';
import { createStudyStep } from '../../journal/statistics/step';
import { createBiasStatistics } from '../../journal/statistics/study-reader';
import { journalTradeFrame } from '../../journal/trade/durations';
import { setupJournalTargets, type TargetStore } from '../../journal/trade/targets/targets-dialog';
import type { JournalForecast } from '../../journal/types';
import { historicalCriteria } from '../../recognition/archive/pot-query';
import { $ } from '../../shell/lookup';
import { createSettings } from '../../shell/settings';
import { makeInlineToolDetachable } from '../../shell/windows/floating-tools';
import { toolOrder } from '../chart/wire-chart-pointer';
import { escapeOrder } from '../keys';
import type { Panel } from '../panel';

/**
 * These members are optional because they exist only after wireJournalStatistics got past its
 * first check; callers must allow for their absence.
 */
declare module '../panel' {
  interface Panel {
    /** The journal's projection as the chart draws it; nothing once its time is over. */
    journalForecast?(market: MarketState | undefined, now: number): JournalForecast | undefined;
    /** The projection of the last pass, whether it is shown or not. */
    auditForecast?(market: MarketState | undefined): JournalForecast | undefined;
    /** How often the price touches a level. A replay tells it the range of each bar that it plays. */
    marketPot?: MarketPot;
    /** The trader's own targets. */
    journalTargets?: TargetStore;
  }
}

/** Bars in which the touches of a price are counted. */
const potCases = 1700;

/** Connects the statistics of the journal: the study behind the bias, the projection, the POT and the targets. */
export function wireJournalStatistics(panel: Panel): void {
  const { journal, journalChoices: choices, chart } = panel;
  if (!journal || !choices || !chart) return;
  wireTradeCandles(panel);
  journal.group('study', createStudyStep(panel.scheduleRender));
  wireLines(panel);
  wireProjection(panel);
  wirePot(panel);

  const targets = setupJournalTargets({
    $,
    settings: createSettings(panel.local),
    contract: () => panel.displayMarket()?.contract,
    refresh: panel.scheduleRender,
    // Announced as a change of the choices, so whoever listens to those hears of it. The speech
    // wiring, for one, resets its player on this change.
    changed: () => choices.changed('targets'),
  });
  panel.journalTargets = targets;
  journal.demand('targets', () => targets.open);
  // Grades may be missing from a pass; the dialog then gets undefined for its previews but still
  // learns the contract and the reward-risk choice.
  journal.view('targets', ({ market, grades }) =>
    targets.update(market.contract, market.choices.rewardRisk, grades?.previews),
  );
}

/** The candles on which trades rest, and the repair of the minutes that they lack. */
function wireTradeCandles(panel: Panel): void {
  const repair = createMinuteRepair({
    // Without a market during a replay, so recorded bars aren't mixed with minutes requested for
    // the live one.
    market: () => (panel.replayMarket ? undefined : panel.market),
    requests: {
      zirivez: zirivezMinutes(() => panel.token),
      // The relay is looked up at each request, so it may be connected after this wiring. Without
      // one the request gives undefined.
      ibkr: (...request) => panel.relayMinutes?.ibkr?.(...request),
      rithmic: (...request) => panel.relayMinutes?.rithmic?.(...request),
    },
    repaired: panel.scheduleRender,
  });
  // Calls repair.bars() at each reading instead of keeping its result, so minutes repaired since
  // the last pass are included.
  const readCandles = (key: string, now: number) =>
    journalTradeCandleSource(panel.displayMarket(), key, now, repair.bars());
  panel.journalReaders.repairedMinutes = repair.bars;
  panel.journalReaders.tradeCandles = readCandles;
  // Reads the one frame that belongs to the chosen trade duration. The candles returned aren't
  // used here; other readers get theirs through journalReaders.
  panel.pass?.prepare('trade candles', ({ now }) => {
    const choices = panel.journalChoices?.read();
    if (choices) readCandles(journalTradeFrame(choices.tradeMinutes).key, now);
  });

  // Two separate reasons can start a repair: minutes missing from the rolling four-hour window,
  // or, on a relayed market, a trade unit whose closed candles aren't current. Both may hold in
  // one pass, and start is then called twice, the second time without the nasdaq flag.
  panel.journal!.view('minute repair', ({ market }) => {
    const { state, now, replay, nasdaq, sources } = market;
    if (!state || replay) return;
    const hours = sources.of('last-4h')?.rollingWindow;
    if (hours && hours.missingMinutes > 0) repair.start(now, nasdaq);
    // A unit without a source counts as an empty list of candles, so the check still gets an
    // array.
    const isWhole = (key: string) => areCandlesCurrent(readCandles(key, now)?.closed ?? [], now, nasdaq);
    if (isRelayed(state) && !tradeUnits.every(({ key }) => isWhole(key))) repair.start(now);
  });
}

/** The lines of the outlook and the section on how long trends last. */
function wireLines(panel: Panel): void {
  const { journal, journalChoices: choices, journalLists, journalReaders: readers } = panel;
  // Asked anew whenever a view is due. Where no journal panel has set journalOpen, the lines count
  // as open and are drawn.
  const isOpen = () => panel.journalOpen?.() ?? true;
  // Either half may be missing; filtering before the join avoids a stray space or the word
  // undefined.
  const historyStatus = ({ trade }: JournalPass) =>
    [readers.archive?.historicalPotStatus(), historicalCriteria(trade?.decision?.history)]
      .filter(Boolean)
      .join(' ');
  const lines = createSignalLines($, historyStatus);
  // Registered without the isOpen condition, unlike the drawing below, so changes are followed
  // while the journal is closed.
  journal!.view('bias change', lines.follow);
  journal!.view('statistical lines', lines.draw, isOpen);
  journal!.onReset(lines.forget);
  // A new horizon or new weights make earlier values incomparable: a difference would come from
  // the trader's choice, not from the market.
  choices!.onChange(change => {
    if (change === 'horizon' || change === 'weights') lines.forget();
  });
  // The lists are set by wireJournalPanel, which has to run before this for the continuation
  // section to be connected.
  if (!journalLists) return;
  journal!.view('continuation', createContinuationView($, journalLists), isOpen);
  $('market-continuation')!.addEventListener('toggle', panel.scheduleRender);
}

/** The projection: its button, and what the chart may draw of it. */
function wireProjection(panel: Panel): void {
  const { journal, journalChoices: choices } = panel;
  const retained = retainProjection();
  journal!.onReset(retained.forget);
  const drawButton = createProjectionButton({
    button: $<HTMLButtonElement>('market-commentary-projection')!,
    choices: choices!,
    lists: panel.journalLists,
    isReading: () => panel.journalPlayer?.mode !== undefined,
    // The retained projection for the pass's horizon wins; the forecast of the pass itself is used
    // only when none is retained.
    read: pass => retained.read(pass.market.choices.horizon, pass.market.now) ?? passForecast(pass),
  });
  // Order matters: the button reads through retained, so the pass has to be followed before the
  // button is drawn, or it would show the state before this pass.
  journal!.view('projection', pass => {
    retained.follow(pass);
    drawButton(pass);
  });

  // Needs a pass that journal.latest still accepts for this market. With the projection switched
  // on, the retained one is drawn first. Otherwise, or if none is retained, the player's forecast
  // is used, but only while a reading mode is set. With the projection off and nothing being read,
  // the result is undefined.
  panel.journalForecast = (market, now) => {
    if (!journal!.latest(market, now)) return undefined;
    const { projection, horizon } = choices!.read();
    const own = projection ? retained.read(horizon, now)?.visual.forecast : undefined;
    const { mode, forecast } = panel.journalPlayer ?? {};
    return own ?? (mode && currentPotProjection(forecast, now));
  };
  // Ignores both the projection choice and the retained one. A replay is asked at its own time,
  // since the wall clock would be far from its passes.
  panel.auditForecast = market => {
    const pass = journal!.latest(market, market?.replayTime ?? Date.now());
    return pass && passForecast(pass)?.visual.forecast;
  };
}

/** The POT panel with its lines on the chart, where its levels can be picked. */
function wirePot(panel: Panel): void {
  const { journal, chart, mode } = panel;
  const { navigation, view } = chart!;
  const pot = setupMarketPot({
    $,
    settings: panel.settings,
    refresh: panel.scheduleRender,
    requestChart: panel.scheduleChartRender,
    // Moves the chart only when it stands on a future date; otherwise the trader's position is
    // left alone.
    revealChart() {
      if (navigation.chartFutureDate !== undefined) chart!.recenterChart();
    },
  });
  panel.marketPot = pot;
  const readStudy = createSourceStudies(
    createBiasStatistics(commentaryScoresForHistory, panel.scheduleRender, potCases),
  );
  // Without a chosen frame no study is read, yet the panel is still rendered with the market's
  // state, price and time. With one, the bars that the panel holds for that frame go into the
  // study too.
  journal!.view('POT', ({ market }) => {
    const key = pot.frame;
    const source = key === undefined ? undefined : market.sources.chart(key);
    pot.render({
      state: market.state,
      study: key === undefined ? undefined : readStudy(key, source, undefined, pot.extraBars(key)).study,
      price: market.quote?.price,
      now: market.now,
    });
  });
  chart!.layer(potLevelsLayer(pot.activeLevels));
  // Acts only while a level is being picked. A press then starts a drag that does nothing, and the
  // click turns its position into a price. Outside picking, press gives undefined and click false,
  // which marks the event as not handled here.
  chart!.tool(toolOrder.pick, {
    press: () => (pot.selecting ? { move() {}, end() {} } : undefined),
    hover: () => pot.selecting,
    click(event) {
      if (!pot.selecting) return false;
      pot.pick(view.chartPriceAt(event));
      return true;
    },
  });
  panel.keys.escape(escapeOrder.draft, 'POT level', pot.stopPicking);
  // Only the detachable window is left out on Android. Anything that both platforms need has to be
  // connected above this line.
  if (mode.android) return;
  makeInlineToolDetachable($('market-pot')!, {
    title: 'POT · Probabilité de toucher un prix',
    button: $<HTMLButtonElement>('market-pot-detach')!,
    feedback: $('market-pot-window-status')!,
    openers: [$('market-pot-enabled')!],
  });
}
