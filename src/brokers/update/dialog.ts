/*
 * Wires the update dialog to the updater, which does the work and reports back through `draw`. A
 * click on the opener or on retry leads to `update`, which opens the dialog and starts the
 * automatic update. Receipts handed to `saveReceipt` are shown and stored by the closure from
 * `setupReceipt`, which also brings back an earlier one at setup. The elements must be in the page
 * before setup runs, as lookups are asserted to succeed.
 */
import { originPatterns } from '../../shell/endpoints';
import { host, type StorageArea } from '../../shell/host';
import { $ } from '../../shell/lookup';
import { askFor, isAllowed } from '../../shell/net/permission';
import { paintText } from '../../shell/paint';
import { reloadQuorvantelis } from '../../shell/windows/reload';
import { nativeRelayMessage } from '../connector';
import { releaseSiteOrigin } from './release-site';
import { findRecentQuorvantelisDownload, type Receipt, readReceipt, receiptKey } from './saved-file';
import { createUpdater, type UpdateAccess, type UpdaterNeeds, type UpdateState } from './updater';

const part = <Kind extends HTMLElement = HTMLButtonElement>(name: string) =>
  $<Kind>(`extension-update-${name}`)!;

/** One question for both rights; the site alone, if it was granted before, is enough to say "à jour". */
function requestAccess(): UpdateAccess {
  const origins = originPatterns('releases');
  // Started before the check below has answered: browsers tie permission prompts to a user
  // gesture, which waiting first could use up. A failed request counts as a refusal.
  const both = askFor({ origins, permissions: ['downloads'] }, 'refused').catch(() => false);
  const known = isAllowed({ origins }, 'refused').catch(() => false);
  // With the site already granted, `site` resolves without waiting for the prompt; otherwise it
  // takes the prompt's answer.
  return { site: known.then(allowed => allowed || both), downloads: both };
}

/** The block that tells where the last ZIP lies. Gives back what shows and stores another receipt. */
function setupReceipt(local: StorageArea, version: string): (value: unknown) => void {
  let shown: Receipt | undefined;

  function show(receipt: Receipt | undefined): void {
    if (!receipt) return;
    shown = receipt;
    // Without a desktop copy both paths are equal, which hides the desktop block below.
    const { path, desktopCopy = path, downloadId } = receipt;
    part('path').textContent = path;
    part('desktop-path').textContent = desktopCopy;
    part('desktop').hidden = desktopCopy === path;
    // Compared with `undefined` because 0 is a valid download id.
    part('show').hidden = downloadId === undefined;
    part('receipt-status').textContent = '';
    part('receipt').hidden = false;
    $('open-last-release')!.hidden = false;
  }

  function save(value: unknown): void {
    const receipt = readReceipt(value);
    show(receipt);
    // A failed write is ignored; the receipt stays visible in this page.
    if (receipt) local.set({ [receiptKey]: receipt }).catch(() => {});
  }

  async function restore(): Promise<void> {
    const stored = readReceipt((await local.get(receiptKey))[receiptKey]);
    const found = stored || shown ? undefined : await findRecentQuorvantelisDownload(version);
    // An update may have saved a newer receipt during the awaits above; the older one must not
    // replace it.
    if (shown) return;
    show(stored);
    save(found);
  }

  part('show').addEventListener('click', async () => {
    part('receipt-status').textContent = '';
    try {
      await host().downloads!.show(shown!.downloadId!);
    } catch {
      part('receipt-status').textContent =
        'Tu peux ouvrir l’emplacement indiqué ci-dessus dans l’Explorateur de fichiers.';
    }
  });
  restore().catch(() => {});
  return save;
}

/** The dialog "Mise à jour de Quorvantelis". */
export function setupExtensionUpdate({
  version,
  local,
  mayLeave,
}: Pick<UpdaterNeeds, 'version' | 'mayLeave'> & { local: StorageArea }): void {
  const dialog = part<HTMLDialogElement>('dialog');
  const manual = part<HTMLDetailsElement>('manual');
  let lacked: UpdateState['lacks'];

  function draw({ pending, installed, status, lacks }: UpdateState): void {
    paintText(part('status'), status);
    for (const name of ['install', 'copy', 'retry', 'reload']) part(name).disabled = pending;
    part('retry').hidden = pending || Boolean(installed);
    part('reload').hidden = !installed;
    part('sign-in').hidden = lacks !== 'sign-in';
    // Opens the manual steps only when the lack first appears, so later draws leave them as the
    // trader set them.
    if (lacks === 'connector' && lacks !== lacked) manual.open = true;
    lacked = lacks;
  }

  const updater = createUpdater({
    version,
    install: nativeRelayMessage,
    reload: installed => reloadQuorvantelis(installed, location.search),
    requestAccess,
    mayLeave,
    // Read at each call, so a late change of the checkbox still counts.
    copiesToDesktop: () => part<HTMLInputElement>('copy').checked,
    saveReceipt: setupReceipt(local, version),
    changed: draw,
  });

  function open(): void {
    // Retry comes here with the dialog already open.
    if (!dialog.open) dialog.showModal();
  }

  function update(): void {
    open();
    manual.open = false;
    void updater.automaticUpdate();
  }

  part('version').textContent = `Quorvantelis v${version} · Version chargée dans Chrome`;
  for (const link of dialog.querySelectorAll('a')) link.href = `${releaseSiteOrigin()}/updates/`;
  const opener = $('open-extension-update')!;
  opener.hidden = false;
  opener.addEventListener('click', update);
  $('open-last-release')!.addEventListener('click', open);
  part('retry').addEventListener('click', update);
  // Handed over detached from `updater`, so these methods must not depend on `this`.
  part('install').addEventListener('click', updater.installByHand);
  part('reload').addEventListener('click', updater.reload);
}
