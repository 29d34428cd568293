import type { AndroidLayer } from '../shell/android/install';

/**
 * Names the user of this installation: what the device stores is found under this text, so another text is another,
 * empty workspace.
 */
export const workspaceUser = 'trader@quorvantelis.example';

/** Loads and starts what a page shows, by the name that the page's root gives it. */
export type WorkspaceOpeners = Record<string, () => Promise<unknown>>;

const openers: WorkspaceOpeners = {
  async panel() {
    // The panel must find its elements where the phone has them.
    await import('../shell/android/android-mobile');
    const { startPanel } = await import('../panel/start');
    await startPanel();
  },
  async nasdaq() {
    const { openNasdaqWindow } = await import('../nasdaq100/window');
    openNasdaqWindow();
  },
};

/** Opens the workspace of a page inside the Android app; whatever goes wrong leaves one sentence in its place. */
export async function openWorkspace(
  page: Document,
  layer: AndroidLayer | undefined,
  workspaces = openers,
): Promise<void> {
  const startup = page.getElementById('platform-startup')!;
  const workspace = page.querySelector<HTMLElement>('[data-platform-workspace]')!;
  const show = (text: string) => {
    startup.textContent = text;
    startup.hidden = !text;
    workspace.hidden = Boolean(text);
  };
  try {
    if (!layer) throw new Error('Application Android requise.');
    show('');
    await layer.scopeWorkspace(workspaceUser);
    await workspaces[page.documentElement.dataset.platformView ?? '']();
    layer.ready();
  } catch {
    show('Impossible d’ouvrir Quorvantelis sur cet appareil.');
  }
}
