/*
 * Drives a journal player through a speech engine worked by hand: `finish`, `start` and `fail`
 * stand for what a voice would report, so no test waits for real speech. `setup` gives the player
 * a first market, switches one way of reading on and returns `pass`, which hands over later
 * markets. Each report text carries the price of its snapshot, so the list of spoken texts shows
 * both the order of the parts and which data they were built from. Cues sent to the chart are
 * collected in `shown`, where undefined means that the chart was cleared.
 */
import { expect, test } from 'vitest';
import { journalAudioSections } from '../arguments/audio-sections';
import type { VoicePart } from '../arguments/types';
import type { JournalPass } from '../pass/record';
import type { DecisionCue, VisualCue } from '../types';
import { createSpeechEngine } from './engine';
import { createJournalPlayer } from './player';
import { speechByHand } from './spoken-by-hand.fixture';
import type { JournalReport, LiveReading, ReadingMode, VoiceSnapshot } from './types';

/**
 * The offset is written out, so the spoken New York time of 10 h 00 doesn't depend on the time
 * zone of the machine.
 */
const start = Date.parse('2026-03-06T10:00-05:00');

/**
 * `snapshotOf` turns this short form into a snapshot; a field left out means a price of 100 at
 * `start`, with quotes running and the market open.
 */
interface Market {
  price?: number;
  /**
   * Seconds after `start`, fractions allowed: 9.98 is 9980 ms.
   */
  at?: number;
  /** The quotes have stopped. */
  stale?: boolean;
  closed?: boolean;
  call?: DecisionCue;
  live?: LiveReading;
  /**
   * Not part of the snapshot: `pass` hands it to `take` beside the time.
   */
  replay?: boolean;
}

/**
 * The quote gets the time of its own pass, so it only grows old when the player's clock runs ahead
 * of the snapshot. Horizon and session signature stay the same, because a change of either could
 * make `take` start the report again.
 */
function snapshotOf({ price = 100, at = 0, stale, closed, call, live }: Market): VoiceSnapshot {
  const now = start + at * 1000;
  // Holds just the fields that these tests need, hence the cast through `unknown` below.
  const pass = {
    market: { now, quote: { price, time: now } },
    session: { cue: { signature: 'ny', context: { isTrading: !closed } } },
    call,
  };
  return {
    horizon: '5m',
    pass: pass as unknown as JournalPass,
    live,
    sessionOnly:
      stale || closed ? { liveKey: 'voiceSession', signature: 'ny', text: 'Session seule.' } : undefined,
  };
}

/** A report of three parts that tell the price of their moment. */
const report: JournalReport = {
  // The order is fixed and the filter goes by section name, not by key: unticking `rsi` drops
  // `report:rsi`.
  keys: (_, { includes }) =>
    ['selected-trend', 'report:rsi', 'closing-trade'].filter(key => includes(section[key])),
  part(liveKey, { pass }) {
    const price = pass.market.quote?.price;
    // Just the closing part carries the trade call, so the call isn't shown before that part is
    // reached.
    const decision = liveKey === 'closing-trade' ? callOf(pass) : undefined;
    return {
      liveKey,
      audioSection: section[liveKey],
      text: `${section[liveKey]} ${price}`,
      visual: { title: section[liveKey], decision },
    };
  },
  evidence: () => [],
  order: parts => parts,
  present: part => part,
  decision: ({ pass }) => callOf(pass),
};
const section: Record<string, string> = {
  'selected-trend': 'trend',
  'report:rsi': 'rsi',
  'closing-trade': 'closing',
};
const callOf = (pass: JournalPass) => (pass as unknown as Market).call;

/**
 * `without` names the sections that are unticked from the outset.
 */
function setup(mode: ReadingMode, market: Market = {}, without: readonly string[] = []) {
  const hand = speechByHand();
  const engine = createSpeechEngine(hand.platform);
  const shown: (VisualCue | undefined)[] = [];
  // Returned to the tests, which add names while the player runs; `included` sees them at once,
  // but the reading adapts on `filterChanged`.
  const unticked = new Set<string>(without);
  const player = createJournalPlayer({
    engine,
    report,
    show: cue => shown.push(cue),
    included: name => !unticked.has(name),
    changed() {},
    clock: () => 0,
  });
  const pass = (next: Market = {}) =>
    player.take(snapshotOf(next), { now: start + (next.at ?? 0) * 1000, replay: next.replay ?? false });
  // The market comes before the switch, so the report starts with data at once instead of saying
  // that it waits.
  pass(market);
  player.toggle(mode);
  return { ...hand, player, shown, unticked, pass };
}

