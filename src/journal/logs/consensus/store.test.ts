/*
 * Checks how logged proposals are read back, merged, thinned out and written, from a single row up
 * to two stores on one memory area. The rows come from a real timeline fed with the fixture's
 * proposal, and the tests then change single fields of them. Times are offsets in ms from `asOf`,
 * where the unchanged row starts. The stores are loaded before they save, since until then a store
 * writes nothing.
 */
import { expect, test } from 'vitest';
import { hour } from '../../../market-time/time/clock';
import { createMemoryArea } from '../../../shell/storage/memory-area.fixture';
import type { TradeReasonSnapshot } from '../../reasons/types';
import { unpackReasons } from '../packed-reasons';
import type { ConsensusLogRow } from '../types';
import { asOf, proposal } from './proposals.fixture';
import { consensusLogStorageKey, mergeRecordedRow, retainRows, storedRow } from './rows';
import { createConsensusStore } from './store';
import { createConsensusTimeline } from './timeline';

/**
 * The changes go in last and `durationMs` isn't worked out again, so a changed time leaves the old
 * length until `storedRow` measures the row anew.
 */
function row(changes: Partial<ConsensusLogRow> = {}): ConsensusLogRow {
  const timeline = createConsensusTimeline({ instance: 'w' });
  timeline.observe(proposal());
  return { ...timeline.active!, ...changes };
}

/**
 * The text repeats the offset, so a merged row shows which copy its reasons came from.
 */
const reasonsAt = (after: number) => ({ packedReasons: String(after), reasonsAt: asOf + after });

test('a stored proposal is read with what it must have been', () => {
  const read = (changes: object) => storedRow(structuredClone({ ...row(), ...changes }));
  expect(read({})).toEqual(row());
  // The end lies before the last sight and is moved up to it, 10 ms after the start. 'active' is
  // no key of the captions, so the reason becomes 'interrupted'.
  expect(read({ lastSeen: asOf + 10, end: asOf, endReason: 'active' })).toMatchObject({
    end: asOf + 10,
    durationMs: 10,
    endReason: 'interrupted',
  });
  // A null end counts as open, and an open proposal has no reason for ending.
  expect(read({ end: null, endReason: 'stop' })).toMatchObject({ end: undefined, endReason: undefined });
  // An expiry must lie after the start. This one equals it, so the start plus the planned length
  // takes its place.
  expect(read({ expiresAt: asOf, plannedDurationMs: 600_000 })!.expiresAt).toBe(asOf + 600_000);
  // Reasons from 5 ms before the start can't belong to the proposal, and a verdict that forbids
  // must say why. Both are dropped while the row itself stays.
  const foreign = read({ ...reasonsAt(-5), technicalRisk: { allowed: false } });
  expect([foreign?.packedReasons, foreign?.technicalRisk]).toEqual([undefined, undefined]);
  // One broken rule is enough to lose the whole row: a stop of 21,801, for instance, lies above
  // the long's entry of 21,800.
  for (const wrong of [
    { grade: 'B−' },
    { stop: 21_801 },
    { mode: 'paper' },
    { lastSeen: asOf - 1 },
    { id: '' },
  ])
    expect(read(wrong)).toBeUndefined();
});

test('of two copies the latest state wins, with the earliest reasons of its life', () => {
  // The ended copy wins although the open one was seen later, at 90. Its life lasts until 30, so
  // reasons from 10 replace its own from 20, while those from 40 come too late. With another entry
  // it is a different trade and lends no reasons at all.
  const ended = row({ lastSeen: asOf + 20, end: asOf + 30, endReason: 'stop', ...reasonsAt(20) });
  const open = row({ lastSeen: asOf + 90, ...reasonsAt(10) });
  expect(mergeRecordedRow(ended, open)).toMatchObject({ endReason: 'stop', ...reasonsAt(10) });
  expect(mergeRecordedRow(ended, row({ lastSeen: asOf + 90, ...reasonsAt(40) }))).toBe(ended);
  expect(mergeRecordedRow(ended, { ...open, entry: 21_801 })).toBe(ended);
});

test('open proposals and those of the last day stay besides the newest ones', () => {
  const session = { sessionStart: asOf - hour, sessionEnd: asOf + hour };
  const replayed = Array.from({ length: 250 }, (_, index) =>
    row({ id: `r${index}`, mode: 'replay', start: asOf + index, end: asOf + hour }),
  );
  // Replayed rows are never recent, so they share the 200 places. After 24 hours the live row
  // still counts as recent through its session's end, which gives 200 + 1 open + 1 live. After 26
  // hours it needs a place too, but the replays r50 to r249 are newer and take them all.
  const kept = (now: number) =>
    retainRows([...replayed, row(), row({ id: 'live', end: asOf + 1, ...session })], 200, now);
  expect(kept(asOf + 24 * hour)).toHaveLength(202);
  expect(kept(asOf + 26 * hour)).toHaveLength(201);
  expect(kept(asOf + 26 * hour).some(({ id }) => id === 'r49')).toBe(false);
});

