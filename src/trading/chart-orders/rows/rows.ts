import { html, render, type TemplateResult } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import type { ChartView, PriceAnchor } from '../../../chart/chart-view';
import { $ } from '../../../shell/lookup';
import { paintAttribute, paintHidden, paintText } from '../../../shell/paint';
import { draftColor } from '../colors';
import type { ChartDraft, LineDrag, OrderLevel } from '../types';
import { lineEstimate } from './exit-estimate';
import { layoutOrderLineControls } from './row-layout';

interface ShownRow {
  element: HTMLElement;
  anchor: PriceAnchor;
  color: string;
}

/** A line with controls, and the order that the trader has picked where several stand on it. */
interface LineRow {
  level: OrderLevel;
  picked?: string;
}

function paintStyle(element: HTMLElement, name: string, value: string): void {
  if (element.style.getPropertyValue(name) !== value) element.style.setProperty(name, value);
}

const pixels = (value: number) => `${Math.round(value)}px`;

function badge({ contracts }: OrderLevel): TemplateResult {
  const { count = 0, prefix, remaining } = contracts ?? {};
  const plural = count > 1 ? 's' : '';
  const title = `${count} contrat${plural} ${remaining ? `restant${plural}` : 'sur cette ligne'}`;
  const isShown = Number.isInteger(count) && count > 0;
  return html`<span class="order-line-quantity" title=${title} ?hidden=${!isShown}>${prefix ? `${prefix} · ` : ''}${count} ct</span>`;
}

/** Opens the list of orders for a trader who has picked none. */
function openPicker(picker: HTMLSelectElement): void {
  picker.focus();
  try {
    picker.showPicker();
  } catch {
    // The browser may refuse to open the list; the focus shows where to choose.
  }
}

/** The rows beside the lines and the confirmation row of a draft. `pressGrip` starts the drag of a line from its grip. */
export function createOrderRows(
  view: ChartView,
  pressGrip: (event: PointerEvent, grip: HTMLElement, drag: LineDrag) => void,
) {
  const layer = $('replay-line-orders')!;
  const confirmation = $('replay-line-confirmation')!;
  const confirm = $('replay-line-buy')!;
  /** In the order in which they came: a node that moves in the page loses the pointer that it holds, and the focus. */
  const rows = new Map<string, LineRow>();
  const heights = new WeakMap<HTMLElement, { content: string; height: number }>();

  function rowTemplate(row: LineRow): TemplateResult {
    const { level, picked } = row;
    const { id, members, label } = level;
    const member = members?.choices.find(choice => choice.id === picked);
    // A choice goes with its order: one that comes back must be picked again before × cancels it.
    row.picked = member?.id;
    const { cancel, drag } = member ?? level;
    const estimate = lineEstimate(level);
    const pick = (event: Event) => {
      row.picked = (event.target as HTMLSelectElement).value;
      drawRows();
    };
    const press = (event: Event) => {
      if (members && !member) openPicker((event.target as Element).parentElement!.querySelector('select')!);
      else cancel?.run(event);
    };
    const grab = (event: PointerEvent) => {
      const held = event.isPrimary && event.button === 0 && drag?.();
      if (held) pressGrip(event, event.target as HTMLElement, held);
    };
    const choices = members?.choices.map(
      choice => html`<option value=${choice.id} .selected=${choice === member}>${choice.text}</option>`,
    );
    return html`<div class="order-line-row" data-line=${id}>
      <select class="order-line-members" title="Choisis le numéro d’ordre pour le déplacer ou l’annuler."
        aria-label=${members?.label ?? ''} ?hidden=${!members} @change=${pick}>
        <option value="" .selected=${!member}>${members?.placeholder}</option>${choices}
      </select>
      <button type="button" class="order-line-cancel" title=${cancel?.title ?? ''} aria-label=${cancel?.title ?? ''}
        ?hidden=${!cancel} ?disabled=${!cancel?.enabled} @click=${press}>${cancel?.text}</button>
      <span class="order-line-grip" title="Glisser pour déplacer ${member?.text ?? label}"
        ?hidden=${!drag} @pointerdown=${grab}>↕</span>
      ${badge(level)}
      <span class="order-line-estimate ${estimate?.tone}" title=${estimate?.title ?? ''}
        ?hidden=${!estimate}>${estimate?.text}</span>
    </div>`;
  }

  function drawRows(): void {
    render(
      repeat(rows.values(), ({ level }) => level.id, rowTemplate),
      layer,
    );
  }

  /** Measuring makes the browser lay the page out: only after a row's content or room has changed. */
  function heightOf({ element, anchor }: ShownRow): number {
    const content = `${Math.round(anchor.maxWidth)} ${element.querySelectorAll('[hidden]').length} ${element.textContent}`;
    let known = heights.get(element);
    if (known?.content !== content || !known.height) {
      known = { content, height: element.offsetHeight };
      heights.set(element, known);
    }
    return known.height;
  }

  function place(shown: readonly ShownRow[]): void {
    if (!shown.length) return;
    for (const { element, anchor, color } of shown) {
      paintStyle(element, 'left', pixels(anchor.left));
      paintStyle(element, 'max-width', pixels(anchor.maxWidth));
      paintStyle(element, '--line-color', color);
    }
    const sizes = shown.map(row => ({ y: row.anchor.y, height: heightOf(row) }));
    layoutOrderLineControls(sizes, shown[0].anchor).forEach(({ top, leaderTop, leaderHeight }, index) => {
      const { element } = shown[index];
      paintStyle(element, 'top', pixels(top));
      paintStyle(element, '--leader-top', pixels(leaderTop));
      paintStyle(element, '--leader-height', pixels(leaderHeight));
    });
  }

  /** Brings the rows in line with the drawing. A line outside the plot has none. */
  return function renderReplayOrderButtons(levels: readonly OrderLevel[], draft?: ChartDraft): void {
    const draftAnchor = draft && view.chartPriceAnchor(draft.price);
    const inSight = levels.flatMap(level => {
      const anchor = level.id !== undefined && view.chartPriceAnchor(level.price);
      return anchor ? { id: level.id!, level, anchor } : [];
    });
    for (const id of rows.keys()) if (!inSight.some(line => line.id === id)) rows.delete(id);
    for (const { id, level } of inSight) rows.set(id, { ...rows.get(id), level });
    paintHidden(layer, !inSight.length);
    drawRows();

    const shown: ShownRow[] = [];
    paintHidden(confirmation, !draftAnchor);
    if (draftAnchor) {
      paintText(confirm, draft.confirm.text);
      paintAttribute(confirm, 'data-side', draft.side);
      confirm.toggleAttribute('disabled', !draft.confirm.enabled);
      shown.push({ element: confirmation, anchor: draftAnchor, color: draftColor });
    }
    const places = [...rows.keys()];
    for (const { id, level, anchor } of inSight)
      shown.push({ element: layer.children[places.indexOf(id)] as HTMLElement, anchor, color: level.color });
    place(shown);
  };
}
