/*
 * Drives the whole recognition controller with made-up charts and a request that stays open until
 * the test answers or fails it. A test opens a controller, feeds it views at chosen times and then
 * looks at the queries sent and the forecast told. Since the clock is part of the view, forecasts
 * can age without real waiting; only the patience and the search timeout need fake timers.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { MarketState } from '../../feeds/types';
import { minute } from '../../market-time/time/clock';
import type { Bar } from '../../market-time/types';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import { resultOf } from '../forecast/result.fixture';
import type { RecognitionQuery } from '../search/types';
import { type RecognitionNeeds, setupChartRecognition } from './controller';
import { type RecognitionView, recognitionSnapshot } from './snapshot';

/**
 * 10:00 in New York, still on winter time.
 */
const ten = Date.parse('2026-03-06T15:00:00Z');
const market = { contract: { name: 'MNQH6', tickSize: 0.25 } } as MarketState;
/**
 * Evenly rising bars, where `last` is the start of the newest one. A bar closes one point above
 * its open, where the next one opens.
 */
const rising = (count: number, minutes: number, last: number) =>
  Array.from({ length: count }, (_, index) => {
    const o = 100 + index;
    return {
      time: last - (count - 1 - index) * minutes * minute,
      o,
      h: o + 2,
      l: o - 1,
      c: o + 1,
      v: 1,
    } as Bar;
  });

/** A rising chart whose forming candle began at 10:00, so many minutes later. */
function viewOf(minutes: number, later = 0): RecognitionView {
  // The thirtieth bar begins at 10:00 and is the running one, so 29 are closed.
  const bars = rising(30, minutes, ten);
  const unit = { key: `${minutes}m`, label: `${minutes} min`, minutes };
  const source = { closed: bars.slice(0, -1), current: bars.at(-1), revision: 0 };
  return { state: market, unit, unitKey: unit.key, now: ten + later * minute, bars, source };
}
const at = (later: number) => ({ market, frame: '5m', now: ten + later * minute });

/**
 * Opens a controller on a first view. The searches are collected in order, so searches[0] is the
 * first one asked.
 */
async function open(stored = {}, needs: Partial<RecognitionNeeds> = {}, first = viewOf(5)) {
  const searches: { query: RecognitionQuery; answer(): Promise<void>; fail(text: string): Promise<void> }[] =
    [];
  const recognition = setupChartRecognition({
    storage: createMemoryArea(stored),
    changed() {},
    readFile: async () => ({ bars: rising(20, 5, 0), minutes: 5, totalBars: 20, start: 0, end: 0 }),
    request: (query, _progress, signal) =>
      new Promise((resolve, reject) => {
        // An aborted request rejects, so a cancelled search comes to an end without an answer.
        signal.addEventListener('abort', () => reject(signal.reason));
        searches.push({
          query,
          answer: async () => resolve(resultOf(query)),
          fail: async text => reject(new Error(text)),
        });
      }),
    ...needs,
  });
  // Capture starts no search before the state is ready, so the restored settings are awaited
  // first.
  await recognition.restored;
  recognition.capture(first);
  return { recognition, searches, state: recognition.state };
}

afterEach(() => void vi.useRealTimers());

test('the forming candle is rebuilt from its closed minutes, or left out', () => {
  // Nine minutes from 10:00 to 10:08, of which only seven have closed at 10:07:30.
  const minutes = rising(9, 1, ten + 8 * minute);
  const shapeWith = (closed: Bar[]) =>
    recognitionSnapshot({ ...viewOf(15, 7.5), minuteSource: { closed, revision: 0 } }, 20).snapshot!;
  const whole = shapeWith(minutes);
  expect(whole).toMatchObject({ partialMinutes: 7, asOf: ten + 7 * minute, snapshotNote: undefined });
  // The rebuilt candle opens with the first minute at 100, has the seventh minute's high of 108
  // and close of 107, and the first one's low of 99.
  expect([whole.pattern.length, whole.pattern.at(-1)]).toEqual([
    20,
    { time: ten, o: 100, h: 108, l: 99, c: 107 },
  ]);
  // With a minute missing in the middle, the candle is left out and the data end at 10:00 again.
  expect(shapeWith(minutes.toSpliced(3, 1))).toMatchObject({
    partialMinutes: 0,
    asOf: ten,
    snapshotNote: expect.stringMatching(/^Bougie en cours exclue/),
  });
});

