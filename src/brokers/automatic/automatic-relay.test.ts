/*
 * Checks the automatic start of a broker's relay against a stubbed connector: which sessions are
 * accepted, how long failures put off the next start, and when a relay may be linked. openRelay
 * returns the relay with the form and the world that its stubs read, so a test changes the mode,
 * code or health between calls and counts the links. Time is faked and starts at 0.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { RelayError } from '../../feeds/relays/relay-error';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import type { HealthState } from '../provider-health';
import { createAutomaticRelay } from './automatic-relay';
import { validateRelaySession } from './relay-session';

beforeEach(() => {
  vi.useFakeTimers({ now: 0 });
  const granted = async () => true;
  vi.stubGlobal('chrome', { storage: {}, permissions: { contains: granted, request: granted } });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const code = 'a-code-of-the-relay';

/** The automatic start of IBKR for a form that says `mode`. */
function openRelay() {
  const form = { mode: 'paper', checked: true };
  const world = { health: 'disconnected' as HealthState, code, fails: false };
  const said: string[] = [];
  const link = vi.fn(async () => {});
  const message = vi.fn(async ({ action }: { action: string }): Promise<Record<string, unknown>> => {
    // The search for a running relay fails by default, so obtain goes on to connect, which fails
    // only while world.fails is set.
    if (world.fails || action === 'relay-session') throw new RelayError('Aucun relais.');
    return { ok: true, provider: 'ibkr', port: 8765, code: world.code };
  });
  const relay = createAutomaticRelay({
    provider: 'ibkr',
    message,
    local: createMemoryArea(),
    key: 'automatic',
    page: {
      // Whatever field is asked for, it is this one object: checked stands for the reconnect box,
      // and a new mode is a new identity.
      field: () => form as unknown as HTMLInputElement,
      say: text => said.push(text),
      setBusy() {},
      isTouched: () => false,
    },
    show() {},
    identity: () => ({ mode: form.mode }),
    isComplete: () => true,
    health: { read: () => ({ state: world.health, detail: '', verified: false }) },
    credentials: () => ({ remember: false, password: '' }),
    // Without this, a start by hand would go straight to connect.
    takesRunning: () => true,
    link,
  });
  return { relay, form, world, said, link, message };
}

// Each provider has its own port, and a code of 15 characters is turned down even when provider
// and port fit.
test.each([
  [{ provider: 'ibkr', port: 8765, code }, 'ibkr', true],
  [{ provider: 'ibkr', port: 8766, code }, 'ibkr', false],
  [{ provider: 'rithmic', port: 8775, code }, 'rithmic', true],
  [{ provider: 'rithmic', port: 8776, code }, 'rithmic', false],
  [{ provider: 'ibkr', port: 8765, code: 'fifteen-letters' }, 'ibkr', false],
] as const)('%o is a relay of %s: %s', (reply, provider, isSound) => {
  const validate = () => validateRelaySession(reply, provider);
  if (isSound) expect(validate()).toBe(reply);
  else expect(validate).toThrow('Session active du relais invalide.');
});

test('a start by hand looks for a running relay first, and sends its credentials all the same', async () => {
  const { relay, message } = openRelay();
  await relay.start({ manual: true });
  expect(message.mock.calls.map(([body]) => body)).toMatchObject([
    { action: 'relay-session' },
    { action: 'connect', remember: false, password: '' },
  ]);
});

test('failed starts wait longer and longer, a success ends that', async () => {
  const { relay, world, link } = openRelay();
  world.fails = true;
  const waits: number[] = [];
  for (let attempt = 0; attempt < 6; attempt++) {
    await relay.start();
    const failedAt = Date.now();
    // Steps of 10 s measure the waits exactly, as each is a multiple of 10 s.
    while (!relay.isRetryDue()) vi.setSystemTime(Date.now() + 10_000);
    waits.push((Date.now() - failedAt) / 1000);
  }
  // The wait doubles from 30 s; the fifth would be 30 × 16 = 480 s and is cut to 300.
  expect(waits).toEqual([30, 60, 120, 240, 300, 300]);
  world.fails = false;
  expect([await relay.start(), relay.hasFailed(), link.mock.calls.length]).toEqual([true, false, 1]);
});

test('a relay that was started for one profile is never linked for another', async () => {
  const { relay, form, link, said, message } = openRelay();
  // The mode changes while the first request, the search for a running relay, is under way, so the
  // identity noted at the start no longer fits when the session arrives.
  message.mockImplementationOnce(async () => {
    form.mode = 'live';
    return { ok: true, provider: 'ibkr', port: 8765, code };
  });
  expect(await relay.start()).toBe(false);
  expect(link).not.toHaveBeenCalled();
  expect(said.at(-1)).toContain('Le relais reçu n’a pas été relié à un autre compte.');
});

test('a relay that got another code is linked again, unless its connection is sound', async () => {
  const { relay, world, link, message, form } = openRelay();
  // Saving with the box checked authorizes the paper profile; without that, resync would return at
  // once.
  relay.save();
  await relay.start();
  message.mockImplementation(async () => ({ ok: true, provider: 'ibkr', port: 8765, code: world.code }));
  // Port and code are those that start has linked, so nothing is linked again.
  await relay.resync();
  expect(link).toHaveBeenCalledTimes(1);
  world.code = 'another-code-of-the-relay';
  // A stable connection ends resync before it asks for the session, so the new code goes unnoticed
  // until the health drops.
  world.health = 'stable';
  await relay.resync();
  expect(link).toHaveBeenCalledTimes(1);
  world.health = 'unstable';
  await relay.resync();
  expect(link).toHaveBeenCalledTimes(2);
  // What the trader has not confirmed is left alone.
  form.mode = 'live';
  world.code = 'a-third-code-of-the-relay';
  await relay.resync();
  expect(link).toHaveBeenCalledTimes(2);
});
