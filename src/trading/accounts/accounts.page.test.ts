/*
 * Drives the account picker and a relay's bar through real page elements, with the brokers' side
 * replaced by lists and mocks. A pick travels from the change event through the departure question
 * to the choice, while a refresh of the lists can drop or restore an account without asking. The
 * bar's tests send actions to a mocked broker and read the status line and the direct-sending box.
 * The markup is rebuilt before each test, so objects that look up elements must be created inside
 * the test.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { $ } from '../../shell/lookup';
import { type ActionResult, accepted, unknown } from '../action-result';
import { askQuestion } from '../desk/question';
import { createOperations } from '../groups/operations';
import { createAccountChoice, zirivezSource } from './account-choice';
import { createBrokerBar } from './broker-bar';
import { createDepartures } from './departures';
import markup from './dom.html?raw';
import type { BarBroker } from './types';

beforeEach(() => {
  // Content inside a template element stays out of reach of document lookups, so the tags are
  // stripped and their content kept.
  document.body.innerHTML = markup.replaceAll(/<\/?template[^>]*>/g, '');
});

async function answer(value: 'yes' | 'no'): Promise<void> {
  document.querySelector<HTMLElement>(`#desk-question [value="${value}"]`)!.click();
  // The question's removal is awaited, so the expectations that follow see the page after the
  // answer.
  await expect.poll(() => $('desk-question')).toBeNull();
}

function openPicker() {
  const state = { accounts: [{ id: 1 }, { id: 2 }], guarded: [] as string[] };
  const left: (string | undefined)[] = [];
  const departures = createDepartures(askQuestion, () => []);
  departures.addGuarded(
    () => state.guarded,
    () => left.push(choice.chosen()),
  );
  const choice = createAccountChoice(go => departures.depart('account', go));
  choice.addSource(zirivezSource(() => state.accounts, false));
  const picker = $<HTMLSelectElement>('zirivez-chart-account')!;
  function pick(key: string): void {
    picker.value = key;
    // Setting a select's value from a script fires no change event, so it is sent by hand.
    picker.dispatchEvent(new Event('change'));
  }
  function list(...ids: number[]): void {
    state.accounts = ids.map(id => ({ id }));
    choice.refresh();
  }
  return { state, left, choice, picker, pick, list };
}

test('an account whose stop this page guards is left only after a yes', async () => {
  const { state, left, choice, picker, pick } = openPicker();
  pick('1');
  state.guarded = ['SL local du compte 1'];
  pick('2');
  expect($('desk-question')!.textContent).toContain('SL local du compte 1');
  // The picker was set to 2 but goes back to 1 while the question is open: it must name the
  // account still in use.
  expect([picker.value, choice.chosen()]).toEqual(['1', '1']);
  await answer('no');
  expect([choice.chosen(), left]).toEqual(['1', []]);
  pick('2');
  await answer('yes');
  expect([picker.value, choice.chosen(), left]).toEqual(['2', '2', ['1']]);
});

test('the account comes back after a session that was lost, not after one that the trader ended', () => {
  const { choice, picker, pick, list } = openPicker();
  pick('2');
  list();
  // A second empty refresh must not erase the remembered account: nothing is chosen by then, so
  // `choose` returns before it touches `interrupted`.
  list();
  expect(choice.chosen()).toBeUndefined();
  list(1, 2);
  expect([picker.value, choice.chosen()]).toEqual(['2', '2']);
  list();
  choice.forgetInterrupted();
  list(1, 2);
  expect(choice.chosen()).toBeUndefined();
});

test('an account at a relay comes back with its relay', () => {
  const { choice, pick } = openPicker();
  const listed = [{ key: 'ibkr:DU1', text: 'DU1' } as const];
  let accounts = listed;
  choice.addSource({ broker: 'ibkr', label: () => 'IBKR', accounts: () => accounts });
  pick('ibkr:DU1');
  // The relay first lists nothing, then the same account again.
  const chosen = [[], listed].map(list => {
    accounts = list;
    choice.refresh();
    return choice.chosen();
  });
  expect(chosen).toEqual([undefined, 'ibkr:DU1']);
});

/** The bar of a relay's account, whose broker takes notes. */
function openBar() {
  const scope = {
    id: 'DU1',
    symbol: 'MNQH6',
    identity: 'paper',
    state: {},
    canSend: true,
    canCancel: true,
    canClose: true,
  };
  const manage = vi.fn<BarBroker['manage']>(async () => accepted('Position IBKR à plat.'));
  const unread = vi.fn<BarBroker['unread']>();
  const bar = createBrokerBar({
    operations: createOperations(() => bar.sync()),
    chartAccount: () => 'ibkr:DU1',
    isViewOnly: () => false,
    groupInForce: () => false,
    manageGroup() {},
    suspendGroup() {},
    placeMarket() {},
    changed: () => bar.sync(),
  });
  // Each call hands out a fresh copy, so a test can change `scope` without altering a copy that
  // the bar already holds.
  bar.addBroker({ broker: 'ibkr', scope: () => ({ ...scope }), describe: () => '', unread, manage });
  return { scope, manage, unread, bar, direct: $<HTMLInputElement>('ibkr-direct')! };
}

