/*
 * Pins the French wording in which gaps, session windows, the archive, the Asia and Europe
 * sequence and opening tests are shown and spoken. Some inputs are literal readings; the window
 * test runs made-up minutes through assessSessionBias and sessionBiasContribution before the
 * choices are built. Texts pass through plain first, so that the expectations can be typed with
 * ordinary spaces.
 */
import { expect, test } from 'vitest';
import type { VisualCue } from '../types';
import { openingGapCue } from './gap-cue';
import { testMinutes } from './minutes.fixture';
import { openingTestChoices } from './opening-tests';
import { sessionBiasChoices } from './session-choices';
import type { OpeningGapReading, SessionWindowReading } from './types';
import { assessSessionBias, sessionBiasContribution } from './window-bias';

const at = (text: string) => Date.parse(text);
/**
 * French number formatting puts no-break and narrow no-break spaces between digits and before
 * signs; without this replacement the literals would not match.
 */
const plain = (text: string | undefined) => text?.replace(/[\u00a0\u202f]/g, ' ');

/**
 * A rising gap from 20,000 to 20,010, of which a given number of points is filled. Status and
 * remainder follow from that number, and the extra fields come last so that they can override
 * anything.
 */
function gap(covered: number, more: Partial<OpeningGapReading> = {}): OpeningGapReading {
  const status = covered === 10 ? 'filled' : covered > 0 ? 'partial' : 'open';
  return {
    opening: 'ny',
    start: at('2026-01-07T09:30-05:00'),
    closeTime: at('2026-01-06T15:59-05:00'),
    previousCloseAt: at('2026-01-06T16:00-05:00'),
    openPrice: 20_010,
    previousClose: 20_000,
    change: 10,
    size: 10,
    direction: 1,
    covered,
    remaining: 10 - covered,
    status,
    inProgress: false,
    ...more,
  };
}

test('the opening gap is told with its two prices and its fill', () => {
  const { text, speech, description } = openingGapCue(gap(4, { inProgress: true }))!;
  // 10 of 20,000 points are 0.05 per cent, and 4 of 10 points filled are 40 per cent. A rising gap
  // is filled by falling prices, hence the bearish word for the fill.
  expect(plain(text)).toBe(
    'Gap haussier NY · +10 pts (+0,05 %) · Clôture NY 16 h 00 à 20 000,00 → Ouverture NY 9 h 30 à 20 010,00 · comblement baissier en cours (40 %) · 6,00 pts restants',
  );
  expect(plain(speech)).toBe(
    'Gap haussier NY de 10 points, soit 0,05 pour cent entre la clôture précédente et l’ouverture. comblement baissier en cours. 40 % comblé.',
  );
  expect(plain(description)).toMatch(/^Clôture précédente le 6 janv\.?,? 16 h 00 NY\. /);
});

// Rounding must not claim a state that isn't reached. 0.005 of 10 points is 0.05 per cent and
// reads as less than 0.1 instead of zero; 9.996 is 99.96 per cent and stays at 99.9 although the
// remainder already shows as 0.00.
test.each([
  [0, 'ouvert (0 %) · 10,00 pts restants'],
  [0.005, 'partiellement comblé (moins de 0,1 %) · 10,00 pts restants'],
  [9.996, 'partiellement comblé (99,9 %) · 0,00 pts restants'],
  [10, 'comblé (100 %)'],
])('with %s of 10 points the gap is %s', (covered, state) => {
  // The brackets are escaped because the state is used as a pattern, and the end anchor proves
  // that a filled gap mentions no remainder.
  expect(plain(openingGapCue(gap(covered))!.text)).toMatch(new RegExp(`${state.replace(/[()]/g, '\\$&')}$`));
});

