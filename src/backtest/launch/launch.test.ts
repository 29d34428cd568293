import { expect, test } from 'vitest';
import { ruleOf } from '../run/config.fixture';
import { readSettings, unsupportedFrame } from './config';
import { earningsEvents, economicEvents } from './events';
import { checkSubmission, type Submission } from './submission';

/**
 * A unit shorter than the usual form's bars of 60,000 ms, so that the source matters.
 */
const rules = { entry: [ruleOf({ frame: '30s' })], exit: [] };
/**
 * Midnight in New York is 05:00 UTC on these winter dates, which matches the bounds in formOf.
 */
const period = { start: Date.parse('2026-03-02T05:00Z'), end: Date.parse('2026-03-04T05:00Z') };
const journal = { journalUnitEnabled: (key: string) => key === '5m', journalWeights: () => undefined };

function formOf(fields: Record<string, string | File>): FormData {
  const data = new FormData();
  const usual = {
    source: 'zirivez',
    resolution: '60000',
    start: '2026-03-02T00:00',
    end: '2026-03-04T00:00',
    side: '1',
  };
  for (const [name, value] of Object.entries({ ...usual, ...fields })) data.set(name, value);
  return data;
}

// The first start doesn't exist: New York clocks jump from 02:00 to 03:00 that night. The bias
// case ticks a bearish strength while the usual side, 1, is a buy.
test.each([
  [{ start: '2026-03-08T02:30', end: '2026-03-09T00:00' }, 'Vérifie la période'],
  [{ scale: 'on', leverage: '0', maximum: '2' }, 'levier maximal'],
  [{ customStart: '10:00' }, 'séance personnalisée'],
  [{ biasEntryEnabled: 'on', 'backtest-bias-5m': 'bear-weak' }, 'biais directionnel'],
  [{ source: 'ticks' }, 'Sélectionne le fichier'],
])('a form is refused: %o', (fields, message) => {
  expect(checkSubmission(formOf(fields), rules)).toContain(message);
});

test('an untouched bound of a file period stands for its exact time', () => {
  // Only startValue equals the form's text, so the start becomes the exact first time, 7.25 s past
  // midnight. The end is read from the form, and an end of 1 in the result would reveal a mix-up.
  const found = {
    first: period.start + 7250,
    last: 0,
    end: 1,
    startValue: '2026-03-02T00:00',
    endValue: 'other',
  };
  // The file needs a name, as filesOf drops those without one.
  const data = formOf({ source: 'ticks', files: new File([], 'a.txt') });
  expect(checkSubmission(data, rules, found)).toMatchObject({ start: found.first, end: period.end });
});

test('the settings of a form, and the units that its source lacks', () => {
  const read = (fields: Record<string, string>) =>
    readSettings({ data: formOf(fields), ...rules, ...period } satisfies Submission, journal);
  const settings = read({
    customStart: '22:00',
    customEnd: '01:30',
    loserH: '1',
    loserS: '5',
    newsUse: 'on',
    newsBefore: '3',
  });
  expect(settings).toMatchObject({ sessions: [[1320, 90]], loser: 3_605_000, biasFrames: ['5m'] });
  // Fields left out read as 0 and an unticked box as false; earnings, not ticked, has no entry.
  expect(settings.eventPolicies).toEqual({ news: { allow: false, before: 3, after: 0, cap: 0 } });
  // In turn: minute bars can't build 30 s, trades can, and a bias entry ignores the entry rules.
  const variants: Record<string, string>[] = [{}, { source: 'ticks' }, { biasEntryEnabled: 'on' }];
  expect(variants.map(read).map(unsupportedFrame)).toEqual(['30s', undefined, undefined]);
});

test('releases become news, and a month of official dates only is not called complete', async () => {
  const time = period.start + 3_600_000;
  const calendar = {
    // One month from each list makes the two incomplete months in the note.
    loadHistory: async () => ({ failures: [{ month: '2026-02' }], blsMonths: ['2026-03'] }),
    // The cancelled release and the one from 1970 drop out. The all-day one ends at the next New
    // York midnight.
    getEvents: () => [{ time, kind: 'High' }, { time, allDay: true }, { time, cancelled: true }, { time: 0 }],
  };
  expect(await economicEvents(calendar, period, { signal: new AbortController().signal, say() {} })).toEqual({
    events: [
      { kind: 'news', time, dateOnly: false },
      { kind: 'news', time, dateOnly: true, end: Date.parse('2026-03-03T05:00Z') },
    ],
    notes: ['2 mois macro sans couverture complète'],
  });
});

test('earnings follow the typed symbols', () => {
  const getEarnings = () =>
    ['NVDA', 'AAPL', 'MSFT'].map(symbol => ({ symbol, time: period.start, end: period.end, dateOnly: true }));
  // No symbol keeps all three; case and separators don't matter; an unknown symbol keeps none.
  expect(
    ['', ' nvda;msft,', 'X'].map(typed => earningsEvents({ getEarnings }, period, typed).events.length),
  ).toEqual([3, 2, 0]);
});