test('a forming day is rebuilt from all of its minutes', () => {
  const open = Date.parse('2026-03-04T18:00-05:00');
  const days = rising(13, 1440, open);
  // 900 minutes after 18:00 is 09:00 the next morning.
  const now = open + 900 * minute;
  const view = { ...viewOf(15), unitKey: '1d', unit: { key: '1d', label: '1 j' }, bars: days, now };
  // The last minute starts one minute before `now`, which puts the first exactly at the day's
  // open.
  const minuteSource = { closed: rising(900, 1, now - minute), revision: 0 };
  const source = { closed: days.slice(0, -1), current: days[12], revision: 0 };
  const { snapshot } = recognitionSnapshot({ ...view, source, minuteSource } as RecognitionView);
  expect(snapshot).toMatchObject({ partialMinutes: 900, snapshotNote: undefined });
});

test.each([
  [{ bars: [] }, /indisponible/],
  [{ unit: { key: '10s', label: '10 s', minutes: 1 / 6 } }, /commence à 1 minute/],
  [{ state: { contract: { name: 'ESZ5' } } as MarketState }, /NQ\/MNQ/],
  [{ bars: rising(12, 5, ten) }, /au moins 12/],
])('a chart that can’t be compared says why (%#)', (change, reason) => {
  // The change is spread last, so it overrides one part of a chart that is otherwise fit.
  expect(recognitionSnapshot({ ...viewOf(5), ...change }).refusal).toMatch(reason);
});

test('a forecast comes by itself, shrinks with time and never shows before its shape', async () => {
  const { recognition, searches, state } = await open({
    chartRecognitionSettings: { horizon: 20, length: 45 },
  });
  recognition.capture(viewOf(5, 0.5));
  expect(recognition.audioSummary(at(0.5)).summary).toMatchObject({ pending: true });
  // The second capture adds no search. The stored horizon of 20 arrives as 10, and the pattern has
  // just the 29 closed candles although 45 were set.
  expect(searches.map(({ query }) => [query.horizon, query.pattern.length])).toEqual([[10, 29]]);
  await searches[0].answer();
  const later = recognition.forecast(at(6));
  // Six minutes on, 4 of the 10 remain, and only the point at offset 10 still lies ahead.
  expect([later?.remaining, later?.meanPath.map(({ offset }) => offset)]).toEqual([4, [10]]);
  // Nothing is told after the end or before the data of the forecast.
  expect([recognition.forecast(at(10.5)), recognition.forecast(at(-1))]).toEqual([undefined, undefined]);

  // Turning the drawing off hides the forecast on the chart, but the audio summary keeps it.
  recognition.choose({ draw: false });
  expect([recognition.forecast(at(1)), recognition.audioSummary(at(1)).forecast?.sampleSize]).toEqual([
    undefined,
    50,
  ]);
  // A view from before the result's data drops it.
  recognition.capture(viewOf(5, -1));
  expect(state.current).toBeUndefined();
});

test('the first forecast waits for the minutes, and one without the running candle is made again once', async () => {
  vi.useFakeTimers();
  const withMinutes = (closed: Bar[]) => ({
    ...viewOf(15, 7),
    minuteSource: { closed, revision: closed.length },
  });
  const whole = withMinutes(rising(7, 1, ten + 6 * minute));
  // An empty list without an error means that the minutes are still to come, so no search starts
  // yet.
  const quick = await open({}, {}, withMinutes([]));
  expect([quick.searches.length, quick.state.isAwaited]).toEqual([0, true]);
  // Once the seven minutes are there, the first search includes them and isn't provisional.
  quick.recognition.capture(whole);
  expect(quick.searches.map(({ query }) => query.asOf)).toEqual([ten + 7 * minute]);

  const { recognition, searches } = await open({}, {}, withMinutes([]));
  // The patience is used up at exactly 15 s, so the next pass searches without the running candle.
  vi.advanceTimersByTime(15_000);
  recognition.capture(withMinutes([]));
  await searches[0].answer();
  const asked = { market, frame: '15m', now: ten + 7 * minute };
  expect(recognition.forecast(asked)).toMatchObject({ asOf: ten, isProvisional: true });
  recognition.capture(whole);
  await searches[1].answer();
  expect(recognition.forecast(asked)).toMatchObject({ asOf: ten + 7 * minute, isProvisional: false });
  // The second result is no longer provisional, so the same view again asks nothing.
  recognition.capture(whole);
  expect(searches).toHaveLength(2);
});

