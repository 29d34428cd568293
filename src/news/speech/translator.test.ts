import { afterEach, expect, test, vi } from 'vitest';
import type { VoicePart } from '../../journal/arguments/types';
import { newsSpeechHeadline } from './headline';
import { createNewsTranslator } from './translator';

const spoken = (title: string, isPublic = true) =>
  ({
    text: `Nouvelle importante. ${title}.`,
    visual: { title: 'Nouvelle', summary: [title] },
    speechHeadlines: [{ title, public: isPublic }],
  }) as VoicePart;
const answering = (translatedText: string) =>
  vi.fn(async () => Response.json({ responseStatus: 200, responseData: { translatedText } }));

afterEach(() => vi.useRealTimers());

// `undefined` means not taken for English. A declared language outranks the French word in the
// first title, and the `d's` within "Fed's" must not pass for a French elision.
test.each([
  [{ headline: 'Sale of les Halles', language: 'en-US', public: true }, true],
  [{ headline: 'Apple beats estimates', public: true, licensed: true }, false],
  [{ headline: "World's Fed's view" }, false],
  [{ headline: 'L’inflation ralentit' }, undefined],
  [{ headline: 'Apple', locale: 'fr_CA' }, undefined],
])('%o is public: %s', (item, isPublic) => expect(newsSpeechHeadline(item)?.public).toBe(isPublic));

test('a public headline is translated online once, a private one never', async () => {
  const fetcher = answering('L&#39;or monte de 5 $&amp;.');
  const translator = createNewsTranslator({ fetcher });
  expect(translator.part(spoken('Secret', false))).toBeUndefined();
  await translator.part(spoken('Gold rises'));
  // The summary loses the translation's final stop because "Gold rises" has none, while the
  // sentence keeps its own. The `$&` must survive literally.
  expect(await translator.part(spoken('Gold rises'))).toMatchObject({
    text: "Nouvelle importante. L'or monte de 5 $&.",
    visual: { summary: ["L'or monte de 5 $&"] },
  });
  expect(fetcher).toHaveBeenCalledTimes(1);
});

test('a spent quota is left alone for a quarter of an hour', async () => {
  vi.useFakeTimers();
  const fetcher = vi.fn(async () => new Response('', { status: 429 }));
  const translator = createNewsTranslator({ fetcher });
  const part = spoken('Gold rises');
  // The waits add up: at 899 seconds the service is still left alone, at 900 it is asked again.
  for (const [wait, calls] of [
    [0, 1],
    [899_000, 1],
    [1000, 2],
  ]) {
    vi.advanceTimersByTime(wait);
    // A failed translation gives back the very same object.
    expect(await translator.part(part)).toBe(part);
    expect(fetcher).toHaveBeenCalledTimes(calls);
  }
});

test('a device that answers too late leaves only public headlines to the online service', async () => {
  vi.useFakeTimers();
  const fetcher = answering('En ligne');
  // A translation that never settles forces the time limit to act.
  const local = {
    availability: async () => 'available',
    create: async () => ({ translate: () => new Promise(() => {}) }),
  };
  const translator = createNewsTranslator({ fetcher, local });
  translator.prepare();
  // Lets the device finish its creation; without it, the private part would yield `undefined` at
  // once.
  await vi.advanceTimersByTimeAsync(0);
  const parts = Promise.all([translator.part(spoken('Open')), translator.part(spoken('Paid', false))]);
  // 850 milliseconds is the device's limit; after it, only the public headline goes online.
  await vi.advanceTimersByTimeAsync(850);
  expect((await parts).map(part => part?.text)).toEqual([
    'Nouvelle importante. En ligne.',
    'Nouvelle importante. Paid.',
  ]);
  expect(fetcher).toHaveBeenCalledTimes(1);
});
