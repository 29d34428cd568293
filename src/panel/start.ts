import { guard } from '../shell/guard';
import { $ } from '../shell/lookup';
import { zirivezSessionKey } from '../trading/zirivez-session';
import { createPanel } from './create';
import type { Panel } from './panel';
import { startProviderProbe } from './provider-probe';
import { wireMarket } from './wire-market';
import { wireSession } from './wire-session';

declare module './panel' {
  interface Panel {
    /** Asks the main window for the table that this window shows. */
    startDetachedTable?(): void;
  }
}

/** Every feature area of the panel, in the order in which they are built. */
const wires: Record<string, (panel: Panel) => void> = {
  market: wireMarket,
  session: wireSession,
};

function showVersion({ mode }: Panel): void {
  document.title = mode.windowTitle;
  const label = $('program-version');
  if (!mode.version || !label) return;
  label.textContent = `v${mode.version}`;
  label.hidden = false;
}

/** Builds the panel, brings back the trader's settings and connects. Ends when the first connection is under way. */
export async function startPanel(): Promise<void> {
  const panel = createPanel();
  showVersion(panel);
  for (const [name, wire] of Object.entries(wires)) guard(name, () => wire(panel));

  const [stored, sessions] = await Promise.all([
    guard('settings', panel.settings.restore),
    guard('session', () => panel.session.get(zirivezSessionKey)),
  ]);
  $('market')!.hidden = false;
  $('connected-tools')!.hidden = Boolean(panel.mode.detached);
  panel.zirivez?.syncZirivezConnectionControls();
  panel.zirivez?.followSession();
  panel.scheduleRender();
  panel.scheduleChartRender();
  if (panel.mode.detached) return panel.startDetachedTable?.();
  await panel.zirivez?.firstConnection(sessions?.[zirivezSessionKey], stored?.savedLogin);
  startProviderProbe(panel);
}