test('a session window tells its move and what it counts; a waiting one says so', () => {
  // The closes climb by 4 points a minute, so the tenth one stands at 21,036, which is 36 points
  // or 0.1714 per cent above the open.
  const closed = testMinutes('2026-01-07T09:30-05:00', '2026-01-07T09:40-05:00', index => 21_000 + 4 * index);
  const read = (clock: string) => {
    const reading = assessSessionBias({ closed }, at(`2026-01-07T${clock}-05:00`), { tickSize: 0.25 });
    return sessionBiasChoices(sessionBiasContribution(reading, 15))[0];
  };
  const choice = read('09:40');
  // Computed a second time to show that the weight of the choice equals the points of the
  // contribution; the text pattern below therefore leaves their number open.
  const { points } = sessionBiasContribution(
    assessSessionBias({ closed }, at('2026-01-07T09:40-05:00'), { tickSize: 0.25 }),
    15,
  )!;
  expect(choice).toMatchObject({ direction: 1, available: true, weight: points });
  expect(plain(choice.text)).toMatch(
    /^Open NY · 09:30–10:00 NY · \+36 pts \(\+0,1714 %\) · cassure du range initial tenue · \+[\d,]+ pts de biais · plafond 38$/,
  );
  expect(plain(choice.speech)).toMatch(
    /^Open NY\. Depuis l’ouverture de ce créneau, plus 36 points, soit plus 0,17 pour cent\. cassure du range/,
  );
  expect(plain((choice.visual as VisualCue).summary![1])).toBe(
    'Open 21 000 · Haut 21 037 à 09 h 39 min 00 s · Bas 20 999 à 09 h 30 min 00 s.',
  );
  // Only two whole minutes exist at 09:32, one fewer than a vote needs.
  expect(read('09:32')).toMatchObject({
    available: false,
    speech: 'Open NY. En attente de bougies 1 min complètes.',
  });
});

test('the archive speaks only of enough cases', () => {
  // The first swing list has 20 + 4 + 1 = 25 cases, of which 4 are 16 per cent and 1 is 4 per
  // cent. The second has 24.
  const history = {
    through: '2024-12-31',
    n: 240,
    minuteRange: 0.02,
    range: 0.4,
    highTime: '09:31',
    lowTime: '09:44',
    swings: [
      [20, 4, 1],
      [10, 10, 4],
    ] as const,
  };
  const row = { label: 'Open NY', window: '09:30–10:00 NY', limit: 38, sample: 0, history };
  const [choice] = sessionBiasChoices({ rows: [row as unknown as SessionWindowReading] });
  const [, archive, swing, ...others] = (choice.visual as VisualCue).summary!.map(plain);
  expect(archive).toContain('240 séances · amplitude médiane 0,40 %');
  expect(swing).toBe(
    'Rachat d’un nouveau bas en 1 min · sur 25 cas à 15 min, correction 16,00 % · seuil de structure franchi 4,00 %.',
  );
  // Nothing is told of the list with 24 cases, so 25 are enough and 24 are not.
  expect(others).toEqual([]);
});

test('Asia and Europe are told with the level of a pull-back', () => {
  // Both regions fell, so the level lies above the open: 20,000 plus 0.10 per cent is 20,020. No
  // history is given, which the text has to admit.
  const sequence = {
    side: -1,
    asiaChange: -40,
    europeChange: -12.5,
    nyOpen: 1,
    open: 20_000,
    level: 20_020,
  } as const;
  const [choice] = sessionBiasChoices({ rows: [], sequence });
  expect(plain(choice.text)).toBe(
    'Asie et Europe baissent avant NY · Asie -40 pts · Europe -12,5 pts · Fréquences comparables indisponibles à cette date · Niveau du rebond de 0,10 % · 20 020',
  );
  expect(choice.speech).toBe('Asie et Europe baissent avant NY');
});

const level = (label: string) =>
  ({ label, price: 21_000, color: '#ffffff', kind: 'session-open', time: 1, opening: 'ny' }) as const;

test('the test of an opening price is told with its candle', () => {
  const test = { time: at('2026-01-07T09:45-05:00'), o: 1, h: 1, l: 1, c: 1 };
  const [choice, untested] = openingTestChoices([
    { ...level('Open NY 9 h 30'), direction: 1, result: 'Support testé et tenu', test },
    { ...level('Open Globex 18 h 00'), direction: 0, result: 'Aucun retest récent' },
  ]);
  expect(plain(choice.speech)).toMatch(
    /^Test de l’Open NY 9 h 30 à 21000\. Support testé et tenu\. Bougie du 7 janv\.?,? 09 h 45, heure de New York\.$/,
  );
  expect(choice.visual).toMatchObject({
    candle: test,
    candleAlignment: 'bull',
    lines: [{ color: '#79e4ba' }],
  });
  // Without a test there is no candle to name.
  expect(untested.speech).not.toContain('Bougie');
});
