/*
 * Runs the POT panel: it keeps the choices, the frozen price and the two typed or picked levels,
 * and turns them into texts, tables and chart lines. User events change the state and call
 * `refresh`; `render` is then expected with the current market, study and price. It follows the
 * market first, draws the reached levels, and asks for a new reading only when the question
 * differs from the last one answered. The lines made there are kept until the next reading and
 * handed out by `activeLevels`. `observeRange` feeds the frozen price between passes.
 */
import type { MarketState } from '../../../feeds/types';
import type { ChartLevel } from '../../../market-time/types';
import { number } from '../../../shell/formats';
import { focusControl, reveal } from '../../../shell/layout/reveal';
import type { Lookup } from '../../../shell/lookup';
import { paintHidden, paintText } from '../../../shell/paint';
import type { Settings } from '../../../shell/settings';
import { createSharedChoice } from '../../../shell/shared-choice';
import { frameDuration } from '../../unit-window';
import { presentState } from '../comparable-windows';
import type { BiasStudy } from '../types';
import { potFrames, potHorizons } from './horizons';
import { type ObservedRange, type PotLevel, priceLadder, reachedLevels } from './ladder';
import { potLine } from './levels';
import { type PotReading, potPercent, readPot } from './reading';
import { type PotSettings, parsePotSettings, readSpacing } from './settings';
import { paintRows } from './tables';

/** What the POT panel needs beside its part of the page. */
export interface PotNeeds {
  $: Lookup;
  settings: Pick<Settings, 'add' | 'save'>;
  /** Asks for a panel pass. */
  refresh(): void;
  /** Asks for a chart pass. */
  requestChart(): void;
  /** Brings the chart back from the days to come. */
  revealChart(): void;
}

/** The market as one pass shows it to the panel. */
export interface PotMoment {
  state: MarketState | undefined;
  /** Of the chosen unit; absent while the panel is off. */
  study?: BiasStudy;
  price: number | undefined;
  now: number;
}

/** How often the price touched a level in situations like the present one. */
export interface MarketPot {
  render(moment: PotMoment): void;
  /** Widens what was seen since the price was frozen, for the shown market only. */
  observeRange(state: MarketState | undefined, low: number, high: number): void;
  /** The chosen unit while the panel is on. */
  readonly frame: string | undefined;
  /** Bars that the study must look further back for the chosen horizon. */
  extraBars(key: string): number;
  /** The lines of the trader's levels on the chart of this market. */
  activeLevels(state: MarketState | undefined): readonly ChartLevel[];
  /** A level waits for a click on the chart. */
  readonly selecting: boolean;
  pick(price: number | undefined): void;
  stopPicking(): boolean;
}

/**
 * `low` and `high` start at the price itself and only widen; `time` is that of the last pass
 * before the freeze.
 */
type FrozenPrice = ObservedRange & { price: number; time: number };

const indices = [0, 1] as const;