test('a renewal takes the candle that has just ended, after 5 s also without a new one', async () => {
  // 10:10, when the candle that began at 10:05 ends and the first forecast's horizon is just over.
  const end = ten + 10 * minute;
  const bars = rising(30, 5, end - 5 * minute);
  const viewAt = (now: number, current?: Bar) => ({
    ...viewOf(5),
    ...{ now, bars: current === bars[29] ? bars : [...bars, current!] },
    source: { closed: bars, current, revision: 0 },
  });
  const next = { ...bars[29], time: end };
  // Either a new candle has appeared after 1.5 s, or 5 s have passed and the old one is still
  // given as current.
  for (const view of [viewAt(end + 1500, next), viewAt(end + 5000, bars[29])]) {
    const { recognition, searches } = await open();
    await searches[0].answer();
    // Half a second after the end the last candle may still be settling, so the expired forecast
    // isn't renewed yet.
    recognition.capture(viewAt(end + 500, bars[29]));
    expect(searches).toHaveLength(1);
    recognition.capture(view);
    expect(searches[1]?.query).toMatchObject({ asOf: end, partialMinutes: 0 });
    expect(searches[1].query.pattern.at(-1)?.time).toBe(end - 5 * minute);
  }
});

test('an answer that was overtaken is dropped, and a unit that comes back is searched again', async () => {
  const { recognition, searches, state } = await open();
  // The answer is given but not awaited, so the change of unit below runs before the controller
  // can take it.
  const answered = searches[0].answer();
  recognition.capture({ ...viewOf(5), unitKey: 'tick', unit: undefined });
  await answered;
  expect([state.current, state.search]).toEqual([undefined, undefined]);
  // The shape is the same as in the first search, yet it is searched again because the change of
  // unit started the state over.
  recognition.capture(viewOf(5));
  expect(searches).toHaveLength(2);
  // Switching off drops the running search, and its late answer leaves no result.
  recognition.setRecognitionEnabled(false);
  await searches[1].answer();
  expect([state.current, state.search]).toEqual([undefined, undefined]);
});

test('a failed search waits for another archive; a silent one ends after three minutes', async () => {
  vi.useFakeTimers();
  const { recognition, searches, state } = await open();
  await searches[0].fail('Aucune archive.');
  // The failed attempt still counts, so a later pass doesn't repeat it.
  recognition.capture(viewOf(5, 1));
  expect([searches.length, recognition.audioSummary(at(1)).summary]).toEqual([
    1,
    { status: 'Aucune archive.' },
  ]);
  // A changed archive could give another answer, so the next capture may search again.
  recognition.archiveChanged();
  recognition.capture(viewOf(5, 1));
  // Nobody answers the second search; after 180,000 ms it is cancelled and the state is free
  // again.
  await vi.advanceTimersByTimeAsync(180_000);
  expect([searches.length, state.status, state.search]).toEqual([2, 'Recherche annulée.', undefined]);
});

test('the analysis of a file is never told as the forecast of the chart', async () => {
  const storage = createMemoryArea();
  // Storage that refuses to write must not stop the import; the status only adds that the file
  // wasn't remembered.
  vi.spyOn(storage, 'set').mockRejectedValue(new Error('full'));
  const { recognition, searches, state } = await open({}, { storage });
  await searches[0].answer();
  recognition.setSettingsOpen(true);
  await recognition.importFile(new File([], 'nq.csv'), 'NY');
  // The second search is that of the file, which the import started by itself.
  await searches[1].answer();
  expect(state.fileStatus).toMatch(/^nq\.csv · 20 bougies lues .* Référence non mémorisée/);
  // One minute on, the chart's own forecast from 10:00 is still what the summary tells.
  expect(recognition.audioSummary(at(1)).summary).toMatchObject({ allowJournal: true, asOf: ten });
  // After 11 minutes that forecast has expired, and the file's result doesn't take its place.
  expect(recognition.audioSummary(at(11))).toMatchObject({
    summary: { allowJournal: false },
    forecast: undefined,
  });
});
