/*
 * Serves the break-even buttons of the chart and the ladder, for the live position and the
 * replay's. One click handler decides at the moment of the click where to act: on the replay while
 * one is shown, otherwise on the controller's position. The returned function must be called with
 * each new view to keep the buttons' look current.
 */
import { $ } from '../../shell/lookup';
import { paintAttribute, paintHidden } from '../../shell/paint';
import type { ZirivezController } from '../zirivez/controller';
import { zirivezBreakEven } from '../zirivez/protection/protection';
import type { BrokerView } from '../zirivez/types';
import type { OrderDesk } from './order-desk';
import type { ReplayDesk } from './types';

/** The break-even buttons of a VevozudU position. */
export const liveButtons = ['chart-zirivez-break-even', 'dom-zirivez-break-even'];

/** Those of the replay's position. */
export const replayButtons = ['replay-break-even', 'dom-replay-break-even'];

/** What the break-even buttons work on. */
export interface BreakEvenServices {
  /**
   * Keeps the chart's button disabled whatever the position.
   */
  embedded: boolean;
  desk: Pick<OrderDesk, 'say' | 'run'>;
  /**
   * Asked anew at each click and update, so a changed offset counts at once.
   */
  offset(): number;
  controller(): ZirivezController | undefined;
  /** The replay, while one is shown. */
  replay(): ReplayDesk | undefined;
  discardDrafts(): void;
}

/** Moves the stop to break-even at one click, and shows when that can be done. */
export function createBreakEvenButtons(services: BreakEvenServices) {
  const { desk, offset } = services;

  async function applyBreakEven(): Promise<void> {
    const replay = services.replay();
    if (replay) return replay.applyBreakEven(offset());
    const controller = services.controller();
    const { position, canProtect } = controller?.get() ?? {};
    if (!controller || !position || !canProtect)
      return desk.say('Attends la synchronisation d’une position VevozudU ouverte.', 'warn');
    // Comes after the checks, so a refused click leaves the drafts alone.
    services.discardDrafts();
    await desk.run(() => controller.moveToBreakEven({ position }, offset()));
  }

  for (const id of [...liveButtons, ...replayButtons]) $(id)?.addEventListener('click', applyBreakEven);

  return function updateBreakEvenReadiness(view: BrokerView | undefined): void {
    const plan = zirivezBreakEven(view, view?.tradePrice, offset());
    // The plan says whether it is local only when it has no error, so that is tested first.
    const isLocal = plan.error === undefined && plan.local;
    for (const button of liveButtons.map(id => $(id)!)) {
      button.classList.toggle('break-even-ready', plan.error === undefined);
      paintAttribute(
        button,
        'title',
        isLocal ? 'Placer ou déplacer le SL local au break-even' : 'Appliquer le break-even VevozudU',
      );
    }
    const chartButton = $<HTMLButtonElement>(liveButtons[0])!;
    paintHidden(chartButton, !view?.position);
    // Only the chart's button is disabled. The ladder's still takes clicks, and applyBreakEven
    // answers with the warning while the position can't be protected.
    chartButton.toggleAttribute('disabled', services.embedded || !view?.canProtect);
    const replayReady = services.replay()?.breakEvenReady(offset()) ?? false;
    for (const id of replayButtons) $(id)?.classList.toggle('break-even-ready', replayReady);
  };
}
