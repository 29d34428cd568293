/*
 * Checks how readings, chart proposals and argument steps give way to one another. A fake engine
 * records what is said and lets a test play the voice's events by hand, so the log shows the exact
 * order of speech, endings and the journal's silence.
 */
import { expect, test } from 'vitest';
import type { SpeechEvents } from '../../journal/speech/engine';
import { ideaArgumentSteps } from './argument-steps';
import { createNarrator, type Speaker } from './narrator';
import { createProposalFocus } from './proposal-focus';

function stage() {
  const log: string[] = [];
  let events: SpeechEvents | undefined;
  const engine = {
    supported: true,
    say(text: string, given: SpeechEvents) {
      log.push(text);
      events = given;
    },
    stop: () => void (events = undefined),
  };
  const narrator = createNarrator(engine, on => log.push(on ? 'journal waits' : 'journal back'));
  const read = (speaker: Speaker, parts: string[]) =>
    narrator.read(speaker, {
      // Past the last part this gives undefined, which ends the reading.
      part: i => parts[i],
      ended: failed => log.push(`${speaker} ${failed ? 'failed' : 'ended'}`),
    });
  // A function, because each spoken part brings new events and a stop clears them.
  return { log, narrator, read, events: () => events! };
}

test('one voice at a time: only the last reading gives the journal its voice back', () => {
  const { log, narrator, read, events } = stage();
  read('card', ['a', 'b']);
  read('popup', ['c', 'd']);
  // Does nothing, as the popup is reading by now. The two events below then lead from "c" to "d"
  // and from "d" to the end.
  narrator.stop('card');
  events().ended();
  events().ended();
  expect(log.join()).toBe('journal waits,a,card ended,journal waits,c,d,popup ended,journal back');
});

test('the journal also comes back after a failure of the voice or of a step', () => {
  const { log, narrator, read, events } = stage();
  read('card', ['a', 'b']);
  events().failed('network');
  expect(log.slice(-2)).toEqual(['card failed', 'journal back']);
  // Parsing an empty text raises inside the first part. The error must reach the caller, yet the
  // reading has to be over by then.
  expect(() => narrator.read('popup', { part: () => JSON.parse('') })).toThrow();
  expect([log.at(-1), narrator.speaker]).toEqual(['journal back', undefined]);
});

test("nobody takes another's proposal off the chart", () => {
  const shown: (string | undefined)[] = [];
  const show = createProposalFocus(cue => shown.push(cue?.title));
  show('card', { title: 'card' });
  // The popup has nothing to take away yet, so five calls leave four entries.
  show('popup', undefined);
  show('popup', { title: 'popup' });
  show('popup', undefined);
  show('card', undefined);
  expect(shown).toEqual(['card', 'popup', 'card', undefined]);
});

test('arguments of one unit and title are one step, in the place of the first', () => {
  const steps = ideaArgumentSteps([
    { text: 'old', visual: { frame: '5m', title: 'RSI' } },
    { label: 'Pivot', price: 12 },
    { label: 'Told already', price: 13, argument: false },
    { text: 'new', speech: 'RSI · haut', visual: () => ({ frame: '5m', title: 'RSI' }) },
  ]);
  // The newer RSI text takes the older one's place, and its "·" becomes a full stop for the voice.
  // The level marked as no argument is left out.
  expect(steps.map(({ text }) => text)).toEqual(['RSI. haut', 'Pivot à 12,00']);
});
