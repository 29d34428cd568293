import { guard } from '../../../shell/guard';

/** A statistics dialog whose code has been loaded. */
export interface StatsView {
  opened(): void;
  render(force?: boolean): void;
}

/** Lets a button open a dialog, whose code is loaded at the first press. Returns what redraws it while it is open. */
export function openStatsFrom(
  button: HTMLElement,
  dialog: HTMLDialogElement,
  load: () => Promise<() => StatsView>,
): StatsView['render'] {
  let view: StatsView | undefined;
  button.addEventListener('click', () =>
    guard(dialog.id, async () => {
      const setup = await load();
      if (dialog.open) return;
      view ??= setup();
      dialog.showModal();
      view.opened();
    }),
  );
  return force => {
    if (dialog.open) view?.render(force);
  };
}