test('the bar of a relay asks first, and direct sending ends with its scope or an unknown result', async () => {
  const { scope, manage, bar, direct } = openBar();
  const asked = bar.manage('flat');
  // The scope changes while the question is open, so the yes was given for another identity and
  // nothing may be sent.
  scope.identity = 'live';
  await answer('yes');
  await asked;
  expect(manage).not.toHaveBeenCalled();

  direct.click();
  await bar.manage('flat');
  expect([$('ibkr-chart-status')!.textContent, direct.checked]).toEqual(['Position IBKR à plat.', true]);
  manage.mockResolvedValue(unknown('À vérifier dans TWS.'));
  await bar.manage('reverse');
  expect(direct.checked).toBe(false);

  direct.click();
  // The new state is as empty as the old one; what differs is the object itself, and that is
  // enough to end direct sending.
  scope.state = {};
  expect(bar.sendsDirectly()).toBe(false);
});

test('the bar’s line is about the request under way, and a success doesn’t outlast the reads', async () => {
  const { manage, bar, unread, direct } = openBar();
  const line = $('ibkr-chart-status')!;
  const now = vi.spyOn(performance, 'now');
  direct.click();
  await bar.manage('flat');
  let answer = (_: ActionResult) => {};
  // The request stays open until the test calls `answer`, which here hides the helper of the same
  // name.
  manage.mockReturnValueOnce(new Promise(resolve => (answer = resolve)));
  const late = bar.manage('cancel');
  expect(line.textContent).toBe('Demande IBKR en cours…');
  answer(accepted('Ordres annulés.'));
  await late;
  // The clock is frozen at the first reading, then moved 10 s on. At each age a read failure comes
  // and goes: the fresh success outlasts it, the old one gives way to it and doesn't return.
  const texts = [0, 10_000].map(age => {
    now.mockReturnValue(performance.now() + age);
    return [undefined, 'Relais inaccessible.', undefined].map(reason => {
      unread.mockReturnValue(reason);
      bar.sync();
      return line.textContent;
    });
  });
  now.mockRestore();
  const said = 'Ordres annulés.';
  expect(texts).toEqual([
    [said, said, said],
    [said, 'Relais inaccessible.', ''],
  ]);
});

test('a cancellation without an answer leaves the position its way out', async () => {
  const { manage, direct } = openBar();
  direct.click();
  // This promise never settles, so the second click on cancel meets a pending request and adds no
  // call, while closing the position still gets through.
  manage.mockReturnValueOnce(new Promise(() => {}));
  for (let clicks = 0; clicks < 2; clicks++) $('ibkr-chart-cancel')!.click();
  $('ibkr-chart-flat')!.click();
  await vi.waitFor(() => expect(manage.mock.calls.map(([action]) => action)).toEqual(['cancel', 'flat']));
});