/** Connects the POT panel: its choices, the frozen price and the two levels of the trader. */
export function setupMarketPot({ $, settings, refresh, requestChart, revealChart }: PotNeeds): MarketPot {
  const part = (name: string) => $(`market-pot-${name}`)!;
  const input = (name: string) => $<HTMLInputElement>(`market-pot-${name}`)!;
  const select = (name: string) => $<HTMLSelectElement>(`market-pot-${name}`)!;
  const section = $<HTMLDetailsElement>('market-pot')!;
  const enabled = input('enabled');
  const [frame, side, horizon, spacing] = [
    select('frame'),
    select('side'),
    select('window'),
    input('spacing'),
  ];
  const prices = indices.map(index => input(`price-${index + 1}`));
  const picks = indices.map(index => part(`pick-${index + 1}`));
  const freeze = $<HTMLButtonElement>('market-pot-freeze-price')!;
  // The page has a fixed number of these lines. They are filled by place, and those left over are
  // hidden.
  const touches = [...part('touches').children] as HTMLElement[];

  const choice = createSharedChoice(settings, {
    name: 'POT',
    key: 'marketPotSettings',
    parse: parsePotSettings,
    changed: show,
  });
  let picking: 0 | 1 | undefined;
  let market: MarketState | undefined;
  let contractId: string | undefined;
  let lastPrice: number | undefined;
  let lastTime = 0;
  let frozen: FrozenPrice | undefined;
  let lines: readonly ChartLevel[] = [];
  // What went into the last reading, value by value; undefined forces a new one at the next pass.
  let answered: readonly unknown[] | undefined;

  const chosenHorizon = () => potHorizons.find(({ value }) => value === horizon.value)!;
  const chosenSide = () => (side.value === '-1' ? -1 : 1);

  // Every start and end of picking goes through here, so the pressed buttons, the chart's cursor
  // class and `picking` can't drift apart.
  function pickLevel(index: 0 | 1 | undefined): void {
    picking = index;
    for (const [place, button] of picks.entries()) button.ariaPressed = String(place === index);
    $('live-chart')?.classList.toggle('pot-price-selecting', index !== undefined);
    answered = undefined;
    refresh();
  }

  // Tells whether a picking was under way, so that Escape is swallowed only when it had something
  // to end.
  function stopPicking(): boolean {
    if (picking === undefined) return false;
    pickLevel(undefined);
    return true;
  }

  function freezePrice(price: number | undefined): void {
    frozen = price === undefined ? undefined : { price, time: lastTime, low: price, high: price };
    freeze.ariaPressed = String(frozen !== undefined);
    freeze.title = frozen ? 'Reprendre le direct' : 'Figer le prix de référence du POT';
    paintHidden(part('frozen-price'), !frozen);
    paintText(part('frozen-price'), frozen ? `Prix figé · ${number(frozen.price)}` : '');
  }

  function show(chosen: PotSettings): void {
    const { showChart } = chosen;
    enabled.checked = chosen.enabled;
    frame.value = chosen.frame;
    horizon.value = chosen.horizon;
    side.value = String(chosen.side);
    spacing.value = chosen.spacing;
    // The section unfolds only when it goes from hidden to shown. Any other change of a choice
    // also comes through here and must not reopen what the trader folded.
    const wasHidden = section.hidden;
    section.hidden = !enabled.checked;
    if (enabled.checked && wasHidden) section.open = true;
    // The section can sit in the document of another window. The switch doesn't expand anything on
    // its own page then, so its state is left alone.
    if (section.ownerDocument === enabled.ownerDocument) enabled.ariaExpanded = String(enabled.checked);
    part('chart').ariaPressed = String(showChart);
    part('chart').textContent = showChart ? 'Masquer TP/SL du POT' : 'Afficher TP/SL du POT';
    if (!enabled.checked) stopPicking();
    refresh();
    requestChart();
  }

  // The form is the source of all choices but `showChart`, which has no field of its own and is
  // carried over from the stored choice unless given.
  const choose = (showChart = choice.value.showChart) =>
    choice.change({
      enabled: enabled.checked,
      frame: frame.value,
      horizon: horizon.value,
      side: chosenSide(),
      spacing: spacing.value,
      showChart,
    });

  function close(): void {
    enabled.checked = false;
    choose();
    // When the section lives in a window of its own, that window is closed with it; the focus goes
    // back to the switch on the main page.
    const view = section.ownerDocument.defaultView;
    if (view && view !== window) view.close();
    focusControl(enabled);
  }

  const option = (text: string, value: string) => new Option(text, value);
  // The options must be there before `show` sets the values, since a select can't take a value
  // that none of its options has.
  frame.append(...potFrames.map(({ key, label }) => option(label, key)));
  horizon.append(...potHorizons.map(({ value, text }) => option(text, value)));
  // The arrow keeps the event out of `choose`, which would take it for `showChart`.
  for (const control of [enabled, frame, horizon, side, spacing])
    control.addEventListener('change', () => choose());
  // Added after the listener that stores the choice, so the section is already shown when it is
  // revealed.
  enabled.addEventListener('change', () => {
    if (enabled.checked) reveal(section);
  });
  for (const price of prices) price.addEventListener('input', refresh);
  for (const [index, button] of picks.entries())
    button.addEventListener('click', () => {
      if (picking === index) return void stopPicking();
      pickLevel(indices[index]);
      revealChart();
      // The button may have been clicked in another window, while the chart to click on is in this
      // one.
      window.focus();
    });
  part('close').addEventListener('click', close);
  part('chart').addEventListener('click', () => {
    const showChart = !choice.value.showChart;
    if (showChart) revealChart();
    choose(showChart);
  });
  freeze.addEventListener('click', () => {
    freezePrice(frozen ? undefined : lastPrice);
    refresh();
  });
  section.addEventListener('keydown', event => {
    if (event.key === 'Escape' && stopPicking()) event.preventDefault();
  });
  // Calls `refresh` and `requestChart` before the caller has got the panel back, so neither may
  // rely on it yet.
  show(choice.value);
  freezePrice(undefined);

  /** Another market ends what was frozen; another contract also what was typed. */
  function followMarket(state: MarketState | undefined): void {
    const id = state?.contract?.id;
    // Compared before `market` is replaced. A replay with the same contract is another object and
    // ends the freeze, because its prices don't continue the observed range.
    if (frozen && (state !== market || id !== contractId)) freezePrice(undefined);
    market = state;
    // While a market is being loaded its contract is unknown, which is no other one.
    if (id === undefined || id === contractId) return;
    // The first contract after the start clears nothing: there was no other one that typed levels
    // could belong to.
    if (contractId !== undefined) {
      for (const price of prices) price.value = '';
      stopPicking();
    }
    contractId = id;
  }

  const typedLevels = (): PotLevel[] =>
    indices.flatMap(index => {
      // An empty field gives NaN and is left out. The index stays with the price, so a lone second
      // level is still number 2.
      const price = prices[index].valueAsNumber;
      return Number.isFinite(price) ? [{ index, price }] : [];
    });

  /** The first thing that keeps the trader's levels out. */
  function levelProblem(levels: readonly PotLevel[], reference: number | undefined): string {
    if (picking !== undefined) return `Clique sur le graphique pour choisir le niveau ${picking + 1}.`;
    if (levels.length === 2 && levels[0].price === levels[1].price) return 'Choisis deux niveaux distincts.';
    const isAtReference = levels.some(({ price }) => price === reference);
    return isAtReference ? `Choisis un niveau différent du ${frozen ? 'prix figé' : 'dernier prix'}.` : '';
  }

  function drawTouches(levels: readonly PotLevel[], ladder: readonly number[]): void {
    // `frozen` serves twice, as the reference and as the observed range. With a frozen 100, side
    // 1, a level at 98 and a low of 97, the line tells an SL at 150 % of the way.
    const reached = frozen ? reachedLevels(frozen.price, chosenSide(), frozen, levels, ladder) : [];
    for (const [place, line] of touches.entries()) {
      const level = reached[place];
      paintHidden(line, !level);
      if (!level) continue;
      const { index, price, role, progress, overshoot } = level;
      const name = index === undefined ? number(price) : `Niveau ${index + 1} · ${number(price)}`;
      const beyond = overshoot > 0 ? ` · seuil dépassé de ${number(overshoot)} pts (max.)` : '';
      paintText(line, `${role} atteint · ${name} · ${potPercent(progress)} du trajet${beyond}`);
      line.dataset.role = role;
    }
  }

  function drawReading({ status, ladder, levels = [], bracket }: PotReading): void {
    paintText(part('status'), status);
    paintHidden(part('ladder'), !ladder);
    paintHidden(part('table'), !levels.length);
    paintHidden(part('bracket'), !bracket);
    paintText(part('bracket'), bracket ?? '');
    if (ladder) paintRows(part('ladder-rows'), ladder);
    if (levels.length) paintRows(part('rows'), levels);
  }

  function render({ state, study, price, now }: PotMoment): void {
    followMarket(state);
    lastPrice = Number.isFinite(price) ? price : undefined;
    lastTime = now;
    // A frozen price can be released even when the market has no price at the moment.
    freeze.disabled = !frozen && lastPrice === undefined;
    if (!enabled.checked || !study) return;

    const reference = frozen?.price ?? lastPrice;
    const levels = typedLevels();
    const tickSize = state?.contract?.tickSize ?? 0;
    const ticks = readSpacing(spacing.value);
    const ladder = priceLadder(reference, tickSize, ticks, presentState(study).volatility);
    // Stands before the early return below: `observeRange` widens `frozen` in place, which the
    // comparison by identity doesn't notice, yet the progress must be repainted.
    drawTouches(levels, ladder);

    const time = frozen?.time ?? now;
    // Time counts in whole minutes, so passes at 10:37:20 and 10:37:50 ask the same thing.
    // `pending` is listed beside the study because it could change within the same object.
    const question: unknown[] = [study, study.pending, Math.floor(time / 60_000), reference, frozen, picking];
    // Each level adds its index and its price, so the list has 10, 12 or 14 entries; the length is
    // compared first, which tells a removed level.
    question.push(tickSize, ticks, horizon.value, side.value, ...levels.flatMap(Object.values));
    if (answered?.length === question.length && question.every((value, place) => value === answered![place]))
      return;
    answered = question;

    const problem = levelProblem(levels, reference);
    paintText(part('selection-status'), problem);
    const reading = readPot({
      study,
      label: frame.selectedOptions[0]?.text ?? frame.value,
      price: reference,
      frozen: frozen !== undefined,
      side: chosenSide(),
      horizon: chosenHorizon(),
      ladder,
      levels: problem ? [] : levels,
      time,
    });
    drawReading(reading);
    // The lines are drawn from the typed levels even when a problem kept them out of the reading.
    // The chances are matched by place, so the order given to `readPot` must stay that of
    // `levels`.
    lines = levels.map((level, place) => potLine(level, reference, chosenSide(), reading.chances?.[place]));
    requestChart();
  }

  return {
    render,
    observeRange(state, low, high) {
      if (!frozen || state !== market) return;
      if (low < frozen.low) frozen.low = low;
      if (high > frozen.high) frozen.high = high;
    },
    get frame() {
      return enabled.checked ? frame.value : undefined;
    },
    extraBars(key) {
      // A horizon in bars has no `ms` and asks for nothing more. Thirty minutes on bars of five
      // give 6; a horizon shorter than one bar gives 0.
      const { ms = 0 } = chosenHorizon().deadline;
      const length = frameDuration(key);
      return enabled.checked && length !== undefined && ms >= length ? Math.ceil(ms / length) : 0;
    },
    // The lines belong to the market of the last pass, so any other object gets none, even with
    // the same contract.
    activeLevels: state =>
      choice.value.showChart && enabled.checked && state?.contract && state === market ? lines : [],
    get selecting() {
      return picking !== undefined;
    },
    pick(price) {
      if (picking === undefined || !Number.isFinite(price)) return;
      // Setting the value by script fires no `input` event; the refresh comes from `pickLevel`,
      // which also ends the picking.
      prices[picking].value = String(price);
      pickLevel(undefined);
    },
    stopPicking,
  };
}
