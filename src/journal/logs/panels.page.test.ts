/*
 * Drives the bias log and the consensus log through the real markup, as a user would: passes go in
 * by `observe`, clicks go to the buttons, and the results are read from the page text and the
 * callbacks. The bias tests follow what is marked on the chart and what clears it. The consensus
 * test follows one proposal from its opening to its end and then to another market. Reasons and
 * dialogs may settle later than the click, hence the waits.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { createLiveState } from '../../feeds/market-state';
import { $ } from '../../shell/lookup';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import type { ConsensusUnitEntry, JournalTradeReason } from '../reasons/types';
import { setupChartBiasLog } from './bias/panel';
import { setupChartConsensusLog } from './consensus/panel';
import { asOf, neutral, proposal } from './consensus/proposals.fixture';
import markup from './dom.html?raw';
import type { BiasReading } from './types';

/**
 * Runs of white space become one space, so the expected texts don't depend on how the markup is
 * indented.
 */
const plain = (id: string) => $(id)!.textContent!.replace(/\s+/g, ' ').trim();
const buttons = (id: string) => [...$(id)!.querySelectorAll('button')];
const reason = (id: string, visual?: object): JournalTradeReason => ({ id, side: 1, label: id, visual });

beforeEach(() => {
  // Elements inside a template are inert and can't be found by their id, so the tags are removed
  // and their contents become part of the page.
  document.body.innerHTML = `<select id="chart-frame"><option value="1m">1 min</option><option value="5m">5 min</option></select>
    ${markup.replaceAll(/<\/?template[^>]*>/g, '')}`;
});

function openBiasLog() {
  const chartUnit = $<HTMLSelectElement>('chart-frame')!;
  const biasFocusChanged = vi.fn();
  const unitFocusChanged = vi.fn();
  const log = setupChartBiasLog({ $, chartUnit, detachable: true, biasFocusChanged, unitFocusChanged });
  // The opener toggles, so it is clicked only while the log is hidden; otherwise the click would
  // close it.
  if ($('chart-bias-log')!.hidden) $('chart-bias-log-toggle')!.click();
  return { log, chartUnit, biasFocusChanged, unitFocusChanged };
}

test('what is marked of a bias stays on the chart until the log leaves its unit', async () => {
  const { log, chartUnit, biasFocusChanged } = openBiasLog();
  const market = createLiveState('zirivez');
  const picture = { zone: { low: 21_780, high: 21_790, time: asOf } };
  // Only the first reason has a picture; the second shows what the chart gets for a reason without
  // one.
  const reading: BiasReading = { direction: 1, reasons: () => [reason('a', picture), reason('b')] };
  log.observe(market, asOf, () => reading);
  log.observe(market, asOf + 1000, () => reading);
  // The clock of the computer is set right by a moment.
  log.observe(market, asOf + 980, () => reading);
  // Durations are cut to whole seconds: had the pass at 980 ms moved the end back, this would read
  // 00:00:00 instead of 00:00:01.
  expect(plain('chart-bias-log-entries')).toMatch(/^Haussier 1 min IN \d.* OUT En cours Durée 00:00:01$/);

  buttons('chart-bias-log-entries')[0].click();
  await vi.waitFor(() => expect(buttons('chart-bias-reasons-groups')).toHaveLength(2));
  const [first, second] = buttons('chart-bias-reasons-groups');
  second.click();
  first.click();
  const caption = { argumentCaption: { label: 'b', side: 1, time: asOf } };
  // The layers stand in the order of the clicks: b, marked first, gives a caption in place of a
  // picture, then a gives its own picture.
  const marked = { asOf, layers: [caption, picture] };
  expect(biasFocusChanged).toHaveBeenLastCalledWith(marked);
  const dialog = $<HTMLDialogElement>('chart-bias-reasons')!;
  dialog.close();
  await vi.waitFor(() => expect(dialog.open).toBe(false));
  // Closing the dialog doesn't clear the marks, but they hold for this market only: another state
  // gets none, even with the same feed.
  expect(log.biasFocus(market)).toEqual(marked);
  expect(log.biasFocus(createLiveState('zirivez'))).toBeUndefined();

  chartUnit.value = '5m';
  // Setting the value in code fires no event, so the change has to be sent by hand. The log then
  // shows the new unit without another pass.
  chartUnit.dispatchEvent(new Event('change'));
  expect(biasFocusChanged).toHaveBeenLastCalledWith(undefined);
  expect(plain('chart-bias-log-entries')).toContain('Haussier 5 min');
});

