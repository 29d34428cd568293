/*
 * Checks which alerts get through to the banner of the page, while each one is logged either way.
 * openPanel wires alerts and log over the real markup and an in-memory storage; delivers then
 * records one alert through panel.alerts.record and reads the log's total and the banner. The
 * order in openPanel matters: wireAlertLog needs the log that wireAlerts puts on the panel, and
 * the settings can be restored only once their entries are added.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { MarketState } from '../../feeds/types';
import { $ } from '../../shell/lookup';
import { createSettings } from '../../shell/settings';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { createReplayAlertLog } from '../../tables-alerts/alerts/alert-journal';
import alerts from '../../tables-alerts/alerts/dom.html?raw';
import publications from '../../tables-alerts/publications/dom.html?raw';
import type { Panel } from '../panel';
import { wireAlertLog, wireAlerts } from './wire-alerts';

beforeEach(() => {
  // Elements inside a template sit in an inert fragment, where a lookup in the document doesn't
  // find them, so the tags are stripped.
  document.body.innerHTML = (alerts + publications).replaceAll(/<\/?template[^>]*>/g, '');
});

async function openPanel(mode: object = {}, stored: Record<string, unknown> = {}): Promise<Panel> {
  const local = createMemoryArea(stored);
  const panel = {
    mode,
    local,
    settings: createSettings(local),
    ticks: { add: vi.fn() },
    displayMarket: () => undefined,
  } as unknown as Panel;
  wireAlerts(panel);
  wireAlertLog(panel);
  await panel.settings.restore();
  return panel;
}

const contract = { name: 'MNQH6' };
const live = { contract } as MarketState;
/**
 * A set replayTime is what marks a market as a replay, both in delivers and in the log's own
 * check.
 */
const replay = { contract, replayTime: 1, ...createReplayAlertLog() } as MarketState;

/** Whether an alert reached the page; it is logged in any case. */
function delivers(panel: Panel, state: MarketState, scope: string, name: string, type?: string): boolean {
  // A banner left from the previous case would count as a delivery of this one.
  panel.clearAlertFlash!();
  panel.replayMarket = state.replayTime === undefined ? undefined : state;
  const before = panel.alertLog!.shownAlerts().total;
  panel.alerts.record(state, scope, name, '1', 1, type);
  expect(panel.alertLog!.shownAlerts().total).toBe(before + 1);
  return !$('signal-flash')!.hidden;
}

test('each kind of alert has its own say on delivery', async () => {
  // Only RSI in the 1 min unit is chosen, so the same alert in 5 min is logged without a banner.
  // The replay exits need an explicit false, as a missing value ticks their box.
  const panel = await openPanel({}, { alertSelection: { '1 min': { RSI: true } }, replayExitAlerts: false });
  panel.targetAlertsEnabled = inReplay => !inReplay;
  const cases: [MarketState, scope: string, name: string, type: string | undefined, delivered: boolean][] = [
    [live, '1 min', 'RSI · Surachat', undefined, true],
    [live, '5 min', 'RSI · Surachat', undefined, false],
    [live, 'Personnalisée', 'Ma règle', 'Alerte personnalisée', true],
    [live, 'Publications', 'USD · CPI', 'Rappel de publication', true],
    [live, 'Nouvelles', 'La Fed', 'Nouvelle importante', false],
    [live, 'TP/SL', 'TP1 atteint', 'TP/SL', true],
    [replay, 'TP/SL', 'TP1 atteint', 'TP/SL', false],
    [replay, 'TP/SL', 'TP1 exécuté', 'Exécution TP/SL replay', false],
  ];
  for (const [state, scope, name, type, delivered] of cases)
    expect(delivers(panel, state, scope, name, type), name).toBe(delivered);

  // The click ticks the box, which delivery reads directly, so the next alert passes before the
  // setting is stored; the stored value is polled for.
  $('signal-replay-exits')!.click();
  expect(delivers(panel, replay, 'TP/SL', 'TP1 exécuté', 'Exécution TP/SL replay')).toBe(true);
  await expect.poll(() => panel.local.get('replayExitAlerts')).toEqual({ replayExitAlerts: true });
});

test('a window with a single table delivers nothing and reminds of nothing', async () => {
  const panel = await openPanel({ detached: 'journal' });
  // A rule alert passes whatever the selection says, so only the check for a detached window can
  // hold it back.
  expect(delivers(panel, live, 'Personnalisée', 'Ma règle', 'Alerte personnalisée')).toBe(false);
  expect(panel.publicationAlerts).toBeUndefined();
});
