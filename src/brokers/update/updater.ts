import { failureOf, RelayError } from '../../feeds/relays/relay-error';
import { compareVersions } from '../../feeds/relays/relay-versions';
import { withLock } from '../../shell/locks';
import { messageOf } from '../../shell/net/failures';
import { after } from '../../shell/worker-clock';
import type { ConnectorMessage, ConnectorReply } from '../connector';
import {
  interrupted,
  isReleaseVersion,
  ReleaseDownloadError,
  type ReleaseManifest,
  readReleaseArchive,
  readReleaseManifest,
} from './release-site';
import { downloadsArea, type Receipt, saveRelease, validVersion } from './saved-file';

/** What the trader must do when the connector can't install. */
const bootstrapMessage =
  'Une mise à niveau du connecteur Windows est nécessaire. Extrais le ZIP et lance une fois Mettre-a-jour-Quorvantelis.cmd.';

/** What is said of a connector that is missing, too old, or bound to another copy of the system. */
const signs = [
  'action native non autorisée',
  'action inconnue',
  'unknown action',
  'not allowed',
  'host not found',
  'cette copie Quorvantelis est introuvable',
  'installation locale compatible',
  'dossier Quorvantelis associé est introuvable ou a changé',
  'dossier associé au connecteur ne correspond pas à la copie enregistrée',
];

/** Whether a failure means that the connector must be installed or upgraded. */
function needsConnector(error: unknown): boolean {
  const message = messageOf(error).toLowerCase();
  return failureOf(error).setupRequired === true || signs.some(sign => message.includes(sign.toLowerCase()));
}

/** How the update stands in this window. */
export interface UpdateState {
  /** An operation runs. */
  pending: boolean;
  /** The version that this window installed and that waits for its reload. */
  installed?: string;
  status: string;
  /** What the last automatic update lacked. */
  lacks?: 'sign-in' | 'connector';
}

/** What the trader has allowed; each is known once he has answered, or at once where he had before. */
export interface UpdateAccess {
  site: Promise<boolean>;
  downloads: Promise<boolean>;
}

/** What the update needs. */
export interface UpdaterNeeds {
  /** The running version. */
  version: string;
  install(request: ConnectorMessage): Promise<ConnectorReply>;
  reload(version: string): Promise<void>;
  /** Asks the browser; called inside the trader's click. */
  requestAccess(): UpdateAccess;
  /** A reload ends every local stop and loss limit: false when the trader wants to keep them. */
  mayLeave(): Promise<boolean>;
  copiesToDesktop(): boolean;
  saveReceipt(receipt: object): void;
  changed(state: UpdateState): void;
}

const lockName = 'quorvantelis-extension-update';
const slowAfter = 45_000;

/** Two windows must never write into the extension's folder at once. */
const alone = (run: () => Promise<void>) =>
  withLock(lockName, run, {
    whenTaken() {
      throw new Error('Une mise à jour est déjà en cours dans une autre fenêtre Quorvantelis.');
    },
  });

function installedStatus({ version, desktopCopy, desktopError }: ConnectorReply): string {
  const failed = desktopError ? ' Windows n’a pas pu copier le ZIP sur le Bureau.' : '';
  return `Version v${version} installée.${desktopCopy ? ' Le ZIP est sur le Bureau.' : failed}`;
}

