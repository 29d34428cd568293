import { frameDialogs } from '../shell/layout/dialog-frame';
import { createDrawer, type DrawerState } from '../shell/layout/drawer';
import { createMenus } from '../shell/layout/menus';
import { showWholeTexts } from '../shell/layout/whole-text';
import { withFields } from '../shell/values/changes';
import { escapeOrder } from './keys';
import type { Panel } from './panel';

/** Connects the page's menus, its dialogs and the tabs under the chart. */
export function wireLayout({ mode, keys, settings, scheduleChartRender }: Panel): void {
  frameDialogs(document);
  showWholeTexts(document);
  if (mode.detached) document.querySelector('[data-terminal]')?.removeAttribute('data-terminal');
  if (mode.detached || mode.android) return;

  keys.escape(escapeOrder.menu, 'menu', createMenus(document).close);
  // Each window keeps its own drawer while it is open: the next one begins with what was chosen last.
  const drawer = createDrawer(document, change => {
    settings.save({ drawer: withFields(change) });
    scheduleChartRender();
  });
  // The window that was opened for the chart gives it everything.
  if (mode.fullWindow) return;
  settings.add({
    name: 'drawer',
    keys: ['drawer'],
    restore(stored) {
      const { tab, tall } = (stored.drawer ?? {}) as Partial<DrawerState>;
      drawer.show({ tab: typeof tab === 'string' ? tab : null, tall: tall === true });
    },
  });
}