const event = { title: 'ISM', currency: 'USD' };
/**
 * `at` is the moment of the announcement and `seconds` the time left: `soon(1, 45)` speaks at
 * second 1 of an event at second 46.
 */
const soon = (at: number, seconds: number, replay = false) => ({
  time: start + at * 1000,
  replay,
  events: [{ ...event, time: start + (at + seconds) * 1000, stars: 4 }],
});

test('each part tells the newest data; a countdown comes between two of them', () => {
  const { texts, finish, pass, player, shown } = setup('audio');
  finish();
  // `rsi 100` is already being said here, so the new price first shows up in the closing part.
  pass({ price: 101, at: 1 });
  player.announce(soon(1, 45));
  finish();
  finish();
  finish();
  expect(texts()).toEqual([
    'trend 100',
    'rsi 100',
    'Annonce économique. Dans 45 secondes. ISM. À 10 h 00, heure de New York.',
    'closing 101',
  ]);
  // The report is complete, and a newer price alone doesn't begin it again.
  pass({ price: 102, at: 60 });
  expect(texts()).toHaveLength(4);
  // The countdown sends no cue of its own, so nothing lies between `rsi` and `closing` but the
  // clearing.
  expect(shown.map(cue => cue?.title)).toEqual(['trend', undefined, 'rsi', undefined, 'closing', undefined]);
});

test('a pause holds the part; after one between two parts the next is the newest', () => {
  const { texts, finish, pass, player } = setup('audio');
  player.togglePause();
  expect(player.state).toMatchObject({
    paused: true,
    disabled: true,
    status: expect.stringMatching('pause'),
  });
  // The part ends during the pause, and the next one must wait for the second `togglePause`.
  finish();
  expect(texts()).toHaveLength(1);
  pass({ price: 105, at: 20 });
  player.togglePause();
  expect(texts()).toEqual(['trend 100', 'rsi 105']);
  player.step(-1);
  // The first step went back to `trend`; this one finds nothing before it and says nothing.
  player.step(-1);
  expect(texts().slice(2)).toEqual(['trend 105']);
  expect(player.state).toMatchObject({ index: 0, total: 3, hasPrevious: false, title: 'trend' });
});

test('without quotes the report waits; when the market closes only its last word is left', () => {
  const { texts, finish, pass } = setup('audio');
  // Stopped quotes and a closed market both set `sessionOnly`; `isTrading` is what tells them
  // apart.
  pass({ at: 1, stale: true });
  finish();
  expect(texts()).toEqual(['trend 100']);
  pass({ price: 103, at: 9 });
  expect(texts()).toEqual(['trend 100', 'rsi 103']);
  pass({ price: 104, at: 10, closed: true });
  finish();
  finish();
  expect(texts().slice(2)).toEqual(['closing 104']);
});

test('a part that another speaker cut off is said again', () => {
  const { texts, finish, player } = setup('audio');
  finish();
  // Silences `rsi` before it has ended, so it doesn't count as heard.
  player.suspend(true);
  expect(player.state.disabled).toBe(true);
  player.suspend(false);
  expect(texts()).toEqual(['trend 100', 'rsi 100', 'rsi 100']);
});

test('another choice of sections goes on where the report stood', () => {
  const { texts, finish, player, unticked } = setup('audio');
  finish();
  unticked.add('rsi');
  // `rsi` is cut off in the middle, and `trend`, already heard, isn't repeated.
  player.filterChanged();
  expect(texts()).toEqual(['trend 100', 'rsi 100', 'closing 100']);
  for (const name of ['trend', 'closing']) unticked.add(name);
  player.filterChanged();
  expect(player.state.status).toBe('Aucune analyse disponible parmi les éléments cochés.');
});

const call: DecisionCue = { side: 'buy', entry: 100, stop: 95, target: 110 };

test('a trade call that was said and no longer holds is withdrawn before anything else', () => {
  const { texts, finish, start: begin, pass, player, shown } = setup('audio', { call });
  finish();
  finish();
  // The closing part has to begin speaking, or the call wouldn't count as told and nothing could
  // be withdrawn.
  begin();
  expect(player.decision).toBe(call);
  // A price equal to the stop is enough to end the call.
  pass({ price: 95, at: 1, call });
  expect(texts().at(-1)).toBe(
    'Setup Long invalidé. Le prix a atteint le stop annoncé à 95. Je réévalue le scénario.',
  );
  expect(player.decision).toBeUndefined();
  expect(shown.at(-1)?.decision).toBeUndefined();
  // After the withdrawal the report starts from its first part, at the new price.
  finish();
  expect(texts().at(-1)).toBe('trend 95');
});

