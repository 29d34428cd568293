/*
 * Drives the whole automation over its own section markup, with a fixture market and with
 * recorders in place of ticket, voice and chart. `refresh` does nothing here, so a test moves the
 * clock and asks for updates itself through `pass`. What came of it is read from `seen`, from the
 * dialog and from the marks.
 */
import { afterEach, expect, test } from 'vitest';
import type { MarketState } from '../../feeds/types';
import { $ } from '../../shell/lookup';
import type { SizedIdea } from '../model/types';
import { createNarrator } from '../voice/narrator';
import { setupBiasTradeAutomation } from './automation';
import { testWorld } from './market.fixture';
import { automationSettings } from './rules/settings';
import markup from './views/dom.html?raw';

afterEach(() => document.body.replaceChildren());

function started(settings = {}) {
  // The content of a template is inert and isn't found by a lookup in the document, so the tags go
  // and their content stays.
  document.body.innerHTML = `<input id="price">${markup.replace(/<\/?template[^>]*>/g, '')}`;
  const { world, snapshot, needs } = testWorld();
  const seen = { prepared: [] as SizedIdea[], spoken: [] as (() => void)[], journalWaits: false, cue: false };
  const automation = setupBiasTradeAutomation({
    ...needs,
    narrator: createNarrator(
      { supported: true, stop() {}, say: (_text, { ended }) => void seen.spoken.push(ended) },
      on => (seen.journalWaits = on),
    ),
    historicalCriteria: () => 'NQ',
    show: cue => (seen.cue = cue !== undefined),
    prepare: idea => seen.prepared.push(idea),
    save: async () => true,
    refresh() {},
    watchArchive() {},
  });
  automation.configure(automationSettings({ horizons: [15], rr: 1, ...settings }));
  const pass = (ms = 0) => {
    world.now += ms;
    automation.update(snapshot());
  };
  return { world, seen, pass, automation, popup: $<HTMLDialogElement>('bias-auto-popup')! };
}

test('the popup opens without taking the keyboard, hands its order to the ticket and leaves a mark', () => {
  const { world, seen, pass, automation, popup } = started();
  $('price')!.focus();
  pass();
  expect([popup.open, document.activeElement?.id]).toEqual([true, 'price']);
  expect(automation.marks(world.state)).toEqual([]);
  $('bias-auto-prepare')!.click();
  // 31 s is still within the popup's pause of 120 s, so it stays closed and the mark can show.
  pass(31_000);
  const [{ entry, stop, target, quantity }] = seen.prepared;
  expect([popup.open, seen.cue]).toEqual([false, false]);
  expect(automation.marks(world.state)).toMatchObject([{ side: 'buy', entry, stop, target, quantity }]);
});

test('a replay of the past gets its popup after a live one', () => {
  const { world, pass, popup } = started();
  pass();
  $('bias-auto-close')!.click();
  Object.assign(world, { state: {} as MarketState, replay: true });
  // An hour back makes the time since the last popup negative, which never exceeds the pause: it
  // opens only because a jump resets `lastPopup`.
  pass(-60 * 60_000);
  expect(popup.open).toBe(true);
});

test('without the popup the six steps are read once, and the journal gets voice and chart back', () => {
  const { seen, pass } = started({ audio: true, popup: false });
  pass();
  expect(seen).toMatchObject({ journalWaits: true, cue: true });
  // The loop also reaches callbacks pushed while it runs, so a step spoken only after the previous
  // one gets its end too.
  for (const ended of seen.spoken) ended();
  pass(31_000);
  expect(seen.spoken).toHaveLength(6);
  expect(seen).toMatchObject({ journalWaits: false, cue: false });
});
