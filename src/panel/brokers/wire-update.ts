import { setupDesktopShortcut } from '../../brokers/update/desktop-shortcut';
import { setupExtensionUpdate } from '../../brokers/update/dialog';
import type { Panel } from '../panel';
import { depart } from '../trading/depart';

/** Lets the trader install a new release from the main window of the desktop. */
export function wireUpdate(panel: Panel): void {
  const { showProviderLogins, version } = panel.mode;
  if (!showProviderLogins || !version) return;
  setupExtensionUpdate({
    version,
    local: panel.local,
    mayLeave: () =>
      new Promise(answer =>
        depart(
          panel,
          'update',
          () => answer(true),
          () => answer(false),
        ),
      ),
  });
  setupDesktopShortcut();
}
