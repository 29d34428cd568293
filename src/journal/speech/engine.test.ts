/*
 * Drives the speech engine through a platform played by hand, where the test itself decides when a
 * text starts, finishes or fails. The cases cover the choice of a voice, splitting, pauses and
 * lost texts. They compare what reached the platform with what the caller was told, since a retry
 * shows up only in the former.
 */
import { expect, test, vi } from 'vitest';
import { createSpeechEngine } from './engine';
import { speechByHand } from './spoken-by-hand.fixture';

const voice = (name: string, lang: string, localService = true) => ({
  name,
  lang,
  localService,
  voiceURI: name,
});
/**
 * Only Thomas is both French and local here; setup() adds Amélie, whose lower-case tag must still
 * count as Canadian and so come first.
 */
const voices = [voice('Karen', 'en-AU'), voice('Web', 'fr-CA', false), voice('Thomas', 'fr-FR')];

function setup(known = [...voices, voice('Amélie', 'fr-ca')]) {
  const hand = speechByHand(known);
  const engine = createSpeechEngine(hand.platform);
  const events = { started: vi.fn(), ended: vi.fn(), failed: vi.fn() };
  return { ...hand, engine, events };
}

test('a rejected voice gives way to another local French one, once a text', () => {
  const { engine, events, said, fail, finish } = setup();
  // Amélie fails, Thomas takes over the same text, and the engine keeps him for the next one.
  engine.say('Un.', events);
  fail('voice-unavailable');
  finish();
  engine.say('Deux.', events);
  expect(said.map(({ voice, lang }) => [voice?.name, lang])).toEqual([
    ['Amélie', 'fr-ca'],
    ['Thomas', 'fr-FR'],
    ['Thomas', 'fr-FR'],
  ]);
  // Each text may change its voice once: the first failure moves "Deux." away from Thomas, the
  // second is reported.
  fail('language-unavailable');
  fail('language-unavailable');
  expect(events.ended).toHaveBeenCalledOnce();
  expect(events.failed.mock.calls).toEqual([['language-unavailable']]);
});

test('a French voice of the network speaks only where it may, and only without a local one', () => {
  const said = (known: typeof voices, mayAskNetwork: boolean) => {
    const hand = speechByHand(known);
    createSpeechEngine(hand.platform, { mayAskNetwork }).say('Un.', setup().events);
    return hand.said[0].voice?.name;
  };
  // Karen and Web: no local French voice is left, so without the network only the language is set
  // and no voice.
  const remote = voices.slice(0, 2);
  expect([said(remote, true), said(remote, false), said(voices, true)]).toEqual(['Web', undefined, 'Thomas']);
});

test('voices that the platform loads later are still chosen', () => {
  const known: typeof voices = [];
  const { engine, events, said, finish } = setup(known);
  engine.say('Un.', events);
  finish();
  // An empty list isn't kept as a choice, so the second text asks again and finds Thomas in the
  // same array, now filled.
  known.push(...voices);
  engine.say('Deux.', events);
  expect(said.map(({ voice, lang }) => voice?.name ?? lang)).toEqual(['fr-CA', 'Thomas']);
});

test('a text that is too long is said in pieces and begins once', () => {
  const { engine, events, texts, fail, finish } = setup();
  const sentence = 'Le prix reste sous la moyenne. ';
  engine.say(sentence.repeat(10), events);
  // Ten sentences of 31 characters make 310, more than the 220 of one piece, so two finishes are
  // needed before the text ends.
  fail('text-too-long');
  finish();
  finish();
  const [, ...pieces] = texts();
  expect(pieces.join(' ')).toBe(sentence.repeat(10).trim());
  expect(Math.max(...pieces.map(({ length }) => length))).toBeLessThanOrEqual(220);
  expect(events.started).toHaveBeenCalledOnce();
  expect(events.ended).toHaveBeenCalledOnce();
});

test('a stop during a pause is silent and leaves no pause behind', () => {
  const { engine, events, platform, texts } = setup();
  engine.say('Un.', events);
  engine.pause();
  engine.stop();
  expect(events.failed).not.toHaveBeenCalled();
  expect(platform.synthesis.paused).toBe(false);
  // stop() ends the platform's pause but not the engine's own, so this text waits until resume().
  engine.say('Deux.', events);
  expect(texts()).toEqual(['Un.']);
  engine.resume();
  expect(texts()).toEqual(['Un.', 'Deux.']);
});

test('a text that the platform lost doesn’t hold the next one', () => {
  const { engine, events, start } = setup();
  const seconds = (count: number) => {
    for (let i = 0; i < count; i++) engine.watch();
  };
  engine.say('Un.', events);
  start();
  seconds(2);
  expect(events.ended).not.toHaveBeenCalled();
  seconds(1);
  expect(events.ended).toHaveBeenCalledOnce();
  // One that is never heard, with either voice, is no success.
  engine.say('Deux.', events);
  // Three silent seconds use up the first voice and three more the second; only then is the
  // failure reported.
  seconds(6);
  expect(events.failed.mock.calls).toEqual([['synthesis-unavailable']]);
});