test('two windows write one log, and neither loses the proposals of the other', async () => {
  const area = createMemoryArea({ [consensusLogStorageKey]: ['noise', row({ id: 'old', end: asOf })] });
  const windows = ['a:1', 'b:1'].map(id =>
    createConsensusStore({ area, owned: () => [row({ id })], wallTime: () => asOf }),
  );
  await Promise.all(windows.map(store => store.load()));
  // Both saves run at once. The lock puts the merges in a row, and each reads the storage again
  // first, so the second finds what the first has written.
  await Promise.all(windows.map(store => store.save()));
  const stored = (await area.get())[consensusLogStorageKey] as ConsensusLogRow[];
  expect(stored.map(({ id }) => id).sort()).toEqual(['a:1', 'b:1', 'old']);
});

test('reasons that an older version stored are packed without losing what can be seen of them', async () => {
  const line = { price: 21_780.25, time: asOf - 60_000, end: asOf, label: 'Support' };
  const reasons: TradeReasonSnapshot[] = Array.from({ length: 40 }, (_, index) => ({
    id: `[1,"5m","level",${index}]`,
    side: 1,
    frame: '5m',
    label: `5 min · Support · ${index} tests`,
    contribution: 12.8289,
    description: 'Pondération technique : Structure 13,00 %. Poids de l’unité 5m : 19,13 %.',
    visual: { frame: '5m', unit: '5 min', lines: [line] },
  }));
  // This row carries plain `reasons` instead of a packed text, which makes the store pack them
  // while loading.
  const old = row({ id: 'old', end: asOf + 90, reasons, reasonsAt: asOf });
  const area = createMemoryArea({ [consensusLogStorageKey]: [old] });
  const store = createConsensusStore({ area, owned: () => [row()], wallTime: () => asOf });
  const timeline = createConsensusTimeline();
  timeline.restore(await store.load());
  timeline.observe(proposal());
  const [, known] = timeline.list();
  expect(await unpackReasons(await known.packedReasons!, known.reasonsAt!)).toEqual(reasons);

  await store.save();
  const stored = (await area.get())[consensusLogStorageKey] as ConsensusLogRow[];
  const copy = stored.find(({ id }) => id === 'old')!;
  expect(JSON.stringify(copy).length).toBeLessThan(JSON.stringify(old).length / 8);
  expect(storedRow(copy)).toMatchObject({ end: asOf + 90, packedReasons: copy.packedReasons });
  // A spoilt text gives an empty list instead of an error.
  expect(await unpackReasons(`x${await copy.packedReasons}`, asOf)).toEqual([]);
});

test('a log that is too heavy gives up its oldest reasons; a storage that takes nothing is tried again', async () => {
  const memory = createMemoryArea();
  let limit = 40;
  let now = asOf;
  const area = {
    ...memory,
    async set(values: Record<string, unknown>) {
      const rows = values[consensusLogStorageKey] as ConsensusLogRow[];
      // Counts rows with reasons in place of bytes. The store reacts to the failure itself and
      // doesn't look at the message.
      if (rows.filter(({ packedReasons }) => packedReasons).length > limit) throw new Error('QUOTA_BYTES');
      await memory.set(values);
    },
  };
  const rows = Array.from({ length: 50 }, (_, index) =>
    row({ id: `${index}`, start: asOf + index, lastSeen: asOf + index, end: asOf + 90, ...reasonsAt(60) }),
  );
  const store = createConsensusStore({ area, owned: () => rows, wallTime: () => now });
  const explained = async () => {
    const stored = (await memory.get())[consensusLogStorageKey] as ConsensusLogRow[] | undefined;
    return [
      store.failed,
      stored?.filter(({ packedReasons }) => packedReasons).map(({ id }) => id)[0],
      stored?.length,
    ];
  };
  await store.load();
  // With no room for reasons, even the lightened log with its 20 explained rows is refused, so
  // nothing gets stored.
  limit = 0;
  await store.save();
  expect(await explained()).toEqual([true, undefined, undefined]);
  limit = 40;
  // The clock hasn't moved since the failure, so this returns without an attempt although there
  // would be room now.
  await store.retry();
  expect(store.failed).toBe(true);
  now += 5000;
  await store.retry();
  // Of the 50 rows, the newest finished ones keep their reasons, beginning with '49'. The others
  // lose only their reasons, not their place in the log.
  expect(await explained()).toEqual([false, '49', 50]);
});
