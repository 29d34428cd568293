import { connectCatalogueControls } from '../../calendar-macro/fxmacro/key/catalogue-controls';
import { createFxMacroKey } from '../../calendar-macro/fxmacro/key/key';
import { setupKeyDialog } from '../../calendar-macro/fxmacro/key/key-dialog';
import { drawReceived } from '../../calendar-macro/fxmacro/key/received-list';
import { createFxMacroCalendar } from '../../calendar-macro/fxmacro/live/calendar-source';
import {
  createFxMacroConnection,
  type FxMacroConnection,
} from '../../calendar-macro/fxmacro/live/connection';
import { recentReleases } from '../../calendar-macro/fxmacro/live/recent-releases';
import {
  createMacroLoads,
  defaultMacroSettings,
  type MacroLoads,
} from '../../calendar-macro/fxmacro/series/macro-loads';
import { createFxMacroSource, type FxMacroSource } from '../../calendar-macro/fxmacro/series/macro-source';
import { guard } from '../../shell/guard';
import { bulkArea } from '../../shell/storage/bulk-area';
import { after } from '../../shell/worker-clock';
import { passOrder } from '../../tables-alerts/panel-pass';
import type { Panel } from '../panel';

declare module '../panel' {
  interface Panel {
    /** The live publications: the economic calendar's first source and macro news. */
    fxMacroConnection?: FxMacroConnection;
    /** The published macro series with what was expected of them. */
    fxMacroSource?: FxMacroSource;
    /** Brings the macro series up to date. */
    fxMacroLoads?: MacroLoads;
  }
}

/** Connects the FXMacroData sources with the economic calendar and the trader's key. */
export function wireFxMacro(panel: Panel): void {
  // A detached table shows what its main window sends.
  if (panel.mode.detached) return;
  const source = createFxMacroSource(bulkArea(panel.local));
  const key = createFxMacroKey(panel.local, () => dialog.showRemembered());
  const settings = () => panel.macroChoice?.read() ?? defaultMacroSettings;
  const isReplay = () => Boolean(panel.replayMarket);
  const loads = createMacroLoads({
    source,
    credential: key.read,
    settings,
    isReplay,
    onStatus(message) {
      dialog.showLoad(message);
      catalogue.showLoad(message);
    },
    onBusy: busy => catalogue.showBusy(busy),
    onLoaded() {
      dialog.showReceived();
      guard('macro tab', () => panel.redrawMacroTab?.());
      guard('global tab', () => panel.redrawGlobalTab?.());
      panel.scheduleRender();
    },
  });
  const connection = createFxMacroConnection({
    calendar: createFxMacroCalendar(bulkArea(panel.local)),
    credential: key.read,
    onChange: syncFxMacroPublications,
    onStatus(message) {
      dialog.showStream(message);
      panel.newsTerminal?.update();
    },
  });
  const dialog = setupKeyDialog({
    key,
    loads,
    onKeyChange: () => void reconnect(),
    drawReceived: () => drawReceived(source.read(), settings().countries, panel.replayMarket?.replayTime),
  });
  const catalogue = connectCatalogueControls({
    source,
    loads,
    isReplay,
    loadByClick: dialog.loadByClick,
    chooseCatalogue: () =>
      panel.macroChoice?.change({ fullCatalogue: true, countries: ['US', ...settings().countries] }),
  });
  panel.fxMacroConnection = connection;
  panel.fxMacroSource = source;
  panel.fxMacroLoads = loads;
  panel.preferredEvents = connection;
  panel.providerConnections?.set('fxMacroData', { open: dialog.open });

  /** Brings the macro series up to date once the live connection stands. */
  async function follow(connecting: ReturnType<FxMacroConnection['connect']>): Promise<void> {
    const result = await connecting.catch(() => undefined);
    if (result && !result.failed && !panel.replayMarket) await loads.load({ background: true });
  }

  /** Connects with the key as it is now. What the calendar was told with the one before holds no longer. */
  async function reconnect(): Promise<void> {
    const connecting = connection.connect();
    await connecting.catch(() => {});
    panel.economicCalendar?.setPreferredSource(undefined);
    panel.economicCalendar?.setPreferredSource(connection);
    await follow(connecting);
  }

  let released = '';
  let forgetReload = () => {};
  function syncFxMacroPublications(): void {
    guard('calendar', () => panel.economicCalendar?.syncPreferredSource());
    guard('news', () => panel.news?.sourcesChanged());
    panel.scheduleRender();
    panel.scheduleChartRender();
    const recent = panel.replayMarket ? undefined : recentReleases(connection.readEvents(), Date.now());
    if (!recent || recent.signature === released) return;
    released = recent.signature;
    forgetReload();
    // The values of publications that come together arrive before the history behind them is asked for.
    const request = { force: true, changedIndicators: recent.indicators, background: true };
    forgetReload = after(2000, () => void loads.load(request));
  }

  let isStarted = false;
  panel.ticks.add(1000, 70, 'FXMacroData', () => {
    connection.tick();
    if (isStarted) return;
    // Only now: the first candle comes before all else.
    isStarted = true;
    void follow(connection.refresh());
    void guard('macro series', () => source.restore().then(catalogue.showSaved));
  });
  panel.pass?.add(passOrder.news, 'FXMacroData', () => {
    connection.setEnabled(!isReplay());
    catalogue.showButtons();
  });
  panel.onPageHide('FXMacroData', () => {
    connection.disconnect();
    loads.stop();
  });
}
