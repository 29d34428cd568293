/*
 * Checks which slice the journal names at a given time, how closures are bounded, when the
 * signature changes and how a custom calendar is read. Times are written with their New York
 * offset, so the results don't depend on the machine's zone. The last test follows the same
 * context into the spoken and drawn cue.
 */
import { expect, test } from 'vitest';
import { currentJournalSession } from './clock';
import { sessionCue } from './session-cue';

const at = (text: string) => Date.parse(text);
/**
 * Shows month, day and time in UTC, so New York hours appear shifted by five hours in winter and
 * four in summer. An undefined time passes through.
 */
const iso = (time: number | undefined) => time && new Date(time).toISOString().slice(5, 16);

// Several cases sit on either side of a limit: one second before 17:00 on Friday is still a
// session, and 17:00 itself is closed.
test.each([
  ['2026-01-07T08:15-05:00', 'Pre NY + Economic Data / Earnings Before Open'],
  ['2026-01-07T08:45-05:00', 'Economic Data / Earnings Before Open'],
  ['2026-01-07T15:55-05:00', 'NY Power Hour + NY MOC'],
  ['2026-01-07T21:00-05:00', 'Asia Session'],
  ['2026-01-09T16:59:59-05:00', 'NY Close'],
  ['2026-01-09T17:00-05:00', 'Fermeture de fin de semaine'],
  ['2026-01-11T17:59:59-05:00', 'Fermeture de fin de semaine'],
  ['2026-01-11T18:00-05:00', 'Aussie Session'],
  ['2026-01-13T17:00-05:00', 'Pause Globex'],
  ['2026-01-13T18:00-05:00', 'Aussie Session'],
  // The night on which New York skips an hour.
  ['2026-03-08T19:00-04:00', 'Aussie Session'],
])('the session at %s is %s', (time, names) => {
  const { label, overlays } = currentJournalSession(at(time))!;
  // The primary slice comes first, then its overlays, so the order is tested as well as the names.
  expect([label, ...overlays.map(overlay => overlay.label)].join(' + ')).toBe(names);
});

test('a closure tells its bounds over a clock change', () => {
  const context = currentJournalSession(at('2026-03-07T12:00-05:00'))!;
  // Friday 17:00 is 22:00 UTC in winter time and Sunday 18:00 is 22:00 UTC in summer time: the
  // closure lasts 48 hours instead of the usual 49.
  expect([iso(context.start), iso(context.scheduledEnd)]).toEqual(['03-06T22:00', '03-08T22:00']);
  expect(context).toMatchObject({ isTrading: false, closedReason: 'weekend', spans: [] });
});

test('the signature changes with the active slices only', () => {
  const signature = (time: string) => currentJournalSession(at(time))!.signature;
  // Nine minutes pass without a slice starting or ending, so the signature must stay the same
  // though the time read differs.
  expect(signature('2026-01-07T15:40-05:00')).toBe(signature('2026-01-07T15:49-05:00'));
  expect(signature('2026-01-07T15:49-05:00')).not.toBe(signature('2026-01-07T15:50-05:00'));
});

test('a calendar of its own may cross midnight; entries without sense are dropped', () => {
  const calendar = [
    { label: 'Nuit', from: '22:00', to: '02:00' },
    { label: 'Soir', from: '20:00', to: '24:00' },
    { label: 'Vide', from: '09:00', to: '09:00' },
    { label: 'Fausse', from: '25:00', to: '26:00' },
    { label: ' ', from: '00:00', to: '24:00' },
  ];
  const read = (time: string) => {
    const { label, start, scheduledEnd, overlays } = currentJournalSession(at(time), { calendar })!;
    return [label, iso(start), iso(scheduledEnd), overlays.length];
  };
  // At 01:00 the slice is the one begun the evening before: 22:00 to 02:00 in New York is 03:00 to
  // 07:00 UTC on the 8th.
  expect(read('2026-01-08T01:00-05:00')).toEqual(['Nuit', '01-08T03:00', '01-08T07:00', 0]);
  // Two slices run at 23:00. "Nuit" started last and is the primary, which leaves "Soir" as the
  // one overlay.
  expect(read('2026-01-07T23:00-05:00')).toEqual(['Nuit', '01-08T03:00', '01-08T07:00', 1]);
  // The empty slice starts at this very minute, yet it must not be found.
  expect(read('2026-01-08T09:00-05:00')[0]).toBe('Aucune tranche configurée');
});

test('the cue says the session and shows its band; a closure has none', () => {
  const { text, visual } = sessionCue(at('2026-01-07T08:15-05:00'))!;
  expect(text).toBe(
    'Selon le découpage horaire du journal, nous sommes dans la session Pre NY, de 07 h 00 à 08 h 30, heure de New York. La plage Economic Data / Earnings Before Open, de 08 h 00 à 09 h 30, est également active.',
  );
  expect(visual.title).toBe('Session · Pre NY + Economic Data / Earnings Before Open');
  expect(visual.sessionFocus).toMatchObject({
    label: 'Pre NY · 07:00–08:30 NY',
    overlays: [{ label: 'Economic Data / Earnings Before Open · 08:00–09:30 NY' }],
  });
  // The 10th is a Saturday, so there is a cue but no band to draw.
  expect(sessionCue(at('2026-01-10T12:00-05:00'))!.visual.sessionFocus).toBeUndefined();
  expect(sessionCue(Number.NaN)).toBeUndefined();
});