test('in silence the arrows walk through the parts, and the shown one follows the market', () => {
  const { texts, pass, player, shown } = setup('arguments');
  player.step(1);
  pass({ price: 101, at: 1 });
  expect(shown.at(-1)).toMatchObject({ title: 'rsi', manual: true, summary: ['rsi 101'] });
  expect(texts()).toEqual([]);
  // The same mode a second time switches the player off and clears the chart.
  player.toggle('arguments');
  expect(shown.at(-1)).toBeUndefined();
  expect(player.state).toMatchObject({ active: false, status: '' });
});

const signal = (id: string): VoicePart => ({ id, text: id, audioSection: 'retest', visual: { title: id } });
const live = { bias: { ...signal('up'), audioSection: 'trend' }, signals: [signal('retest')] };

test('in real time news come first, then what is due, then the market; all of it can be heard again', () => {
  const { texts, finish, pass, player } = setup('realtime', { live });
  // The market given to `setup` came before the mode was on and wasn't observed, so this pass
  // brings the first live reading.
  pass({ live, at: 1 });
  const time = start + 2000;
  player.announce({
    ...soon(2, 30),
    news: [{ kind: 'headline', title: 'La Fed surprend', time, stars: 5, source: 'Agence' }],
  });
  // The four calls end `up`, the headline, the countdown and `retest`, each of which lets the next
  // one start.
  for (let i = 0; i < 4; i++) finish();
  expect(texts()).toEqual([
    'up',
    'Nouvelle importante. La Fed surprend.',
    'Annonce économique. Dans 30 secondes. ISM. À 10 h 00, heure de New York.',
    'retest',
  ]);
  // From `retest` at index 3 the two steps lead over the countdown to the headline at index 1.
  player.step(-1);
  player.step(-1);
  expect(texts().at(-1)).toMatch(
    /^Annonce du .*, heure de New York\. Nouvelle importante\. La Fed surprend\.$/,
  );
  expect(player.state).toMatchObject({ index: 1, total: 4, hasNext: true, time });
});

test('old quotes silence the market, not the news', () => {
  const { texts, finish, pass, player } = setup('realtime');
  const time = start + 20_000;
  // Without events this only moves the player's clock to second 20, which makes the quote of
  // second 1 below 19 seconds old.
  player.announce({ time, replay: false, events: [] });
  pass({ live, at: 1 });
  expect(texts()).toEqual([]);
  expect(player.state.status).toBe(
    'Audio temps réel actif · en attente de cotations et de données techniques à jour.',
  );
  player.announce(soon(20, 50));
  finish();
  expect(texts()).toHaveLength(1);
  // A quote of second 21 is fresh again, so the market is heard.
  pass({ live, at: 21 });
  expect(texts().at(-1)).toBe('up');
});

test('while the report waits for its first data, its bar offers the pause and the sections', () => {
  for (const [without, status] of [
    [[], /données/],
    [journalAudioSections, /coche une analyse/],
  ] as const) {
    const { player } = setup('audio', {}, without);
    // Off, then on again with no snapshot: `setup` has always handed over a market, which must be
    // taken away first.
    player.toggle('audio');
    player.take(undefined, { now: start, replay: false });
    player.toggle('audio');
    expect(player.state.active).toBe(true);
    expect(player.state.status).toMatch(status);
  }
});

test('a refused voice switches the reading off and says why; the market is kept', () => {
  const { texts, fail, player } = setup('audio');
  fail('not-allowed');
  expect(player.mode).toBeUndefined();
  expect(player.state.status).toBe(
    'Chrome a suspendu la synthèse vocale. Clique sur Audio analyse pour relancer.',
  );
  // Switching off kept the snapshot, so the report speaks at once without another pass.
  player.toggle('audio');
  expect(texts()).toEqual(['trend 100', 'trend 100']);
});

test('a replay that goes back starts the report again, a live clock that is corrected doesn’t', () => {
  const { texts, pass } = setup('audio', { at: 10 });
  // Live time never runs backwards in the player: 9.98 after 10 stays 10 and the report goes on.
  pass({ at: 9.98, price: 101 });
  expect(texts()).toHaveLength(1);
  // The change from live to replay starts the report again by itself; the step from 6 to 2 below
  // does so because it goes back.
  pass({ at: 5, price: 90, replay: true });
  pass({ at: 6, price: 91, replay: true });
  expect(texts()).toEqual(['trend 100', 'trend 90']);
  pass({ at: 2, price: 80, replay: true });
  expect(texts().at(-1)).toBe('trend 80');
});
