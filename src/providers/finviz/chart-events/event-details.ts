import { html, render } from 'lit-html';
import { $ } from '../../../shell/lookup';
import type { FinvizEvent } from '../events/event';
import { compareFinvizEvents } from './available-events';
import { eventRow } from './event-rows';

/** The dialog that lists events. */
export interface EventDetails {
  readonly isOpen: boolean;
  open(events: readonly FinvizEvent[], heading: string): void;
  /** Closes the dialog and forgets what it listed. */
  close(): void;
}

/** Ratings are read from the newest on; within a day, those without a time come last. */
function newestFirst(a: FinvizEvent, b: FinvizEvent): number {
  if (a.date !== b.date) return a.date < b.date ? 1 : -1;
  return (b.time ?? 0) - (a.time ?? 0) || a.symbol.localeCompare(b.symbol);
}

/** Connects the dialog of the corporate events. */
export function createEventDetails(): EventDetails {
  const dialog = $<HTMLDialogElement>('chart-finviz-event-dialog')!;
  const title = $('chart-finviz-event-title')!;
  const list = $('chart-finviz-event-details')!;
  return {
    get isOpen() {
      return dialog.open;
    },
    open(events, heading) {
      const isRatings = events.every(({ kind }) => kind === 'rating');
      title.textContent = `${heading} · Finviz`;
      render(
        html`<ol>${events.toSorted(isRatings ? newestFirst : compareFinvizEvents).map(eventRow)}</ol>`,
        list,
      );
      if (!dialog.open) dialog.showModal();
      list.scrollTop = 0;
    },
    close() {
      if (!dialog.open) return;
      dialog.close();
      render(html``, list);
    },
  };
}