test('the units of the consensus are read one after the other, as long as their market is there', async () => {
  const { log, unitFocusChanged } = openBiasLog();
  const unit = (key: string): ConsensusUnitEntry => ({
    key,
    label: key,
    keys: ['1m', '5m', '15m'],
    direction: -1,
    time: asOf,
    reasons: [reason(`${key} a`)],
  });
  // The type allows undefined so that the market can disappear later in the test.
  const read = vi.fn<(key: string) => ConsensusUnitEntry | undefined>(unit);
  log.openUnit(unit('5m'), document.body, read);
  expect([plain('chart-bias-reasons-title'), plain('chart-bias-reasons-position')]).toEqual([
    '5m · Baissier',
    '2 / 3',
  ]);
  buttons('chart-bias-reasons-groups')[0].click();
  expect(log.unitFocus()?.layers).toHaveLength(1);
  $('chart-bias-reasons-next')!.click();
  expect([plain('chart-bias-reasons-title'), log.unitFocus()]).toEqual(['15m · Baissier', undefined]);
  // 15m is the last of the three keys, so there is no next one and the keyboard focus goes to the
  // button that still leads somewhere.
  expect(document.activeElement).toBe($('chart-bias-reasons-previous'));
  buttons('chart-bias-reasons-groups')[0].click();
  // From here on no unit can be read, so the next step has to close the dialog and clear the focus
  // instead of showing old reasons.
  read.mockReturnValue(undefined);
  $('chart-bias-reasons-previous')!.click();
  await vi.waitFor(() => expect(log.unitFocus()).toBeUndefined());
  expect($<HTMLDialogElement>('chart-bias-reasons')!.open).toBe(false);
  // One call for each change: marked in 5m, cleared by the step to 15m, marked there, and cleared
  // when the market is gone.
  expect(unitFocusChanged).toHaveBeenCalledTimes(4);
});

test('the consensus log waits for what is stored, then tells what was proposed and why nothing is', async () => {
  const selected = vi.fn();
  const explain = vi.fn();
  const storage = createMemoryArea();
  const needs = { $, storage, detachable: false, selected, explain, wallTime: () => asOf };
  const log = setupChartConsensusLog(needs);
  const reasons = [reason('a')];
  // This pass comes before the stored proposals are ready; the entry read below proves that it
  // isn't lost.
  log.observe(proposal(0, { reasons: () => reasons }));
  await log.ready;
  $('chart-consensus-log-toggle')!.click();
  expect(plain('chart-consensus-log-entries')).toMatch(
    /^LONG A\+ 15 min Arguments IN .* OUT — Durée 00:00:00 État En cours$/,
  );
  expect($('chart-consensus-log-entries')!.querySelector('time')!.matches('[data-today]')).toBe(true);
  const [choose, ask] = buttons('chart-consensus-log-entries');
  choose.click();
  expect(selected.mock.lastCall![0]).toBe(log.selection());
  log.observe(neutral(60_000));
  // The chosen proposal is still the selection after it has ended, now with its end and its 60
  // seconds.
  expect(log.selection()).toMatchObject({ endReason: 'neutral', durationMs: 60_000 });
  expect(plain('chart-consensus-log-entries')).toContain('Durée 00:01:00 État Consensus neutre');
  ask.click();
  // The row holds its reasons only as packed text, and unpacking is asynchronous, so the
  // explanation comes some time after the click.
  await vi.waitFor(() => expect(explain).toHaveBeenCalledWith({ ...log.selection(), reasons }, ask));

  const other = {
    ...neutral(61_000),
    scope: { instrument: 'MES', mode: 'live', session: 'zirivez' } as const,
  };
  // A pass of another instrument changes the market on screen, which drops the selection and
  // leaves the list without a proposal.
  log.observe(other);
  expect(selected).toHaveBeenLastCalledWith(undefined);
  expect(plain('chart-consensus-log-status')).toMatch(
    /^Séance depuis le .* · Aucune proposition enregistrée pour cette séance. Consensus neutre. En attente/,
  );
});
