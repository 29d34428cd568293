/*
 * Shows one analog in a modal dialog with its times, scenario and projected change. Opening stores
 * a drawing function bound to that match and its result, and the resize observer calls it again,
 * so a newer result doesn't alter an open zoom.
 */
import { coverageTime } from '../../shell/formats';
import type { Lookup } from '../../shell/lookup';
import { pointsText } from '../forecast/formats';
import type { RecognitionMatch, RecognitionResult } from '../search/types';
import { scenarioLabel } from './cards';
import { drawRecognitionMini } from './mini-chart';

/** The window that enlarges one analog. */
export interface Zoom {
  open(match: RecognitionMatch, result: RecognitionResult): void;
  close(): void;
}

/** The zoom keeps its analog while the next search runs. */
export function createZoom($: Lookup): Zoom {
  const dialog = $<HTMLDialogElement>('recognition-zoom')!;
  const canvas = $<HTMLCanvasElement>('recognition-zoom-canvas')!;
  const title = $('recognition-zoom-title')!;
  const info = $('recognition-zoom-info')!;
  let paint = () => {};
  new ResizeObserver(() => dialog.open && paint()).observe(canvas);

  return {
    open(match, result) {
      const { rank, start, cut, category, projectedChange: change } = match;
      title.textContent = `#${rank} · ${coverageTime(start)} → ${coverageTime(cut)}`;
      // The percentage is taken of the anchor: a change of 50 points on an anchor of 20000 is 0.25
      // %.
      info.textContent =
        `${scenarioLabel(category, result)} · suite +${result.horizon} min : ${pointsText(change)} pts normalisés ` +
        `(${pointsText((100 * change) / result.anchor)} % actuels). ` +
        'Le prix actuel est la base commune; ce n’est pas le niveau nominal historique.';
      paint = () => drawRecognitionMini(canvas, match, result.pattern);
      // The dialog must be open before drawing, since the canvas has no size in a closed one.
      dialog.showModal();
      paint();
    },
    // Closing a closed dialog does nothing, so the sidebar can call this on every hidden paint.
    close: () => dialog.close(),
  };
}
