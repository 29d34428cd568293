import type { OpenTradeJournal } from '../journal/journal-dialog';
import type { ReplayFeed } from './feeds';
import type { StatsView } from './opener';
import { replaySource } from './replay-source';
import { setupTradeStats } from './stats-dialog';

/** "Replay Stat". A pass redraws it only when the journal has changed; else only the open position moves. */
export function setupReplayStats(
  dialog: HTMLDialogElement,
  feed: ReplayFeed,
  openJournal: OpenTradeJournal,
): StatsView {
  const stats = setupTradeStats(dialog, replaySource(feed), openJournal);
  const state = () => `${feed.revision()} ${feed.running()?.id}`;
  let drawn = '';
  function draw(): void {
    drawn = state();
    stats.draw();
  }
  return {
    opened() {
      void feed.load().then(draw);
      draw();
    },
    render: force => (force || drawn !== state() ? draw() : stats.drawOpenPositions()),
  };
}
