/*
 * Puts the two statistics dialogs behind `panel.tradeViews`, where the replay and the account hand
 * in their data once they are wired. An offer connects a button with its dialog; the code of the
 * views is loaded on demand, and both dialogs share one journal. Whoever offers the account gets
 * back the function that redraws it.
 */
import { $ } from '../../shell/lookup';
import { paintHidden } from '../../shell/paint';
import { makeToolDetachable } from '../../shell/windows/floating-tools';
import type { OpenTradeJournal } from '../../statistics/trades/journal/journal-dialog';
import type { AccountFeed, ReplayFeed } from '../../statistics/trades/view/feeds';
import { mountZirivezStatsDialog } from '../../statistics/trades/view/mount';
import { openStatsFrom, type StatsView } from '../../statistics/trades/view/opener';
import { passOrder } from '../../tables-alerts/panel-pass';
import type { Panel } from '../panel';

/**
 * The offers are optional on the panel, because a detached window never sets them.
 */
declare module '../panel' {
  interface Panel {
    /** The two dialogs of the trader's own statistics, which wait for their closings. */
    tradeViews?: {
      offerReplay(feed: ReplayFeed): void;
      /** Returns what redraws the dialog, and shows its button while `offered`. */
      offerAccount(feed: AccountFeed, offered: () => boolean): () => void;
    };
  }
}

/**
 * Only a type: it names the shape of the module without loading it.
 */
type Views = typeof import('../../statistics/trades/view/views');

/** Connects "Replay Stat" and "VevozudU Stat" with their buttons, their windows and the journal that they share. */
export function wireTradeViews(panel: Panel): void {
  if (panel.mode.detached) return;
  const replayDialog = $<HTMLDialogElement>('replay-stats-dialog')!;
  const accountDialog = mountZirivezStatsDialog(replayDialog);
  let journal: OpenTradeJournal | undefined;

  // Gives both dialogs the same course: load the views, make sure of the journal, then return a
  // function that sets up the view itself.
  function connect(
    button: HTMLElement,
    dialog: HTMLDialogElement,
    setup: (views: Views, journal: OpenTradeJournal) => StatsView,
  ): StatsView['render'] {
    const render = openStatsFrom(button, dialog, async () => {
      const views = await import('../../statistics/trades/view/views');
      // No await lies between the check and the setup, so two dialogs opened at the same time
      // still get one journal.
      journal ??= views.setupTradeJournal($<HTMLDialogElement>('trade-journal-dialog')!, panel.local);
      return () => setup(views, journal!);
    });
    // Moving the dialog to another window or back calls for a redraw with `true`, unlike the plain
    // calls from the pass.
    if (!panel.mode.android) makeToolDetachable(dialog, [button.id], { onWindowChange: () => render(true) });
    return render;
  }

  panel.tradeViews = {
    offerReplay(feed) {
      const render = connect($('chart-open-replay-stats')!, replayDialog, (views, journal) =>
        views.setupReplayStats(replayDialog, feed, journal),
      );
      panel.pass?.add(passOrder.dialogs, 'replay statistics', () => render());
    },
    offerAccount(feed, offered) {
      const button = $('chart-open-zirivez-stats')!;
      const draw = connect(button, accountDialog, (views, journal) =>
        views.setupAccountStats(accountDialog, feed, journal),
      );
      // The button follows `offered` at each redraw, also while the dialog has never been opened.
      // It is called from the tick and by the one who offered the account.
      function render(): void {
        paintHidden(button, !offered());
        draw();
      }
      panel.ticks.add(5000, 60, 'account statistics', render);
      return render;
    },
  };
}
