/*
 * Checks the step reader against a fake speech platform that records each utterance instead of
 * speaking it. The tests end or fail an utterance by calling its handlers by hand, so they decide
 * when the reader moves on.
 */
import { expect, test } from 'vitest';
import { createSpeechEngine, type SpeechPlatform } from '../../journal/speech/engine';
import { createFundamentalAudio } from './step-reader';
import { createVoices } from './voices';

function setup() {
  const said: { text: string; onend?(): void; onerror?(event: { error: string }): void }[] = [];
  const platform = {
    synthesis: { speak: (utterance: (typeof said)[number]) => said.push(utterance), cancel() {} },
    Utterance: class {
      text: string;
      constructor(text: string) {
        this.text = text;
      }
    },
  } as unknown as SpeechPlatform;
  // Readers made by one setup share these voices, which is what lets one interrupt another.
  const voices = createVoices(() => {});
  function reader() {
    const made = createFundamentalAudio({ voices, onChange() {}, engine: createSpeechEngine(platform) });
    made.update({
      steps: [
        { title: 'Un', text: 'a' },
        { title: 'Poids', text: 'b', spokenText: '' },
        { title: 'Trois', text: 'c' },
      ],
    });
    return made;
  }
  return { said, reader };
}

test('reads the report as it was at the start, and passes over a silent step', () => {
  const { said, reader } = setup();
  const audio = reader();
  audio.start();
  audio.update({ steps: [{ title: 'Autre', text: 'x' }] });
  // The empty `spokenText` of the second step queues nothing, so the next entry of `said` is
  // already the third step.
  said[0].onend!();
  said[1].onend!();
  expect(audio.state).toMatchObject({ active: false, message: expect.stringMatching(/^Analyse terminée/) });
  audio.start();
  expect(said.map(({ text }) => text)).toEqual(['Un. a', 'Trois. c', 'Autre. x']);
});

test('a second reader silences the first, whose old text moves nothing; an error is told', () => {
  const { said, reader } = setup();
  const [first, second] = [reader(), reader()];
  first.start();
  second.start();
  // This end arrives after the first reader was stopped; its index must stay at 0.
  said[0].onend!();
  expect(first.state).toMatchObject({ active: false, index: 0, message: expect.stringContaining('changer') });
  said[1].onerror!({ error: 'audio-busy' });
  expect(second.state.message).toContain('Lecture indisponible (audio-busy)');
  // Only the sign of the delta counts, so 5 moves from index 0 to 1. The failed reader is
  // inactive, so nothing more is said.
  second.navigate(5);
  expect([second.state.index, said.length]).toEqual([1, 2]);
});
