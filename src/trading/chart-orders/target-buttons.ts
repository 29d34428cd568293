import { $ } from '../../shell/lookup';
import { paintAttribute, paintHidden, paintText } from '../../shell/paint';
import type { TargetTag } from '../targets/types';
import type { OrderBoard, PositionTargets, TargetButton } from './types';

/** "TP" or "SL". */
export const shortTag = (tag: string): string => tag.slice(0, 2);

/** The hint of a button that can be armed. */
export const placementHint = (tag: string): string =>
  `Clique ou glisse sur le graphique pour choisir le prix du ${shortTag(tag)}.`;

/** What an armed button asks for when one price is all that is missing. */
export const askForPrice = (tag: string): string =>
  `${shortTag(tag)} · Clique ou glisse jusqu’au prix voulu.`;

/** Arms a button of the entry pair and says what to do next; a second press disarms it. */
export function toggleEntryTarget(board: OrderBoard, tag: TargetTag, instruction: string): void {
  const armed = board.placement();
  const wasArmed = armed?.for === 'entry' && armed.tag === tag;
  board.arm(wasArmed ? undefined : { for: 'entry', tag });
  board.say(wasArmed ? '' : instruction);
}

/** "Placer TP" and "Placer SL": for the drafted entry while there is one, else for the position. */
export function setupTargetButtons(board: OrderBoard, positionTargets: () => PositionTargets | undefined) {
  const group = $('entry-chart-targets')!;
  const buttons = [
    { tag: 'TP1', button: $('entry-place-tp')! },
    { tag: 'SL1', button: $('entry-place-sl')! },
  ] as const;
  const ofDraft: PositionTargets = {
    button: (tag): TargetButton => ({
      text: `Placer ${shortTag(tag)}`,
      hint: placementHint(tag),
      enabled: true,
    }),
    press: tag => toggleEntryTarget(board, tag, askForPrice(tag)),
  };
  const targets = () => (board.draft()?.bracket ? ofDraft : positionTargets());
  for (const { tag, button } of buttons) button.addEventListener('click', () => targets()?.press(tag));

  return function renderTargetButtons(): void {
    const shown = targets();
    paintHidden(group, !shown);
    if (!shown) return;
    const armed = board.placement();
    for (const { tag, button } of buttons) {
      const { text, hint, enabled } = shown.button(tag);
      paintText(button, text);
      paintAttribute(button, 'title', hint);
      paintAttribute(button, 'aria-pressed', String(armed?.for === 'entry' && armed.tag === tag));
      button.toggleAttribute('disabled', !enabled);
    }
  };
}
