/*
 * Runs the alert dialog and its notifications in a page built from the real markup, with storage,
 * clock, Android bridge and network replaced by doubles. Delayed work waits in `alarms` until a
 * test runs it by hand, so batching is checked without real waiting. The tests go from what the
 * trader chooses, through the flash and the Android notification, to the SMS batches and the
 * requests that carry them.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { $ } from '../../shell/lookup';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import type { DeliveredAlert } from './alert-log';
import { setupAlertSelection } from './alert-selection';
import markup from './dom.html?raw';
import { setupNotifications } from './notifications';

/**
 * Callbacks waiting for the mocked clock, whose delay is ignored. Vitest hoists `vi.mock` above
 * this line, which works because the factory touches `alarms` only once `after` is called.
 */
const alarms: (() => void)[] = [];
vi.mock('../../shell/worker-clock', () => ({
  after(_ms: number, run: () => void) {
    alarms.push(run);
    return () => void alarms.splice(alarms.indexOf(run), 1);
  },
}));

const box = (id: string) => $<HTMLInputElement>(id)!;
/**
 * Setting `value` from a script fires no event, so `change` is dispatched by hand for the
 * listeners to run.
 */
const choose = (id: string, value: string) => {
  const control = $<HTMLSelectElement>(id)!;
  control.value = value;
  control.dispatchEvent(new Event('change'));
};
/**
 * 14:30:00.250 UTC is 09:30:00.250 in New York on this winter date, the time that the expected
 * texts below show.
 */
const alert = (fields: Partial<DeliveredAlert> = {}): DeliveredAlert => ({
  time: Date.parse('2026-03-06T14:30:00.250Z'),
  contract: 'MNQH6',
  scope: '1 h',
  name: 'Nouveau high',
  value: '21000',
  ...fields,
});

beforeEach(() => {
  // The contents of a `template` are inert and lookups don't find them; dropping the tags makes
  // them ordinary elements of the page.
  document.body.innerHTML = markup.replaceAll(/<\/?template[^>]*>/g, '');
  alarms.length = 0;
});
afterEach(() => void vi.unstubAllGlobals());

test('choices have defaults, are shared by the windows and read in their older form', async () => {
  const area = createMemoryArea();
  const other = setupAlertSelection(area);
  const selection = setupAlertSelection(area);
  selection.fillDialog();
  selection.restore({ '5 min': { 'Prix / EMA 20 ↑': true, 'Prix / EMA 20 ↓': false } });
  // The restored record names only 5 min, so these answers are defaults: a new high starts on for
  // 1 h, but not for 1 min or a rolling window.
  expect(['1 h', '1 min', '30 min continu'].map(scope => selection.isEnabled(scope, 'Nouveau high'))).toEqual(
    [true, false, false],
  );
  expect(selection.isEnabled('5 min', 'Prix / EMA 20')).toBe(true);

  choose('alert-timeframe', '2 J continu');
  $('alert-filter-reset')!.click();
  // 2 J continu is a window scope, so only the groups marked `ofWindows` stay visible.
  const shown = [...document.querySelectorAll<HTMLElement>('.alert-groups fieldset:not([hidden]) legend')];
  expect(shown.map(({ textContent }) => textContent)).toEqual(['Prix', 'Fibonacci de la bougie']);
  document.querySelector<HTMLElement>('#alert-price-types input')!.click();
  // `other` was set up on the same area and learns of the click asynchronously, hence the wait.
  await vi.waitFor(() => expect(other.isEnabled('2 J continu', 'Nouveau high')).toBe(true));
  expect($('alert-choice-status')!.textContent).toBe('2 J continu · 9 choix affichés · 1 coché');
});

