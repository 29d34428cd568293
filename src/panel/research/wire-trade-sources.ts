/*
 * Feeds the trade statistics from two sides: the replays are written to a session journal, and the
 * account is offered as a source that redraws when it changes. Each side is skipped by itself if
 * what it needs wasn't wired. Both also hang on the panel's pass, which keeps their dialogs up to
 * date.
 */
import type { ReplayState } from '../../replay/types';
import { guard } from '../../shell/guard';
import { $ } from '../../shell/lookup';
import { makeToolDetachable } from '../../shell/windows/floating-tools';
import { journalDatabase } from '../../statistics/trades/replay/database';
import { createSessionJournal } from '../../statistics/trades/replay/session-journal';
import { setupReplayTrades } from '../../statistics/trades/replay/trades-dialog';
import { createZirivezStatSource } from '../../statistics/trades/zirivez/source';
import { passOrder } from '../../tables-alerts/panel-pass';
import type { Panel } from '../panel';

/** Gives the trade statistics the trader's replays and his VevozudU account. */
export function wireTradeSources(panel: Panel): void {
  wireReplayJournal(panel);
  wireAccountSource(panel);
}

function wireReplayJournal(panel: Panel): void {
  const { replay, replayOrders } = panel;
  if (!replay || !replayOrders) return;
  const journal = createSessionJournal(replay.state, journalDatabase, panel.scheduleRender);
  const drawTrades = setupReplayTrades(replay.state);
  let shown: ReplayState | undefined;
  let isDue = false;

  // Gathers many changes into one record: the first sets `isDue` and the others return until the
  // microtask has run. Three changes in a row thus write once, with the state after the last.
  function recordSoon(): void {
    if (isDue) return;
    isDue = true;
    // The account also tells of changes in the middle of a bar, and before a jump back has rebuilt the market.
    queueMicrotask(() => {
      isDue = false;
      // The replay may have been left before the microtask runs. `shown` is then undefined and
      // nothing is written here, as `leave` has recorded the state itself.
      guard('replay journal', () => shown && journal.record(shown));
    });
  }

  replay.observe({
    // `shown` changes before the record is queued, so the microtask writes the new state. The one
    // before is written at once if it has another `statsId`; with the same id it is the same
    // session going on, and the queued record covers it.
    enter(state) {
      const left = shown;
      shown = state;
      recordSoon();
      if (left && left.statsId !== state.statsId) journal.record(left);
    },
    leave(state) {
      shown = undefined;
      drawTrades();
      journal.record(state);
    },
  });
  replayOrders.onChange(recordSoon);
  // Leaves the trades out, since their changes already come through `onChange`.
  panel.ticks.add(5000, 60, 'replay journal', () => shown && journal.record(shown, { trades: false }));
  panel.pass?.add(passOrder.dialogs, 'replay trades', drawTrades);
  panel.tradeViews?.offerReplay(journal);
  if (!panel.mode.android)
    makeToolDetachable($<HTMLDialogElement>('replay-trades-dialog')!, ['open-replay-trades']);
}

function wireAccountSource(panel: Panel): void {
  const { trading, tradeViews } = panel;
  if (!trading || !tradeViews) return;
  // The callback reads `render`, which is declared below, so the source must not call it while it
  // is being created.
  const source = createZirivezStatSource(
    trading.zirivez.view,
    id => panel.contracts.find(contract => contract.id === id),
    () => render(),
  );
  // The account isn't offered without a token, nor while a replay has the panel.
  const isOffered = () => Boolean(panel.token) && !panel.replayMarket;
  const render = tradeViews.offerAccount(source, isOffered);
  let seen = '';

  function follow(): void {
    source.observe();
    // Sums up what decides about a redraw. An account without an id becomes null in the text, as
    // in [true,null], so its arrival is noticed as a change. The source observes before this
    // check, also when nothing is redrawn.
    const now = JSON.stringify([isOffered(), trading!.zirivez.view()?.account.id]);
    if (now === seen) return;
    seen = now;
    render();
  }

  panel.pass?.add(passOrder.dialogs, 'account statistics', follow);
  trading.zirivez.onChange(follow);
  follow();
}
