import type { StorageArea } from '../../shell/host';
import { $ } from '../../shell/lookup';

const buttons = [
  'replay-break-even',
  'chart-zirivez-break-even',
  'dom-replay-break-even',
  'dom-zirivez-break-even',
  'ibkr-chart-break-even',
  'dom-ibkr-break-even',
];
const largestPreset = 4;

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

  function adopt(ticks: unknown): void {
    if (!isOffset(ticks)) return;
    savedBreakEvenTicks = ticks;
    for (const id of buttons) $(id)?.replaceChildren(breakEvenLabel(ticks));
    changed();
  }

  function showCustom(): void {
    custom.disabled = choice.value !== 'custom';
    $('break-even-custom-field')!.hidden = custom.disabled;
  }

  async function save(): Promise<string | undefined> {
    const breakEvenTicks = custom.disabled ? Number(choice.value) : custom.valueAsNumber;
    if (!isOffset(breakEvenTicks)) return 'Saisis un nombre entier positif ou nul de ticks.';
    try {
      await area.set({ breakEvenTicks });
    } catch {
      return 'Impossible d’enregistrer le réglage B/E.';
    }
    adopt(breakEvenTicks);
    dialog.close();
  }

  function open(): void {
    choice.value = savedBreakEvenTicks > largestPreset ? 'custom' : String(savedBreakEvenTicks);
    custom.value = String(savedBreakEvenTicks);
    status.textContent = '';
    showCustom();
    dialog.showModal();
  }

  $('open-break-even-settings')!.addEventListener('click', open);
  choice.addEventListener('change', showCustom);
  $('close-break-even')!.addEventListener('click', () => dialog.close());
  $('break-even-form')!.addEventListener('submit', async event => {
    event.preventDefault();
    if (saveButton.disabled) return;
    saveButton.disabled = true;
    status.textContent = (await save()) ?? '';
    saveButton.disabled = false;
  });

  return { ticks: () => savedBreakEvenTicks, restore: adopt };
}
