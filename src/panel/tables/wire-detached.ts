import { overlayKinds } from '../../chart/controls/overlay-kinds';
import { reveal } from '../../shell/layout/reveal';
import { $ } from '../../shell/lookup';
import type { DetachedTable } from '../../shell/mode';
import { openTableWindow } from '../../shell/windows/panel-windows';
import { createDetachedTables } from '../../tables-alerts/detached/detached-tables';
import { createTableChannel, type DetachedView } from '../../tables-alerts/detached/table-channel';
import type { Panel } from '../panel';

declare module '../panel' {
  interface Panel {
    /** The tables that can stand in a window of their own; a feature adds its own one. */
    detachedViews?: Map<DetachedTable, DetachedView>;
    /** Opens a table in a window of its own; `choices` go with its address. */
    detachTable?(view: DetachedTable, choices?: Record<string, string>): Promise<void>;
  }
}

/** The buttons that open a table, with the heading to which the last three lead on Android. */
const buttons: readonly [id: string, view: DetachedTable, heading?: string][] = [
  ['detach-candles', 'bougies'],
  ['detach-averages', 'moyennes'],
  ['detach-alert-log', 'journal'],
  ['chart-open-averages', 'moyennes', 'averages-title'],
  ['chart-open-candles', 'bougies', 'market-title'],
  ['chart-open-alerts', 'journal', 'alert-log-title'],
];

/** Connects the tables that stand in windows of their own: in the main window the answers, in theirs the questions. */
export function wireDetached(panel: Panel): void {
  const { mode, tables } = panel;
  const { detached } = mode;
  const rows = tables?.rows ?? [];
  const own = createDetachedTables({
    rows,
    drawAll: () => panel.drawAllUnits?.(),
    alerts: () => panel.alertLog,
    replaying: () => panel.replayMarket !== undefined,
  });
  const views = new Map(Object.entries(own) as [DetachedTable, DetachedView][]);
  panel.detachedViews = views;

  const channel = createTableChannel({
    detached,
    syncId: mode.syncId,
    views,
    market: panel.displayMarket,
    status: panel.status,
    changeOverlay({ key, kind, checked }) {
      const known = overlayKinds.find(name => name === kind);
      if (known) rows.find(({ frame }) => frame.key === key)?.overlays.choose(known, checked);
    },
  });

  if (detached) {
    for (const { frame, overlays } of rows)
      overlays.onChoice((kind, checked) => channel.sendOverlayChange({ key: frame.key, kind, checked }));
    panel.startDetachedTable = () => {
      views.get(detached)?.start?.();
      channel.requestTable();
      panel.ticks.add(1000, 10, 'detached table', channel.requestTable);
    };
  }

  panel.detachTable = async (view, choices) => {
    try {
      await openTableWindow(view, mode.syncId ?? '', choices);
    } catch {
      panel.status('Impossible d’ouvrir la fenêtre du tableau.', 'warn');
    }
  };
  for (const [id, view, heading] of buttons) {
    const button = $<HTMLButtonElement>(id)!;
    button.hidden = detached !== undefined || (mode.android && !heading);
    button.addEventListener('click', async () => {
      if (mode.android) {
        if (view === 'bougies') tables?.showSessionMode(false);
        reveal($(heading!)!);
        $(heading!)!.scrollIntoView({ block: 'start' });
        return;
      }
      button.disabled = true;
      await panel.detachTable?.(view);
      button.disabled = false;
    });
  }
}
