import { render, type TemplateResult } from 'lit-html';

const rowsAtOnce = 100;

/**
 * A table body that gains rows as its `.table-scroll` box is scrolled: laying out thousands at once would hold up the
 * live market.
 */
export function createLongTable(body: HTMLElement) {
  const box = body.closest('.table-scroll')!;
  let rowsUpTo = (_count: number): TemplateResult[] => [];
  let total = 0;
  let shown = 0;

  function grow(count: number): void {
    shown = Math.min(count, total);
    render(rowsUpTo(shown), body);
  }
  box.addEventListener('scroll', () => {
    if (shown < total && box.scrollTop + 2 * box.clientHeight >= box.scrollHeight) grow(shown + rowsAtOnce);
  });

  return {
    show<Item>(items: readonly Item[], row: (item: Item) => TemplateResult): void {
      rowsUpTo = count => items.slice(0, count).map(row);
      total = items.length;
      grow(rowsAtOnce);
    },
    clear(): void {
      total = 0;
      grow(0);
    },
    /** Writes every row, for a reader of the table such as the PDF export. */
    complete: () => grow(total),
  };
}
