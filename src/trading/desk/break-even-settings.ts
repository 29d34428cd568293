/*
 * Keeps one break-even offset in ticks, writes it on the buttons and lets the trader change it in
 * a dialog. A value from storage enters through adopt, which checks it, relabels the buttons and
 * tells the caller. A value from the dialog goes through read and save into storage first, and
 * then through the same adopt. The draft stands between the saved offset and the fields while the
 * dialog is open.
 */
import { changedMeanwhile, createDraft } from '../../shell/draft';
import type { StorageArea } from '../../shell/host';
import { $ } from '../../shell/lookup';
import { liveButtons, replayButtons } from './break-even-buttons';

const buttons = [...liveButtons, ...replayButtons, 'ibkr-chart-break-even', 'dom-ibkr-break-even'];
const largestPreset = 4;

/**
 * Refuses fractions, negative numbers and NaN, which is what valueAsNumber gives for an empty
 * custom field.
 */
const isOffset = (ticks: unknown): ticks is number => Number.isSafeInteger(ticks) && (ticks as number) >= 0;

/** The text of a break-even button. */
const breakEvenLabel = (ticks: number): string =>
  ticks ? `B/E + ${ticks} tick${ticks > 1 ? 's' : ''}` : 'B/E';

/** The offset of all break-even buttons, and its dialog. */
export function createBreakEvenSettings(area: Pick<StorageArea, 'set'>, changed: () => void) {
  const dialog = $<HTMLDialogElement>('break-even-dialog')!;
  const choice = $<HTMLSelectElement>('break-even-offset')!;
  const custom = $<HTMLInputElement>('break-even-custom')!;
  const status = $('break-even-status')!;
  const saveButton = $<HTMLButtonElement>('save-break-even')!;
  let savedBreakEvenTicks = 0;

  function showCustom(): void {
    // The disabled state also tells read which field counts, so this must run after each change of
    // the choice.
    custom.disabled = choice.value !== 'custom';
    $('break-even-custom-field')!.hidden = custom.disabled;
  }

  const read = () => ({ ticks: custom.disabled ? Number(choice.value) : custom.valueAsNumber });
  const draft = createDraft<{ ticks: number }>({
    read,
    fill({ ticks = 0 }) {
      // 3 selects the preset "3", while 7 selects "custom" and shows the number field. Setting a
      // value from code fires no change event, hence the call of showCustom below.
      choice.value = ticks > largestPreset ? 'custom' : String(ticks);
      custom.value = String(ticks);
      showCustom();
    },
  });

  /** Takes over what is stored: at the start, and when any window has changed it. */
  function adopt(ticks: unknown): void {
    // Anything that isn't an offset, such as undefined, leaves the former one in force.
    if (!isOffset(ticks)) return;
    savedBreakEvenTicks = ticks;
    for (const id of buttons) $(id)?.replaceChildren(breakEvenLabel(ticks));
    if (dialog.open) draft.follow({ ticks });
    changed();
  }

  async function save(): Promise<string | undefined> {
    const { ticks: breakEvenTicks } = read();
    if (!isOffset(breakEvenTicks)) return 'Saisis un nombre entier positif ou nul de ticks.';
    if (!draft.changes({ ticks: savedBreakEvenTicks })) return changedMeanwhile;
    try {
      await area.set({ breakEvenTicks });
    } catch {
      return 'Impossible d’enregistrer le réglage B/E.';
    }
    // Closed before adopt, which would otherwise pass the new value to a draft that is finished.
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
  $('break-even-form')!.addEventListener('submit', async event => {
    event.preventDefault();
    if (saveButton.disabled) return;
    saveButton.disabled = true;
    // A save without an error gives undefined, which empties the line of an earlier message.
    status.textContent = (await save()) ?? '';
    saveButton.disabled = false;
  });

  return { ticks: () => savedBreakEvenTicks, adopt };
}
