import { html, nothing, render, type TemplateResult } from 'lit-html';
import { guard } from 'lit-html/directives/guard.js';
import { repeat } from 'lit-html/directives/repeat.js';
import { decimal, number, whole } from '../../shell/formats';
import { color } from '../../shell/paint';
import type { Side } from '../sides';
import type { DomRow, LadderContext, OwnOrder } from './types';

const signedDollars = decimal({ style: 'currency', currency: 'USD', signDisplay: 'exceptZero' });

const nativeTitle = 'Volume affiché dans le profil VevozudU. La période du profil est définie dans VevozudU.';
const estimateTitle =
  'Volume estimé par prix à partir des bougies historiques, plus les transactions reçues.';

/** What all rows of one redraw share. */
export interface RowScene {
  context?: Pick<LadderContext, 'canPlace' | 'unavailable' | 'sellMark'>;
  /** The gross dollars of the position when it is closed at a price; nothing while flat. */
  pnlAt(price: number): number | undefined;
  lockedTick?: number;
  byVolume: boolean;
  nativeVolume: boolean;
}

interface Scaled extends RowScene {
  /** The volume and the size that fill a cell's whole width. */
  largestVolume: number;
  largestSize: number;
}

const bar = (value = 0, largest: number) => `--bar: ${Math.round((100 * value) / largest)}%`;

const cancelButton = ({ id, canCancel, external }: OwnOrder) =>
  html`<button type="button" data-order=${id} data-dom-cancel=${external ? 'external' : ''}
    aria-label="Annuler l’ordre #${id}" ?disabled=${!canCancel}>×</button>`;

function orderCell(side: Side, row: DomRow, context: RowScene['context']): TemplateResult {
  const empty = (side === 'sell' && context?.sellMark) || '+';
  const working = context && row[side] ? whole(row[side]) : '';
  const name = `${side === 'buy' ? 'Achat' : 'Vente'} Limit à ${number(row.price)}`;
  const title = context?.unavailable ?? 'Clic gauche · Limit | Clic droit · Stop Market';
  const orders = row.ownOrders.filter(order => order.side === side);
  return html`<td class="dom-replay-col dom-${side} ${orders.length ? 'dom-own' : ''}">
    <button type="button" data-dom-limit=${side} aria-label=${working ? `${working} · ${name}` : name}
      title=${title} ?disabled=${!context?.canPlace}>${working || (context ? empty : '')}</button>
    ${repeat(orders, ({ id }) => id, cancelButton)}
  </td>`;
}

const depthCell = (side: 'bid' | 'ask', size: number | undefined, largest: number) =>
  html`<td class="dom-${side} ${size! > 0 ? 'dom-depth-active' : ''}" .style=${bar(size, largest)}
    >${whole(size)}</td>`;

function levelButton(labels: readonly string[], price: number): TemplateResult {
  const shown = labels.length > 1 ? `${labels.length} niv.` : labels[0];
  return html`<button type="button" title=${labels.join('\n')} data-dom-levels=${labels.length}
    aria-label="${shown} · Afficher les niveaux à ${number(price)}">${shown}</button>`;
}

function rowTemplate(row: DomRow, index: number, afterGap: boolean, scene: Scaled): TemplateResult {
  const { tick, price, last, volume, estimatedVolume, labels } = row;
  const { context, largestSize, byVolume, nativeVolume } = scene;
  const result = scene.pnlAt(price);
  const marks = [
    last && 'dom-last-price',
    tick === scene.lockedTick && 'dom-locked-price',
    afterGap && 'dom-gap',
  ];
  const source = nativeVolume ? nativeTitle : estimatedVolume ? estimateTitle : nothing;
  const rank = html`<small aria-label="Rang ${index + 1}">#${whole(index + 1)}</small>`;
  return html`<tr data-price=${price} class=${marks.filter(Boolean).join(' ')} aria-current=${last ? 'true' : nothing}>
    ${orderCell('buy', row, context)}
    ${depthCell('bid', row.bidDepth, largestSize)}
    <td class="dom-price">${number(price)}</td>
    ${depthCell('ask', row.askDepth, largestSize)}
    ${orderCell('sell', row, context)}
    <td class="dom-pnl ${color(result)}">${signedDollars(result)}</td>
    <td class="dom-volume" title=${source} .style=${bar(volume, scene.largestVolume)}
      >${byVolume ? rank : nothing}${estimatedVolume ? '≈ ' : ''}${whole(volume)}</td>
    <td class="dom-levels">${labels.length ? levelButton(labels, price) : nothing}</td>
  </tr>`;
}

/** The orders of a price where they were, new ones last: a broker may list them anew, but no × takes another's place. */
function inPlace(orders: readonly OwnOrder[], before: readonly OwnOrder[] = []): OwnOrder[] {
  const ids = before.map(({ id }) => id);
  const place = ({ id }: OwnOrder) => (ids.includes(id) ? ids.indexOf(id) : ids.length);
  return orders.toSorted((first, second) => place(first) - place(second));
}

/** Keeps one table row for each tick shown: it never stands for another price, so a click on it can't land elsewhere. */
export function createRowTable(body: HTMLElement) {
  let rows: readonly DomRow[] = [];
  let scene: Scaled | undefined;
  let shown = { from: 0, to: 0 };

  function leaveRoom(side: 'height' | 'paddingTop', count: number): void {
    const length = `calc(var(--dom-row) * ${count})`;
    if (body.style[side] !== length) body.style[side] = length;
  }

  /** Puts the rows from one place to before another on the page; those that are there already when none are named. */
  function show(from = shown.from, to = shown.to): void {
    shown = { from, to };
    const first = Math.max(0, Math.min(from, rows.length - (to - from)));
    leaveRoom('height', rows.length);
    leaveRoom('paddingTop', first);
    const draw = (row: DomRow, offset: number) => {
      const index = first + offset;
      const afterGap = !scene!.byVolume && index > 0 && rows[index - 1].tick - row.tick > 1;
      return guard([row, scene, index, afterGap], () => rowTemplate(row, index, afterGap, scene!));
    };
    render(
      repeat(rows.slice(first, first + to - from), ({ tick }) => tick, draw),
      body,
    );
  }

  return {
    count: () => rows.length,
    /** The place of a tick's row from the top, -1 without one. */
    indexOf: (tick: number | undefined): number => rows.findIndex(row => row.tick === tick),
    /** Takes new rows; the next `show` draws them. */
    take(next: readonly DomRow[], shared: RowScene): void {
      const before = rows;
      const shownOrders = (tick: number) => before.find(row => row.tick === tick)?.ownOrders;
      rows = next.map(row =>
        row.ownOrders.length > 1 ? { ...row, ownOrders: inPlace(row.ownOrders, shownOrders(row.tick)) } : row,
      );
      scene = { ...shared, largestVolume: 1, largestSize: 1 };
      for (const { volume = 0, bidDepth = 0, askDepth = 0 } of rows) {
        scene.largestVolume = Math.max(scene.largestVolume, volume);
        scene.largestSize = Math.max(scene.largestSize, bidDepth, askDepth);
      }
    },
    show,
    /** Forgets all rows, as their ticks mean other prices in another market. */
    clear(): void {
      rows = [];
      scene = undefined;
      show();
    },
  };
}

/** The body of the ladder's table: as high as all its rows, of which only those asked for are on the page. */
export type RowTable = ReturnType<typeof createRowTable>;