test('a wanted alert flashes, or leaves by Android notification; others stay silent', () => {
  const notifyMarket = vi.fn();
  const isReviewing = vi.fn(() => false);
  const { notify, clearFlash } = setupNotifications(scope => scope === '1 h', {
    requestSmsAccess: async () => true,
    isReviewing,
    notifyMarket,
  });
  const flash = $('signal-flash')!;
  // Two ways to stay silent: the scope isn't chosen, or the caller asks for no local display.
  notify(alert({ scope: '1 min' }));
  notify(alert(), { showLocally: false });
  expect(flash.hidden).toBe(true);

  box('signal-android').checked = true;
  notify(alert({ replay: true }));
  const text = 'Nouveau haut · 21000 · 09:30:00.250';
  expect([flash.hidden, flash.textContent, flash.dataset.tone]).toEqual([
    false,
    `Replay · MNQH6 · 1 h · ${text}`,
    'bull',
  ]);
  // Only there it is seen over a chart that fills the screen.
  expect(flash.matches(':popover-open')).toBe(true);
  expect(notifyMarket.mock.calls).toEqual([['Replay · MNQH6 · 1 h', `${text} NY`, false]]);
  clearFlash();
  expect(flash.hidden).toBe(true);
  // During a review the flash stays hidden, yet the alert still reaches `notifyMarket`, which
  // makes its second call.
  isReviewing.mockReturnValue(true);
  notify(alert());
  expect([flash.hidden, notifyMarket.mock.calls.length]).toEqual([true, 2]);
});

test('messages go out in batches that count repeats, and nothing keeps the secret', async () => {
  const bodies: string[] = [];
  let reply: () => Response = () => Response.json({ sid: 'SM1', status: 'queued' });
  const request = vi.fn(async (_url: string, options: RequestInit) => {
    bodies.push((options.body as URLSearchParams).get('Body')!);
    return reply();
  });
  vi.stubGlobal('fetch', request);
  const { notify } = setupNotifications(() => true, {
    requestSmsAccess: async () => true,
    isReviewing: () => false,
  });
  const status = $('sms-status')!;
  const id = '0123456789abcdef0123456789ABCDEF';
  const fields = {
    account: `AC${id}`,
    key: `SK${id}`,
    secret: 'hush-hush',
    from: '+15145550100',
    to: '5145',
  };
  const submit = () => {
    for (const [name, value] of Object.entries(fields)) box(`sms-${name}`).value = value;
    $('sms-form')!.dispatchEvent(new Event('submit', { cancelable: true }));
  };
  // Comes before SMS is switched on and must not be sent later: the merged line below counts x3,
  // not x4.
  notify(alert());
  submit();
  // With 5145 as destination the form asks for a check and the SMS box stays locked.
  expect([status.textContent!.slice(0, 7), box('signal-sms').disabled]).toEqual(['Vérifie', true]);
  fields.to = '+15145550101';
  submit();
  await vi.waitFor(() => expect(status.textContent).toBe('SMS activés pour cette page.'));
  expect([...document.querySelectorAll('input')].some(({ value }) => value.includes('hush'))).toBe(false);

  // These three differ only in value and merge into one line that shows the last, 3. `showLocally:
  // false` doesn't hold back messages, while the replay alert after them isn't counted.
  for (const value of ['1', '2', '3']) notify(alert({ value }), { showLocally: false });
  notify(alert({ replay: true }));
  for (let i = 0; i < 60; i++) notify(alert({ name: `Alerte ${i}` }));
  expect(alarms).toHaveLength(1);
  reply = () => Response.json({ code: 21211 }, { status: 400 });
  // `splice(0)` empties the list before the callback runs, so alarms set from then on start from a
  // clean list.
  alarms.splice(0)[0]();
  await vi.waitFor(() => expect(status.textContent).toBe('Twilio a refusé le SMS (21211).'));
  // The refusal of the first message doesn't stop the second.
  await vi.waitFor(() => expect(bodies).toHaveLength(2));
  expect(bodies[0]).toMatch(/^MNQH6 1 h: Nouveau haut 3 09:30:00.250 NY \(x3\)\nMNQH6 1 h: Alerte 0 /);
  expect(bodies.every(({ length }) => length <= 1500)).toBe(true);
  // 61 lines over both messages: one for the merged highs and 60 for the differently named alerts,
  // so none is lost where the batch is split.
  expect(bodies.join('\n').split('\n')).toHaveLength(61);
  const [url, { headers, credentials, redirect }] = request.mock.calls[0];
  expect(url).toContain(`/2010-04-01/Accounts/AC${id}/Messages.json`);
  expect({ headers, credentials, redirect }).toEqual({
    headers: { Authorization: `Basic ${btoa(`SK${id}:hush-hush`)}` },
    credentials: 'omit',
    redirect: 'error',
  });

  // Unticking the box must leave no alarm pending, and it locks the replay option too.
  notify(alert());
  box('signal-sms').click();
  expect([alarms.length, box('signal-replay-sms').disabled]).toEqual([0, true]);
});
