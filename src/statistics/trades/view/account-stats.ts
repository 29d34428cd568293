import { paintDisabled, paintText } from '../../../shell/paint';
import type { OpenTradeJournal } from '../journal/journal-dialog';
import { accountSource } from './account-source';
import type { AccountClosing, AccountFeed } from './feeds';
import type { StatsView } from './opener';
import { partsOf } from './parts';
import { setupTradeStats } from './stats-dialog';

/** "VevozudU Stat". The excursions of a page cost requests: they are asked for once, when the page comes into sight. */
export function setupAccountStats(
  dialog: HTMLDialogElement,
  feed: AccountFeed,
  openJournal: OpenTradeJournal,
): StatsView {
  const part = partsOf(dialog);
  const button = part<HTMLButtonElement>('excursions');
  let measurable: readonly AccountClosing[] = [];
  let askedPage = '';

  const { draw } = setupTradeStats(dialog, accountSource(feed), openJournal, (closings, account) => {
    measurable = closings.filter(({ entry }) => Number.isFinite(entry.time));
    paintDisabled(button, feed.excursionsLoading() || !measurable.length);
    paintText(
      part('excursion-status'),
      closings.length && !measurable.length
        ? 'MAE/MFE indisponibles. Aucune entrée retrouvée sur cette page.'
        : feed.excursionStatus(),
    );
    const page = JSON.stringify([
      account,
      measurable.map(({ id, entry, exit }) => [id, entry.time, exit.time]),
    ]);
    if (button.disabled || page === askedPage) return;
    askedPage = page;
    // The feed answers by asking for a drawing, which must not start inside this one.
    queueMicrotask(() => {
      if (dialog.open && askedPage === page) void feed.loadExcursions(measurable);
    });
  });

  button.addEventListener('click', () => void feed.loadExcursions(measurable));
  dialog.addEventListener('close', () => {
    askedPage = '';
    feed.stop();
  });
  return { opened: draw, render: draw };
}
