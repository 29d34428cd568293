/*
 * Builds the object that the wiring functions extend: page mode, storage areas, settings, keys,
 * ticks, status line and the render pass. Features are attached to it later, so its functions look
 * them up at the time of the call and do nothing while a feature is absent.
 */
import { silentAlerts } from '../feeds/alert-sink';
import { isAndroid } from '../shell/android';
import { guard } from '../shell/guard';
import { host } from '../shell/host';
import { $ } from '../shell/lookup';
import { readPageMode } from '../shell/mode';
import { createSettings } from '../shell/settings';
import { createKeys } from './keys';
import type { Panel } from './panel';
import { createPass } from './pass';
import { createStatusLine } from './status-line';
import { createTicks } from './ticks';

const passDelay = 250;

/** The panel of this window with nothing built into it yet. */
export function createPanel(): Panel {
  const { storage, runtime } = host();
  const mode = readPageMode({
    version: runtime?.getManifest().version,
    android: isAndroid,
    embedded: document.documentElement.dataset.embeddedZirivez !== undefined,
    params: new URLSearchParams(location.search),
    newId: () => crypto.randomUUID(),
  });
  const line = createStatusLine($('status')!);
  // These callbacks name `panel`, which is declared only below. They must not run before this
  // function has reached that declaration, or the access throws.
  const pass = createPass(
    () => guard('panel pass', () => panel.pass?.run()),
    passDelay,
    // A hidden page has no frames to spare, and its timers are slow.
    () => !document.hidden && guard('panel preparation', () => panel.pass?.prepareNext()),
  );
  const panel: Panel = {
    zirivezAccounts: [],
    selectedChartFeed: 'zirivez',
    preferredContract: 'MNQ',
    contracts: [],
    favoriteContracts: new Set(),
    mode,
    local: storage.local,
    session: storage.session,
    settings: createSettings(storage.local),
    ticks: createTicks(),
    keys: createKeys(),
    alerts: silentAlerts,
    journalReaders: {},
    // A running replay takes the place of the live market for whoever reads through this function;
    // `panel.market` itself stays the live one.
    displayMarket: () => panel.replayMarket ?? panel.market,
    scheduleRender: pass.request,
    renderNow: pass.runNow,
    scheduleChartRender: () => panel.chart?.scheduleChartRender(),
    status: line.say,
    reportStatus: line.report,
    // Each handler gets a guard of its own under its name, as the passes above do.
    onPageHide: (name, run) => addEventListener('pagehide', () => guard(name, run)),
  };
  return panel;
}
