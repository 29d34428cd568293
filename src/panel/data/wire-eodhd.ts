/*
 * Connects the EODHD service to the news, the calendar, the API dialog and the agenda. The service
 * reads what the news needs through callbacks, and each change it reports is passed on to the
 * features that show it. Corporate actions found by the access tests go into the agenda beside the
 * events of the WSH connection. A detached table gets none of this.
 */
import { onEodhdKeyChange } from '../../providers/eodhd/access';
import { createCorporateActions, type EodhdCorporateAction } from '../../providers/eodhd/corporate-actions';
import { setupEodhdData } from '../../providers/eodhd/market/dialog';
import { createEodhdMarketData } from '../../providers/eodhd/market/service';
import { setupOptionModes } from '../../providers/eodhd/options/modes';
import { setupWshConnection } from '../../providers/wsh/connection';
import type { Panel } from '../panel';

/** Connects EODHD's news, calendar, tests and stock options, and the corporate events of the agenda. */
export function wireEodhd(panel: Panel): void {
  if (panel.mode.detached) return;
  const { service, open } = wireMarketData(panel);
  const addActions = wireCorporateEvents(panel);
  const openStocks = setupOptionModes(panel.local);

  // The tests hand the corporate actions they find to `addActions`, which is how these reach the
  // agenda.
  const buildTests = async () =>
    (await import('../../providers/eodhd/access-tests/dialog')).setupEodhdDataTests(addActions);
  let tests: ReturnType<typeof buildTests> | undefined;
  async function openTests() {
    // The promise is kept, not the finished dialog, so a second click during the import waits for
    // the same dialog instead of building another.
    const dialog = await (tests ??= buildTests());
    dialog.open();
    return dialog;
  }

  panel.providerConnections?.set('eodhd', {
    state: () => (service.state().enabled ? service.state() : undefined),
    integrations: {
      test: openTests,
      market: open,
      options: openStocks,
      // The tests dialog opens first because its `say` shows the progress of the loading.
      async fundamentals() {
        const { say } = await openTests();
        await panel.loadFundamentals?.({ provider: 'eodhd', onProgress: ({ message }) => say(message) });
      },
    },
  });
}

function wireMarketData(panel: Panel) {
  const service = createEodhdMarketData({
    settings: panel.settings,
    needed: () => panel.news?.isWanted() ?? false,
    weights: () => panel.news?.weights(),
    companyScope: () => panel.news?.companyNewsScope('eodhd'),
    onChange,
  });
  const { draw, open } = setupEodhdData(service, () => panel.news?.showSource('EODHD'));

  // The service tells of every pass, up to two times a second: the others hear only of what is new.
  let told: unknown[] = [];
  function onChange(): void {
    draw();
    panel.refreshApiData?.();
    const now = [service.readEvents(), service.read(), service.readSentiment(), service.state().message];
    // Parts are compared by identity, so a reader must return the same object until its content
    // changes. If only the message differs, `isNew` is false, false, false, true: the calendar is
    // left alone, but the news and the panel are refreshed.
    const isNew = now.map((part, place) => part !== told[place]);
    // Stored before the calls below, so a change reported from within them is compared with this
    // state and not with the older one.
    told = now;
    if (isNew[0]) panel.economicCalendar?.syncPreferredSource();
    if (!isNew.includes(true)) return;
    panel.news?.sourcesChanged();
    panel.scheduleRender();
  }

  panel.supplementEvents = service;
  // The spread comes first so that `open` and `state` below replace the service's own members of
  // those names; the news sees a flatter state with `received` also given as `receivedAt`.
  panel.eodhdNews = {
    ...service,
    open,
    state() {
      const { enabled, message, settings, channels } = service.state();
      const news = { ...channels.news, receivedAt: channels.news.received };
      return { enabled, message, newsChosen: settings.news, intervalSeconds: settings.interval, news };
    },
  };
  onEodhdKeyChange(service.keyChanged);
  panel.onPageHide('EODHD', service.dispose);
  return { service, open };
}

function wireCorporateEvents(panel: Panel): (rows: EodhdCorporateAction[]) => void {
  const { local, mode } = panel;
  const changed = () => panel.marketCalendar?.refresh();
  const actions = createCorporateActions(local, changed);
  // The phone reaches no relay.
  const wsh = mode.android
    ? undefined
    : setupWshConnection({
        local,
        changed,
        importEarnings: (rows, start, end) => panel.earnings?.importWshEarnings(rows, start, end),
      });
  // Without the connection, as on Android, the agenda still shows the stored actions, and loading
  // does nothing.
  panel.agendaCorporate = {
    read: () => [...(wsh?.getCorporateEvents() ?? []), ...actions.entries()],
    load: (from, to) => wsh?.refreshWshCalendar(from, to),
  };
  return actions.add;
}
