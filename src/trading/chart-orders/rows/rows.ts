import type { ChartView, PriceAnchor } from '../../../chart/chart-view';
import { $ } from '../../../shell/lookup';
import { paintAttribute, paintHidden, paintText } from '../../../shell/paint';
import { draftColor } from '../colors';
import type { ChartDraft, OrderLevel } from '../types';
import { createOrderRow, type GripPress } from './row';
import { layoutOrderLineControls } from './row-layout';

interface ShownRow {
  element: HTMLElement;
  anchor: PriceAnchor;
  color: string;
}

function paintStyle(element: HTMLElement, name: string, value: string): void {
  if (element.style.getPropertyValue(name) !== value) element.style.setProperty(name, value);
}

const pixels = (value: number) => `${Math.round(value)}px`;

/** The rows beside the lines and the confirmation row of a draft. */
export function createOrderRows(view: ChartView, pressGrip: GripPress) {
  const layer = $('replay-line-orders')!;
  const confirmation = $('replay-line-confirmation')!;
  const confirm = $('replay-line-buy')!;
  const rows = new Map<string, ReturnType<typeof createOrderRow>>();
  const heights = new WeakMap<HTMLElement, { content: string; height: number }>();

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

  function rowOf(level: OrderLevel) {
    let row = rows.get(level.id!);
    if (!row) {
      row = createOrderRow(level, pressGrip);
      rows.set(level.id!, row);
      layer.append(row.element);
    }
    return row;
  }

  /** Brings the rows in line with the drawing. A line outside the plot has none. */
  return function renderReplayOrderButtons(levels: readonly OrderLevel[], draft?: ChartDraft): void {
    const draftAnchor = draft && view.chartPriceAnchor(draft.price);
    const inSight = levels.flatMap(level => {
      const anchor = level.id !== undefined && view.chartPriceAnchor(level.price);
      return anchor ? { level, anchor } : [];
    });

    const shown: ShownRow[] = [];
    paintHidden(confirmation, !draftAnchor);
    if (draftAnchor) {
      paintText(confirm, draft.confirm.text);
      paintAttribute(confirm, 'data-side', draft.side);
      confirm.toggleAttribute('disabled', !draft.confirm.enabled);
      shown.push({ element: confirmation, anchor: draftAnchor, color: draftColor });
    }
    for (const [id, { element }] of rows) {
      if (inSight.some(({ level }) => level.id === id)) continue;
      element.remove();
      rows.delete(id);
    }
    paintHidden(layer, !inSight.length);
    for (const { level, anchor } of inSight) {
      const row = rowOf(level);
      row.show(level);
      shown.push({ element: row.element, anchor, color: level.color });
    }
    place(shown);
  };
}
