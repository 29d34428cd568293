import { html, render, type TemplateResult } from 'lit-html';
import { guard } from 'lit-html/directives/guard.js';
import { repeat } from 'lit-html/directives/repeat.js';
import type { MarketState } from '../../../feeds/types';
import { alertDate } from '../../../shell/formats';
import type { Lookup } from '../../../shell/lookup';
import { paintHidden, paintText } from '../../../shell/paint';
import type { FocusLayers } from '../../chart/focus';
import { chartLogTimestamp, logDuration, setupLogPanel } from '../log-panels';
import type { BiasLogEntry, LogUnit, ReadUnitBias } from '../types';
import { createReasonsDialog, type ReasonsDialog } from './reasons-dialog';
import { formingText } from './texts';
import { type BiasTimeline, createBiasTimeline } from './timeline';
import { dueUnits } from './turns';

/** The log of the biases beside the chart, with the dialog of their arguments. */
export interface BiasLog extends Pick<ReasonsDialog, 'openUnit' | 'closeUnit' | 'unitFocus'> {
  /** Takes what a pass reads; without a reader the market isn't live. */
  observe(market: MarketState | undefined, time: number, read?: ReadUnitBias): void;
  /** Lets the durations run on. */
  tick(time: number): void;
  /** The marked arguments of a bias, while its market is on screen. */
  biasFocus(market: MarketState | undefined): FocusLayers | undefined;
}

/** What the bias log needs. */
export interface BiasLogNeeds {
  $: Lookup;
  /** Where the trader chooses the chart's unit. */
  chartUnit: HTMLSelectElement;
  detachable: boolean;
  biasFocusChanged(focus: FocusLayers | undefined): void;
  unitFocusChanged(): void;
}

const wideWindow = '(min-width: 1100px)';
/** The part of a second in ms whose units are read in the first pass. */
const firstTurn = 250;

function biasCard(entry: BiasLogEntry, now: number, today: string, open: () => void): TemplateResult {
  const { label, bias, direction, start, end, forming } = entry;
  const ending = end === undefined ? 'En cours' : chartLogTimestamp(end, today);
  return html`<li><button type="button" class="chart-log-card" data-direction=${direction}
      aria-haspopup="dialog" aria-controls="chart-bias-reasons" @click=${open}>
    <span class="chart-log-name"><b>${bias}</b> ${label}</span>
    <span class="chart-log-forming" data-direction=${Math.sign(forming?.move ?? 0)}
      ?hidden=${!forming}>${formingText(forming)}</span>
    <span class="chart-log-field"><small>IN</small> ${chartLogTimestamp(start, today)}</span>
    <span class="chart-log-field"><small>OUT</small> ${ending}</span>
    <span class="chart-log-field"><small>Durée</small> ${logDuration(start, end ?? now)}</span>
  </button></li>`;
}

/** Connects the bias log. It records also while it is closed. */
export function setupChartBiasLog({
  $,
  chartUnit,
  detachable,
  biasFocusChanged,
  unitFocusChanged,
}: BiasLogNeeds): BiasLog {
  const filter = $<HTMLSelectElement>('chart-bias-log-filter')!;
  const status = $('chart-bias-log-status')!;
  const list = $('chart-bias-log-entries')!;
  const timelines = new WeakMap<MarketState, BiasTimeline>();
  let market: MarketState | undefined;
  let timeline: BiasTimeline | undefined;
  let units: readonly LogUnit[] = [];
  let clock = 0;
  /** Time of the last pass in which the market could be read. */
  let readAt: number | undefined;
  /** The last bias that the trader clicked on. */
  let wanted: BiasLogEntry | undefined;

  const dialog = createReasonsDialog({
    $,
    detachable,
    changed: what => (what === 'unit' ? unitFocusChanged() : biasFocusChanged(dialog.biasFocus())),
  });
  const panel = setupLogPanel('chart-bias-log', {
    $,
    name: 'le journal des biais',
    detachable,
    toggled: draw,
  });

  const shownUnit = () => (filter.value === 'chart' ? chartUnit.value : filter.value);

  async function openReasons(entry: BiasLogEntry): Promise<void> {
    wanted = entry;
    const reasons = await entry.reasons();
    // Meanwhile the log may have gone on to another market or another unit.
    const isListed = timeline?.list(shownUnit()).includes(entry);
    if (wanted === entry && isListed) dialog.openBias(entry, reasons, list.ownerDocument);
  }

  function draw(): void {
    dialog.refresh(clock);
    if (!panel.shown) return;
    const entries = timeline?.list(shownUnit()) ?? [];
    paintHidden(status, entries.length > 0);
    const isQuiet = market && filter.value !== 'all';
    paintText(
      status,
      isQuiet ? 'Aucun biais relevé sur cette unité.' : 'En attente d’un biais sur le graphique.',
    );
    const today = alertDate(clock);
    // What has ended is written once a day, what goes on in every pass.
    const card = (entry: BiasLogEntry) =>
      guard([entry, entry.end ?? {}, today], () =>
        biasCard(entry, clock, today, () => void openReasons(entry)),
      );
    render(
      repeat(entries, ({ id }) => id, card),
      list,
    );
  }

  /** Takes the units that the chart offers now. */
  function readUnits(): void {
    const offered = [...chartUnit.options].filter(({ disabled }) => !disabled);
    const isSame =
      offered.length === units.length &&
      offered.every(({ value, text }, index) => units[index].key === value && units[index].label === text);
    if (isSame) return;
    units = offered.map(({ value: key, text: label }) => ({ key, label }));
    const chosen = filter.value;
    const [ofChart, all] = filter.options;
    filter.replaceChildren(ofChart, all, ...units.map(({ key, label }) => new Option(label, key)));
    filter.value = chosen;
    if (!filter.value) filter.value = 'chart';
  }

  /** What is marked of a bias ends when the log shows another unit, or a time before it. */
  function dropForeignBias(): void {
    const shown = shownUnit();
    const { key, start } = dialog.bias ?? {};
    if (key !== undefined && ((shown !== 'all' && key !== shown) || start! > clock)) dialog.close();
  }

  function followUnit(): void {
    dropForeignBias();
    draw();
  }

  function show(other: MarketState | undefined): void {
    timeline?.pause();
    dialog.close();
    market = other;
    timeline = other && (timelines.get(other) ?? createBiasTimeline());
    if (other && timeline) timelines.set(other, timeline);
    clock = 0;
    readAt = undefined;
  }

  /** Only a replay goes back: a live clock that was set right by a moment has lost nothing. */
  const readTime = (time: number) => (market?.replayTime === undefined ? Math.max(clock, time) : time);

  filter.addEventListener('change', followUnit);
  chartUnit.addEventListener('change', followUnit);
  panel.show(matchMedia(wideWindow).matches);

  return {
    openUnit: dialog.openUnit,
    closeUnit: dialog.closeUnit,
    unitFocus: dialog.unitFocus,
    biasFocus: shown => (shown && shown === market ? dialog.biasFocus() : undefined),
    observe(shown, time, read) {
      readUnits();
      if (shown !== market) show(shown);
      clock = readTime(time);
      dropForeignBias();
      const onScreen = panel.shown ? shownUnit() : undefined;
      // The first pass of a market is heavy enough: the units that nobody sees have their turns after it.
      const before = readAt ?? clock - firstTurn;
      if (read) timeline?.record(dueUnits(units, onScreen, clock, before), clock, read);
      else timeline?.pause();
      readAt = read && clock;
      draw();
    },
    tick(time) {
      clock = readTime(time);
      draw();
    },
  };
}
