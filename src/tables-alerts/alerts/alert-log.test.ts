/*
 * Checks how the alert log orders, limits, delivers and draws alerts, with mocks in place of the
 * view and of delivery. Live alerts wait until `flushAlertLog`, so the tests record first, flush,
 * and then look at the drawn or shown entries. Those of a replay go straight into the replay's own
 * state. Which of the two logs is on screen depends on the shared `replay` variable, reset before
 * each test.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { AlertEntry } from '../../feeds/alert-records';
import type { MarketState, ReplayMarketState } from '../../feeds/types';
import { createReplayAlertLog, protectionAlertType, publicationReminderType } from './alert-journal';
import { createAlertLog, type DeliveredAlert } from './alert-log';

const contract = { name: 'MNQH4' };
const live = { contract } as MarketState;
const drawAlertLog = vi.fn((_entries: readonly AlertEntry[], _total: number) => {});
/**
 * Returning true marks an alert as wanted by the trader, so here only those of scope `4 h` count
 * as chosen.
 */
const notify = vi.fn((alert: DeliveredAlert, _options: { showLocally: boolean }) => alert.scope === '4 h');
let replay: ReplayMarketState | undefined;

beforeEach(() => {
  vi.clearAllMocks();
  replay = undefined;
});

function openLog() {
  return createAlertLog({
    detached: false,
    // The log asks again at each use, so a test can start or leave a replay by assigning the
    // variable.
    replay: () => replay,
    view: { drawAlertLog, drawPinnedAlerts: vi.fn() },
    notify,
    pinnedRuleIds: () => ['rule'],
    ruleIds: () => new Set(['rule']),
  });
}

test('a burst keeps the newest 500, counts all and shows the later recorded of equal times first', () => {
  const log = openLog();
  // The last eleven, a590 to a600, share the time 590, and a600 must still come first. Of 600 the
  // newest 500 reach down to a101.
  for (let i = 1; i <= 600; i++) log.recordAlert(live, '1 h', `a${i}`, '', Math.min(i, 590));
  log.flushAlertLog();
  // Nothing is pending any more, so the second flush must not draw.
  log.flushAlertLog();
  expect(drawAlertLog).toHaveBeenCalledTimes(1);
  const [entries, total] = drawAlertLog.mock.calls[0];
  expect([entries.length, total, entries[0].name, entries.at(-1)?.name]).toEqual([500, 600, 'a600', 'a101']);
});

test('a lively minute pushes no reminder out of the log', () => {
  const log = openLog();
  log.recordAlert(live, 'Publications', 'CPI', '', 0, publicationReminderType);
  // No flush comes between, so the pending alerts outgrow their bound and are cut down while still
  // being recorded. The reminder, the oldest of all, has to survive that cut as well as the one at
  // the flush.
  for (let i = 1; i <= 1200; i++) log.recordAlert(live, '1 h', `a${i}`, '', i);
  log.flushAlertLog();
  const { entries } = log.shownAlerts();
  // The newest 500 run from a1200 down to a701, and the reminder comes on top of them as entry
  // 501.
  expect([entries.length, entries[0].name, entries.at(-2)?.name, entries.at(-1)?.name]).toEqual([
    ...[501, 'a1200', 'a701', 'CPI'],
  ]);
});

test('the alerts that the trader chose stay behind the newest ones, up to 250', () => {
  const log = openLog();
  let time = 0;
  const record = (scope: string, count: number) => {
    for (let i = 0; i < count; i++) log.recordAlert(live, scope, '', '', ++time);
    log.flushAlertLog();
    return ['4 h', '5 s'].map(unit => log.shownAlerts().entries.filter(entry => entry.scope === unit).length);
  };
  record('4 h', 3);
  // All 3 chosen alerts are older than the 500 newest and are kept beyond them. After 600 more,
  // 603 were chosen and only 250 remain.
  expect(record('5 s', 1200)).toEqual([3, 500]);
  record('4 h', 600);
  expect(record('5 s', 1200)).toEqual([250, 500]);
});

test('a late alert takes its place by time, and an ended one is drawn again', () => {
  const log = openLog();
  const first = log.recordAlert(live, '1 h', 'first', '', 100)!;
  log.flushAlertLog();
  log.recordAlert(live, '1 h', 'late', '', 50);
  log.flushAlertLog();
  expect(drawAlertLog.mock.lastCall?.[0].map(({ name }) => name)).toEqual(['first', 'late']);
  log.closeRecordedAlert(live, first, 200);
  // The period has already ended at 200, so the second call changes nothing. The flush draws
  // because of the first one, though no alert is pending.
  log.closeRecordedAlert(live, first, 300);
  log.flushAlertLog();
  expect(drawAlertLog).toHaveBeenCalledTimes(3);
  expect(drawAlertLog.mock.lastCall?.[0][0].endTime).toBe(200);
});

test('a failing delivery loses nothing; without a contract there is no alert', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const log = openLog();
  // An entry is logged before it is delivered, and the error is caught around the delivery, so
  // `recordAlert` still returns it.
  notify.mockImplementationOnce(() => {
    throw new Error('no sound');
  });
  expect(log.recordAlert(live, '1 h', 'kept', '', 1)).toBeDefined();
  expect(log.recordAlert({} as MarketState, '1 h', 'dropped', '', 1)).toBeUndefined();
  log.flushAlertLog();
  expect(log.shownAlerts().entries.map(({ name }) => name)).toEqual(['kept']);
});

test('a replay keeps its own log, silent while it rebuilds its past; of the live alerts only a danger rings then', () => {
  const log = openLog();
  // A defined `replayTime` is what makes the log treat this state as a replay.
  const state = { contract, replayTime: 5, ...createReplayAlertLog() } as ReplayMarketState;
  replay = state;
  state.rebuildingAlerts = true;
  log.recordAlert(state, '1 h', 'past', '', 1);
  state.rebuildingAlerts = false;
  const entry = log.recordAlert(state, '1 h', 'now', '', 5, undefined, { ruleId: 'rule' })!;
  log.recordAlert(live, '1 h', 'live', '', 9);
  log.recordDanger('VevozudU', 'sans stop');
  // The alert named past is logged but not delivered. The live one is delivered with `showLocally`
  // false because a replay is on screen; the danger rings regardless and needs no contract.
  expect(notify.mock.calls).toEqual([
    [{ ...entry, replay: true }, { showLocally: true }],
    [expect.objectContaining({ name: 'live' }), { showLocally: false }],
    [expect.objectContaining({ contract: '—', name: protectionAlertType }), { showLocally: true }],
  ]);
  expect(log.shownAlerts()).toMatchObject({ total: 2, pinned: [entry] });
  expect(state.alerts.map(({ name }) => name)).toEqual(['now', 'past']);
  log.drawShownAlerts();
  expect(state.alertDirty).toBe(false);
  // Without the replay the live log shows again. Its total of 2 is the live alert and the danger,
  // recorded while the replay was on screen.
  replay = undefined;
  expect(log.shownAlerts()).toMatchObject({ total: 2, pinned: [] });
});
