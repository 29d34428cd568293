import { html, render } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { linearRegression } from '../../market-time/indicators/regression';
import {
  chartStructurePivots,
  marketStructure,
  type PivotComparison,
  type StructurePivot,
} from '../../market-time/structure/patterns';
import { indicatorFrames } from '../../market-time/time/frames';
import type { Bar, BarSeries, Frame } from '../../market-time/types';
import { missing, number, timeFormat } from '../../shell/formats';
import { counted } from '../../shell/french';
import { $ } from '../../shell/lookup';
import { paint } from '../../shell/paint';
import { structureButton } from '../tables/cells';
import { biasCell, biasTone, regressionSlope, type TechnicalSnapshot } from './technical-summary';

const logLength = 150;

/** One line of the technical log. */
export interface TechnicalLogEntry extends TechnicalSnapshot {
  time: number;
  contract: string;
  /** Label of the unit. */
  scope: string;
}

/** What a bias dialog can say about a bias. */
export interface BiasReasons {
  bias: string;
  reasoning?: string;
  details?: string;
}

/** One bias of the list under the indicators by unit. */
export interface BiasListEntry extends BiasReasons {
  /** Unit key, or "session:" and the session's index. */
  key: string;
  scope: string;
  /** Short reason or state; may be empty. */
  source: string;
  sessionIndex?: number;
}

/** What the buttons of the bias list open. */
export interface BiasActions {
  showStructure(key: string): void;
  showSessionBias(index: number, page: Document): void;
  openSessionChart(index: number): void;
}

/** Puts new entries on top of the technical log, the last one first. */
export function drawTechnicalLog(entries: readonly TechnicalLogEntry[]): void {
  if (!entries.length) return;
  const log = $<HTMLTableSectionElement>('technical-log')!;
  for (const { time, contract, scope, bias, details } of entries) {
    const row = log.insertRow(0);
    const cells = [timeFormat(time), contract, scope, bias, details];
    for (const text of cells) row.insertCell().textContent = text;
    row.cells[3].className = biasCell(bias);
  }
  while (log.rows.length > logLength) log.deleteRow(-1);
  paint(
    $('technical-log-status')!,
    `${counted(log.rows.length, 'entrée')} · plus récentes en haut`,
    'detail',
  );
}

const structureButtons = new Map<string, HTMLButtonElement>();

/** Draws the biases of the chosen units and sessions; each leads to its reasons and to a chart or the structure. */
export function drawTechnicalBias(entries: readonly BiasListEntry[], actions: BiasActions): void {
  const list = $('technical-bias');
  if (!list) return;
  list.toggleAttribute('hidden', !entries.length);
  const structure = ({ key, scope }: BiasListEntry) => {
    let button = structureButtons.get(key);
    if (!button) structureButtons.set(key, (button = structureButton(key, scope, actions.showStructure)));
    return button;
  };
  const item = (entry: BiasListEntry) => {
    const { scope, bias, source, sessionIndex } = entry;
    const showReasons = ({ currentTarget }: Event) => {
      const page = (currentTarget as Element).ownerDocument;
      if (sessionIndex === undefined) showBiasReasons(scope, entry);
      else actions.showSessionBias(sessionIndex, page);
    };
    return html`<li>
      <button type="button" class="bias-line" aria-haspopup="dialog" aria-controls="bias-reasons"
        aria-label="${scope} · ${bias} · Voir les motifs" @click=${showReasons}
        >${scope} · <strong class=${biasTone(bias)}>${bias}</strong>${source && ` · ${source}`}</button>
      ${
        sessionIndex === undefined
          ? structure(entry)
          : html`<button type="button" aria-haspopup="dialog" aria-controls="session-chart-dialog"
              aria-label="Graphique · ${scope}" @click=${() => actions.openSessionChart(sessionIndex)}
              >Graphique</button>`
      }
    </li>`;
  };
  render(
    repeat(entries, ({ key }) => key, item),
    list,
  );
}

/** Opens the reasons of a bias. A floating window gets a copy of the dialog for as long as it is open. */
export function showBiasReasons(scope: string, entry: BiasReasons | undefined, page = document): void {
  const own = $<HTMLDialogElement>('bias-reasons')!;
  let dialog = own.ownerDocument === page ? own : (page.getElementById(own.id) as HTMLDialogElement | null);
  if (!dialog) {
    const copy = page.importNode(own, true);
    copy.removeAttribute('open');
    copy.addEventListener('close', () => copy.remove());
    page.body.append(copy);
    dialog = copy;
  }
  const write = (id: string, text: string) => {
    dialog.querySelector(`#bias-reasons-${id}`)!.textContent = text;
  };
  write('title', `Motifs du biais · ${scope}`);
  write('value', entry?.bias ?? 'En attente de données');
  write('votes', entry?.reasoning ?? '');
  write('details', entry?.details ?? 'En attente d’une bougie pour cette unité.');
  if (!dialog.open) dialog.showModal();
}

/** How a replay reads the structure: the chart's pivot widths, over the units of the replay. */
export interface StructureOptions {
  left: number;
  right: number;
  frames: readonly Pick<Frame, 'key' | 'label'>[];
}

type Lists = ReadonlyMap<string, Pick<BarSeries, 'closed'>>;
type Pivot = Pick<PivotComparison, 'label' | 'price' | 'previous'> & { bar?: Bar };

const pivotTone = (label: string) =>
  label === 'HH' || label === 'HL' ? 'positive' : label === 'LH' || label === 'LL' ? 'negative' : '';

function pivotCell(pivot: Pivot | null | undefined) {
  if (!pivot) return html`<td title="Deux pivots confirmés requis">${missing}</td>`;
  const { label, price, previous, bar } = pivot;
  const when = bar ? ` · ${timeFormat(bar.time)} NY` : '';
  return html`<td title="Pivot précédent ${number(previous)}${when}"
    ><strong class=${pivotTone(label)}>${label}</strong> ${number(price)}</td>`;
}

function newestPivots(closed: readonly Bar[], options: StructureOptions | undefined) {
  if (!options) return marketStructure(closed);
  const pivots = chartStructurePivots(closed, options.left, options.right);
  const newest = (field: StructurePivot['field']) =>
    pivots.findLast(pivot => pivot.field === field && pivot.label) as Pivot | undefined;
  return { high: newest('h'), low: newest('l') };
}

/** Draws the last confirmed swings of one unit, or of all of them for an empty key. */
export function drawMarketStructure(
  timeframe: string,
  series: Lists,
  derived: Lists,
  options?: StructureOptions,
): void {
  const units = options?.frames ?? indicatorFrames;
  const rows = units
    .filter(({ key }) => !timeframe || key === timeframe)
    .map(({ key, label }) => {
      const { high, low } = newestPivots((series.get(key) ?? derived.get(key))?.closed ?? [], options);
      return html`<tr><th scope="row">${label}</th>${pivotCell(high)}${pivotCell(low)}</tr>`;
    });
  render(rows, $('structure-rows')!);
}

/** Draws the regression over the last closes of every unit. */
export function drawRegression(series: Lists): void {
  const rows = indicatorFrames.map(({ key, label }) => {
    const line = linearRegression(series.get(key)?.closed ?? []);
    return html`<tr><th scope="row">${label}</th>${
      line
        ? html`<td>${regressionSlope(line.slope)}</td><td>${number(line.rSquared)}</td>`
        : html`<td colspan="2">Historique insuffisant</td>`
    }</tr>`;
  });
  render(rows, $('regression-body')!);
}
