import { createChartViewport } from '../../chart/expanded/viewport';
import { $ } from '../../shell/lookup';
import { openFullWindow } from '../../shell/windows/panel-windows';
import { escapeOrder } from '../keys';
import type { Panel } from '../panel';

/** Connects the full-screen modes of the chart and the window that fills the screen. */
export function wireViewport(panel: Panel): void {
  const { android, detached, fullWindow } = panel.mode;
  document.documentElement.toggleAttribute('data-chart-full-window', fullWindow);
  $('expand')!.hidden = android || fullWindow || Boolean(detached);
  connectExpand(panel);
  if (detached) return;

  const { leaveSurface, leaveViewport } = createChartViewport({
    surfaceChanged: surface => panel.trading?.ladder.mountOrderBook(surface),
    layoutChanged() {
      panel.closeChartJournal?.();
      panel.trading?.accounts.syncTradingAccountControls();
      panel.scheduleChartRender();
    },
  });
  panel.keys.escape(escapeOrder.surface, 'chart alone', leaveSurface);
  panel.keys.escape(escapeOrder.viewport, 'chart area', leaveViewport);
}

/** Lets the panel move into a window that fills the screen. This window goes unless something would be lost with it. */
export function connectExpand(panel: Panel): void {
  const expand = $<HTMLButtonElement>('expand')!;
  expand.addEventListener('click', async () => {
    expand.disabled = true;
    try {
      await openFullWindow();
      const reason = reasonToStay(panel);
      if (reason) panel.status(`Cette fenêtre reste ouverte : ${reason}`, 'warn');
      else window.close();
    } catch {
      panel.status('Impossible d’ouvrir la fenêtre plein écran.', 'warn');
    }
    expand.disabled = false;
  });
}

/** What the trader would lose with this window, in words for the status line. */
function reasonToStay(panel: Panel): string | undefined {
  if (panel.trading?.zirivez.hasLocalTargets()) return 'elle surveille tes TP/SL locaux.';
  if (panel.trading?.accounts.unwatched('window').length) return 'elle surveille ta position ouverte.';
  if (panel.trading?.desk.hasStagedOrder() || panel.trading?.chartOrders.hasDraft())
    return 'un ordre y attend ta confirmation.';
  return panel.replayMarket && 'le replay s’arrêterait avec elle.';
}
