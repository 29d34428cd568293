/*
 * Checks the spoken report through its public methods: a fixture pass is wrapped in a snapshot, a
 * scope picks the sections, and the parts that come back are judged by their text, order and keys.
 * The `read` helper lists the parts, has each one built by key and then puts them in order.
 * Reports are made afresh inside the tests because a report remembers what it built, while the
 * fixture pass is shared and varied only through copies.
 */
import { expect, test, vi } from 'vitest';
import { journalSectionInMode } from '../../arguments/audio-sections';
import type { JournalPass } from '../../pass/record';
import { reportParts } from '../report-list';
import { voiceSnapshot } from '../take-pass';
import type { ReadingScope, VoiceSnapshot } from '../types';
import { createReport } from './build';
import { testCall, testPass, withTrade } from './pass.fixture';

/**
 * Lets through every section that the mode allows, apart from the one named by `without`; with no
 * name given, nothing more is held back.
 */
const scopeOf = (mode: 'audio' | 'arguments', without?: string): ReadingScope => ({
  mode,
  includes: section => section !== without && journalSectionInMode(section, mode),
});
/**
 * One object serves as the default scope, since a report keeps its parts only while it is handed
 * the very same scope.
 */
const audio = scopeOf('audio');
const pass = testPass();
const snapshotOf = (of: JournalPass): VoiceSnapshot => ({ horizon: '15m', pass: of });

function read(snapshot: VoiceSnapshot, scope = audio) {
  const report = createReport({});
  const parts = reportParts(report, snapshot, scope, key => report.part(key, snapshot, scope));
  return report.order(parts, snapshot, scope).filter(({ text }) => text);
}

test('reads a morning without the trade, the grades and the statistics', () => {
  const parts = read(snapshotOf(pass));
  const sections = parts.map(({ audioSection }) => audioSection);
  expect(sections.slice(0, 3)).toEqual(['conclusion', 'session', 'session']);
  expect(parts.at(-1)!.text).toBe('Décision finale. Attendre.');
  expect(new Set(sections).size).toBeGreaterThan(15);
  for (const { text } of parts) expect(text).not.toMatch(/undefined|NaN|null|—|\[object/);
  // A set as large as the list means that no two parts say the same text.
  expect(new Set(parts.map(({ text }) => text)).size).toBe(parts.length);
});

test('is shorter when it is heard than when it is shown', () => {
  const lengthOf = (mode: 'audio' | 'arguments') =>
    read(snapshotOf(pass), scopeOf(mode))
      .filter(({ liveKey }) => liveKey?.startsWith('report:trend:') || liveKey === 'report:structure')
      .reduce((sum, { text }) => sum + text!.length, 0);
  expect(lengthOf('audio')).toBeLessThan(lengthOf('arguments'));
});

test('has a place of its own for the grade only without the trade call', () => {
  const { keys } = createReport({});
  // With the trade in scope, the grade reaches the listener through the trade call, so a key of
  // its own would tell it twice.
  expect(keys(snapshotOf(pass), audio)).not.toContain('setup-qualification');
  const others = keys(snapshotOf(pass), scopeOf('audio', 'trade'));
  expect(others.slice(0, 2)).toEqual(['setup-qualification', 'voiceSession']);
});

test('waits once the price has come to the stop or the target', () => {
  const closing = (price: number) => {
    const proposed = withTrade(pass, {}, { decision: testCall() });
    // The quote is dated at the pass's own now, so that only its price differs between the calls.
    const market = { ...proposed.market, quote: { price, time: pass.market.now } };
    return createReport({}).part('closing-trade', snapshotOf({ ...proposed, market }), audio)?.text;
  };
  expect(closing(20_000)).toBe(
    'Décision finale. Prendre un Long avec un ordre limite à 20000. Objectif TP à 20030. Stop SL à 19980.',
  );
  // 19980 is the stop and 20030 the target of the test call, so merely touching either level is
  // enough to end the trade.
  for (const price of [19_980, 20_030]) expect(closing(price)).toBe('Décision finale. Attendre.');
});

test('says nothing of a market whose prices are old', () => {
  const stale = withTrade({ ...pass, market: { ...pass.market, live: false } }, {}, { decision: testCall() });
  // `snapshotOf` sets no `sessionOnly` mark, and that mark is what silences the parts, so this
  // snapshot has to come from `voiceSnapshot`.
  const snapshot = voiceSnapshot(stale)!;
  const report = createReport({});
  const said = report.keys(snapshot, audio).filter(key => report.part(key, snapshot, audio));
  expect(said).toEqual(['closing-trade']);
  expect(report.decision(snapshot)).toBeUndefined();
  expect(report.part('closing-trade', snapshot, audio)!.text).toBe('Décision finale. Attendre.');
});

test('asks a failing reader once for the same data', () => {
  const recognition = vi.fn(() => {
    throw new Error('no forecast');
  });
  const report = createReport({ recognition });
  const snapshot = snapshotOf(pass);
  expect(() => report.part('recognition-conclusion', snapshot, audio)).toThrow('no forecast');
  // The first call stored the key with undefined before the reader threw; the second finds that
  // entry and returns quietly.
  expect(report.part('recognition-conclusion', snapshot, audio)).toBeUndefined();
  expect(recognition).toHaveBeenCalledTimes(1);
});

test('a unit that fails leaves the report with the trend of the chosen one', () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
  // Fails for one unit only and passes the other keys on, so the rest of the report has real rows
  // to work with.
  const chartRow = (key: string) => {
    if (key === '1d') throw new Error('No such day');
    return pass.units.chartRow(key);
  };
  const parts = read(snapshotOf({ ...pass, units: { ...pass.units, chartRow } }));
  expect(parts.map(({ liveKey }) => liveKey)).toEqual(
    expect.arrayContaining(['selected-trend', 'closing-trade']),
  );
  logged.mockRestore();
});
