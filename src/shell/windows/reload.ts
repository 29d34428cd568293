import { host } from '../host';
import { fieldsOf } from '../values/records';

const resumeKey = 'quorvantelisResumeAfterUpdate';
/** A record older than this many ms is of a reload that never came. */
const resumeWithin = 120_000;

/** Reloads the whole extension into an installed version, after writing down where the panel stood. */
export async function reloadQuorvantelis(version: string, search: string): Promise<void> {
  const { storage, runtime, windows, tabs } = host();
  if (!runtime?.reload) throw new Error('Rechargement indisponible.');
  const [current, tab] = await Promise.all([
    windows?.getCurrent?.({ windowTypes: ['normal', 'popup', 'app'] }).catch(() => undefined),
    tabs?.getCurrent?.().catch(() => undefined),
  ]);
  const full = new URLSearchParams(search).has('plein-ecran');
  await storage.local.set({
    [resumeKey]: {
      version,
      time: Date.now(),
      full,
      popup: full || current?.type === 'popup' || current?.type === 'app',
      fullscreen: current?.state === 'fullscreen',
      windowId: tab?.windowId ?? current?.id,
      tabId: tab?.id,
    },
  });
  runtime.reload();
}

/** Opens the panel again, once: the reload closed it, and no position is watched without it. */
export async function resumeAfterUpdate(): Promise<void> {
  const { storage, runtime, windows } = host();
  const { version, time, fullscreen } = fieldsOf((await storage.local.get(resumeKey))[resumeKey]);
  if (!runtime || typeof time !== 'number') return;
  await storage.local.remove(resumeKey);
  if (version !== runtime.getManifest().version || Date.now() - time > resumeWithin) return;
  // A side panel opens only from a click, so the panel comes back in a window of its own.
  const url = runtime.getURL('panel.html?plein-ecran');
  await windows?.create({ url, type: 'popup', state: fullscreen ? 'fullscreen' : 'normal' });
}
