/*
 * Plays the native voice by hand: `setup` gives the service a mocked bridge and collects in `told`
 * what the utterances report, through handler properties and a listener alike. The tests queue
 * texts, then send events under the number that `bridge.speak` received, which decides whether the
 * service heeds them.
 */
import { expect, test, vi } from 'vitest';
import { AndroidUtterance, createAndroidSpeech } from './speech';

function setup() {
  const bridge = { speak: vi.fn(), stopSpeech: vi.fn() };
  const told: string[] = [];
  const say = (text: string) => {
    const utterance = new AndroidUtterance(text);
    utterance.onstart = () => told.push(`${text} start`);
    utterance.addEventListener('end', () => told.push(`${text} end`));
    utterance.onerror = event => told.push(`${text} ${(event as Event & { error?: string }).error}`);
    speech.service.speak(utterance);
  };
  const speech = createAndroidSpeech(bridge);
  return { bridge, told, say, ...speech };
}

test('utterances are spoken one after another; one that fails doesn’t stop the next', () => {
  const { bridge, told, say, androidSpeechEvent } = setup();
  for (const text of ['a', 'b', 'c']) say(text);
  // `a` went out as number 1 when it was queued, so this failure falls on `b`, number 2; its error
  // sends `c` out as 3 at once.
  bridge.speak.mockImplementationOnce(() => {
    throw new Error('voice');
  });
  androidSpeechEvent('1', 'start');
  androidSpeechEvent('7', 'end');
  expect(bridge.speak.mock.calls).toEqual([['1', 'a']]);
  androidSpeechEvent('1', 'done');
  expect(bridge.speak.mock.lastCall).toEqual(['3', 'c']);
  androidSpeechEvent('3', 'error');
  expect(told).toEqual(['a start', 'a end', 'b synthesis-failed', 'c synthesis-failed']);
});

test('a paused utterance begins again under a new number', () => {
  const { bridge, told, say, service, androidSpeechEvent } = setup();
  say('a');
  service.pause();
  expect(service).toMatchObject({ paused: true, speaking: true, pending: true });
  service.resume();
  // The resume gave the utterance number 2, so this late end of number 1 ends nothing.
  androidSpeechEvent('1', 'end');
  expect(told).toEqual([]);
  expect(bridge.speak.mock.lastCall).toEqual(['2', 'a']);
});

test('a cancel tells only the utterance that was spoken, after the call', async () => {
  const { bridge, told, say, service } = setup();
  say('a');
  say('b');
  service.cancel();
  expect(told).toEqual([]);
  await Promise.resolve();
  // `b` was still waiting and is dropped without a word.
  expect(told).toEqual(['a canceled']);
  expect(bridge.stopSpeech).toHaveBeenCalledTimes(1);
  expect(() => service.speak({ text: 'x' } as AndroidUtterance)).toThrow('Énoncé vocal invalide.');
});
