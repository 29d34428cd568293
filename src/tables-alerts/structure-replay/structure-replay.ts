import type { MarketState } from '../../feeds/types';
import { quoteDateTime } from '../../shell/formats';
import { $ } from '../../shell/lookup';
import { paintText } from '../../shell/paint';

/** Each button of the dialog with the replay's own button that it stands for. */
const structureReplayButtons = [
  ['structure-replay-previous', 'replay-previous-bar'],
  ['structure-replay-play', 'replay-play'],
  ['structure-replay-next', 'replay-next-bar'],
] as const;

/** What the replay buttons of the market structure need. */
export interface StructureReplayContext {
  market(): MarketState | undefined;
  /** Moves the replay one bar of this unit back (-1) or forward (1). */
  moveByBar(direction: -1 | 1, unitKey: string): void;
  /** Draws the structure for the replay's new time. */
  refresh(): void;
}

/**
 * Lets the trader walk through a replay from the dialog of the market structure. Gives back what brings its clock and
 * buttons in line with the replay.
 */
export function createStructureReplay({ market, moveByBar, refresh }: StructureReplayContext): () => void {
  const bar = $('structure-replay')!;
  const clock = $('structure-replay-time')!;
  const unit = $<HTMLSelectElement>('structure-timeframe')!;

  function syncStructureReplay(): void {
    const time = market()?.replayTime;
    bar.toggleAttribute('hidden', time === undefined);
    if (time === undefined) return;
    paintText(clock, `Replay · ${quoteDateTime(time)} NY`);
    for (const [own, mirrored] of structureReplayButtons) {
      const button = $<HTMLButtonElement>(own)!;
      const source = $<HTMLButtonElement>(mirrored);
      if (source) paintText(button, source.textContent);
      button.toggleAttribute('disabled', source?.disabled ?? true);
    }
  }

  const connect = (id: string, act: () => void) =>
    $(id)!.addEventListener('click', () => {
      act();
      syncStructureReplay();
      refresh();
    });
  connect('structure-replay-previous', () => moveByBar(-1, unit.value));
  connect('structure-replay-play', () => $('replay-play')?.click());
  connect('structure-replay-next', () => moveByBar(1, unit.value));
  return syncStructureReplay;
}