/** The operations of the update dialog, one at a time. */
export function createUpdater(needs: UpdaterNeeds) {
  const { version, install, mayLeave, saveReceipt } = needs;
  let state: UpdateState = { pending: false, status: '' };

  function change(news: Partial<UpdateState>): void {
    state = { ...state, ...news };
    needs.changed(state);
  }
  const say = (status: string) => change({ status });
  const common = () => ({ currentVersion: version, ...(needs.copiesToDesktop() && { copyToDesktop: true }) });

  async function operate(start: Partial<UpdateState>, run: () => Promise<void>): Promise<void> {
    if (state.pending) return;
    change({ ...start, pending: true });
    await run().finally(() => change({ pending: false }));
  }

  async function restart(installed: string, preface = ''): Promise<void> {
    const waiting = `La v${installed} est installée. Utilise Recharger Quorvantelis pour l’ouvrir.`;
    change({ installed, status: preface || waiting });
    if (!(await mayLeave())) return say(waiting);
    say(`${preface} Redémarrage de Quorvantelis…`.trim());
    await needs.reload(installed).catch(() => say(waiting));
  }

  /** Saves a release, but only once all of it has matched the manifest. */
  async function downloadQuorvantelisRelease(manifest: ReleaseManifest): Promise<Receipt> {
    const { version: newest } = manifest;
    try {
      // Fails before the long download rather than after it.
      downloadsArea();
      say(`Téléchargement de Quorvantelis v${newest}…`);
      return await saveRelease(await readReleaseArchive(manifest, say), newest);
    } catch (error) {
      throw error instanceof ReleaseDownloadError ? error : interrupted();
    }
  }

  async function upgrade(access: UpdateAccess): Promise<void> {
    if (!isReleaseVersion(version)) throw new Error('Version Quorvantelis chargée invalide.');
    if (!(await access.site))
      throw new Error('Autorise l’accès à Quorvantelis Web dans Chrome pour vérifier la mise à jour.');
    const manifest = await readReleaseManifest();
    const lead = compareVersions(manifest.version, version);
    if (lead === 0) return say(`Quorvantelis v${version} est à jour.`);
    if (lead < 0)
      return say(`Quorvantelis v${version} est plus récente que la v${manifest.version} proposée.`);
    if (!(await access.downloads))
      throw new Error('Autorise les téléchargements dans Chrome pour lancer la mise à jour.');

    say('Vérification du connecteur Windows…');
    const action = 'auto-extension-update';
    const able = await install({ action, mode: 'check', currentVersion: version });
    if (able.automatic !== true || able.sha256 !== true)
      throw new RelayError(bootstrapMessage, { setupRequired: true });

    const saved = await downloadQuorvantelisRelease(manifest);
    saveReceipt(saved);
    if (!(await mayLeave())) return say(`Installation de la v${saved.version} reportée.`);
    say(`Installation de la v${saved.version}…`);
    const reply = await install({
      action,
      mode: 'install',
      ...common(),
      releaseVersion: saved.version,
      downloadedPath: saved.path,
      downloadBytes: manifest.bytes,
      downloadSha256: manifest.sha256,
    });
    if (reply.installed !== true || reply.version !== saved.version)
      throw new Error('Windows n’a pas confirmé la version téléchargée.');
    if (reply.desktopCopy) saveReceipt({ ...saved, desktopCopy: reply.desktopCopy });
    await restart(saved.version, installedStatus(reply));
  }

  function upgradeFailed(error: unknown): void {
    if (error instanceof ReleaseDownloadError && error.signInRequired)
      change({ lacks: 'sign-in', status: 'Connecte-toi à Quorvantelis Web, puis réessaie la mise à jour.' });
    else if (needsConnector(error)) change({ lacks: 'connector', status: bootstrapMessage });
    else say(messageOf(error, 'La mise à jour automatique est interrompue.'));
  }

  async function installChosen(): Promise<void> {
    const cancelled = state.installed
      ? `Choix annulé. La v${state.installed} est prête à être rechargée.`
      : 'Installation annulée.';
    if (!(await mayLeave())) return say(cancelled);
    say('Choisis le ZIP dans la fenêtre Windows, puis confirme la version et le dossier.');
    const answered = after(slowAfter, () =>
      say('Windows attend peut-être ta réponse. Vérifie les fenêtres ouvertes.'),
    );
    const reply = await install({ action: 'install-extension-update', ...common() }).finally(answered);
    if (reply.cancelled) return say(cancelled);
    const { version: chosen, selectedZip, desktopCopy } = reply;
    if (reply.installed !== true || !validVersion(chosen) || compareVersions(chosen, version) < 0)
      throw new Error('Windows n’a pas confirmé la version installée.');
    saveReceipt({ version: chosen, path: selectedZip || desktopCopy, desktopCopy });
    if (chosen !== version || reply.changed === true) return restart(chosen, installedStatus(reply));
    change({ installed: undefined, status: `La version v${version} est déjà installée et chargée.` });
  }

  function installFailed(error: unknown): void {
    const cause = needsConnector(error)
      ? bootstrapMessage
      : `Installation interrompue. ${messageOf(error, 'Windows n’a pas renvoyé de résultat.')}`;
    say(state.installed ? `${cause} La v${state.installed} attend toujours son rechargement.` : cause);
  }

  return {
    /** Looks for a newer release, downloads, installs and loads it. */
    async automaticUpdate(): Promise<void> {
      if (state.installed) return;
      await operate({ lacks: undefined, status: 'Vérification de la mise à jour…' }, () => {
        const access = needs.requestAccess();
        return alone(() => upgrade(access)).catch(upgradeFailed);
      });
    },
    /** Installs a ZIP that the trader picks in a window of the connector. */
    installByHand: () => operate({}, () => alone(installChosen).catch(installFailed)),
    /** Loads the version that waits. */
    async reload(): Promise<void> {
      const { installed } = state;
      if (installed) await operate({}, () => restart(installed));
    },
  };
}
