/*
 * Moves a stop to break-even at one click, for a live position or for a replayed one, and holds
 * the offset in ticks that both use. A stored or newly saved offset passes through adopt, which
 * relabels the buttons and asks for a redraw. A click reads the offset and the current replay or
 * controller at that moment. The readiness update takes a fresh broker view and marks the buttons
 * for the same offset, so it has to be called again whenever the view or the offset changes.
 */
import { changedMeanwhile, createDraft, saveOnSubmit } from '../../shell/draft';
import type { StorageArea } from '../../shell/host';
import { $ } from '../../shell/lookup';
import { paintAttribute, paintHidden } from '../../shell/paint';
import type { ZirivezController } from '../zirivez/controller';
import { zirivezBreakEven } from '../zirivez/protection/protection';
import type { BrokerView } from '../zirivez/types';
import type { OrderDesk } from './order-desk';
import type { ReplayDesk } from './types';

/** The break-even buttons of a VevozudU position. */
const liveButtons = ['chart-zirivez-break-even', 'dom-zirivez-break-even'];
/** Those of the replay's position. */
const replayButtons = ['replay-break-even', 'dom-replay-break-even'];
const buttons = [...liveButtons, ...replayButtons, 'ibkr-chart-break-even', 'dom-ibkr-break-even'];
const largestPreset = 4;

/**
 * Zero is valid and means the entry price without an addition; 2.5, -1 and NaN are refused.
 */
const isOffset = (ticks: unknown): ticks is number => Number.isSafeInteger(ticks) && (ticks as number) >= 0;

/** The text of a break-even button. */
const breakEvenLabel = (ticks: number): string =>
  ticks ? `B/E + ${ticks} tick${ticks > 1 ? 's' : ''}` : 'B/E';

/** What break-even needs of the panel. */
interface BreakEvenServices {
  area: Pick<StorageArea, 'set'>;
  embedded: boolean;
  desk: Pick<OrderDesk, 'say' | 'run'>;
  /**
   * A function, since the controller may be absent at first; it is asked anew at every click.
   */
  controller(): ZirivezController | undefined;
  /** The replay, while one is shown. */
  replay(): ReplayDesk | undefined;
  discardDrafts(): void;
  redraw(): void;
}

/** Break-even at one click: its buttons, which show when it can be done, and the dialog of the offset that they all use. */
export function createBreakEven(services: BreakEvenServices) {
  const { desk } = services;
  const dialog = $<HTMLDialogElement>('break-even-dialog')!;
  const choice = $<HTMLSelectElement>('break-even-offset')!;
  const custom = $<HTMLInputElement>('break-even-custom')!;
  const status = $('break-even-status')!;
  let savedBreakEvenTicks = 0;

  function showCustom(): void {
    custom.disabled = choice.value !== 'custom';
    $('break-even-custom-field')!.hidden = custom.disabled;
  }

  // A preset is a string in the select and becomes a number here; an empty custom field gives NaN,
  // which save refuses.
  const read = () => ({ ticks: custom.disabled ? Number(choice.value) : custom.valueAsNumber });
  const draft = createDraft<{ ticks: number }>({
    read,
    fill({ ticks = 0 }) {
      choice.value = ticks > largestPreset ? 'custom' : String(ticks);
      custom.value = String(ticks);
      showCustom();
    },
  });

  /** Takes over what is stored: at the start, and when any window has changed it. */
  function adopt(ticks: unknown): void {
    // The argument is unknown because it comes from storage; a missing or malformed value changes
    // nothing.
    if (!isOffset(ticks)) return;
    savedBreakEvenTicks = ticks;
    for (const id of buttons) $(id)?.replaceChildren(breakEvenLabel(ticks));
    if (dialog.open) draft.follow({ ticks });
    services.redraw();
  }

  // Gives the text of an error, or undefined once the offset is stored and adopted. A failed write
  // leaves the dialog open and the former offset in force.
  async function save(): Promise<string | undefined> {
    const { ticks: breakEvenTicks } = read();
    if (!isOffset(breakEvenTicks)) return 'Saisis un nombre entier positif ou nul de ticks.';
    if (!draft.changes({ ticks: savedBreakEvenTicks })) return changedMeanwhile;
    try {
      await services.area.set({ breakEvenTicks });
    } catch {
      return 'Impossible d’enregistrer le réglage B/E.';
    }
    dialog.close();
    adopt(breakEvenTicks);
  }

  function open(): void {
    draft.open({ ticks: savedBreakEvenTicks });
    status.textContent = '';
    dialog.showModal();
  }

  $('open-break-even-settings')!.addEventListener('click', open);
  choice.addEventListener('change', showCustom);
  saveOnSubmit($('break-even-form')!, status, save);

  async function applyBreakEven(): Promise<void> {
    const replay = services.replay();
    // A shown replay takes the click whole, so a click during a replay never reaches the live
    // controller.
    if (replay) return replay.applyBreakEven(savedBreakEvenTicks);
    const controller = services.controller();
    const { position, canProtect } = controller?.get() ?? {};
    if (!controller || !position || !canProtect)
      return desk.say('Attends la synchronisation d’une position VevozudU ouverte.', 'warn');
    // Comes after the checks: a click that is refused leaves the drafts as they are.
    services.discardDrafts();
    // Hands over the position that was read at the click, together with the offset of that moment.
    await desk.run(() => controller.moveToBreakEven({ position }, savedBreakEvenTicks));
  }

  for (const id of [...liveButtons, ...replayButtons]) $(id)?.addEventListener('click', applyBreakEven);

  function updateBreakEvenReadiness(view: BrokerView | undefined): void {
    // The same view and offset decide both the highlight and the title; a plan without an error
    // counts as ready.
    const plan = zirivezBreakEven(view, view?.tradePrice, savedBreakEvenTicks);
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
    // Readiness only highlights a button. What disables the chart's own one is an embedded panel
    // or a view that can't be protected.
    chartButton.toggleAttribute('disabled', services.embedded || !view?.canProtect);
    // Without a replay this is false, which also takes an old highlight off the replay buttons.
    const replayReady = services.replay()?.breakEvenReady(savedBreakEvenTicks) ?? false;
    for (const id of replayButtons) $(id)?.classList.toggle('break-even-ready', replayReady);
  }

  return { ticks: () => savedBreakEvenTicks, adopt, updateBreakEvenReadiness };
}
