import { $ } from '../../shell/lookup';

/** The dialog that tells how to open the workstation from the desktop. */
export function setupDesktopShortcut(): void {
  const opener = $('open-desktop-shortcut')!;
  const target = $<HTMLInputElement>('desktop-shortcut-target')!;
  target.value = `--app="${new URL('?plein-ecran', location.href)}"`;
  target.addEventListener('focus', () => target.select());
  opener.hidden = false;
  opener.addEventListener('click', () => $<HTMLDialogElement>('desktop-shortcut-dialog')!.showModal());
}
