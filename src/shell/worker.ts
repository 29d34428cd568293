import { resumeAfterUpdate } from './windows/reload';

/** The part of the extension host that only its background worker uses. */
interface SidePanelHost {
  sidePanel: { setPanelBehavior(behavior: { openPanelOnActionClick: boolean }): Promise<void> };
}

const { sidePanel } = (globalThis as unknown as { chrome: SidePanelHost }).chrome;

// Without this the toolbar button does nothing.
sidePanel
  .setPanelBehavior({ openPanelOnActionClick: true })
  .catch(error => console.error('side panel:', error));

resumeAfterUpdate().catch(error => console.error('resume after update:', error));
