/*
 * Checks the order of the report and the sentences of the chart recognition. In the order tests
 * the text of a part is its section or its starting place, so the sorted texts show the sequence
 * directly. The recognition tests pass their own time instead of reading the clock, and mostly
 * vary one shared forecast.
 */
import { expect, test } from 'vitest';
import { minute } from '../../../market-time/time/clock';
import { orderJournalReport } from './order';
import { recognitionVoiceSummary } from './recognition';

const named = (...sections: string[]) => sections.map(audioSection => ({ audioSection, text: audioSection }));

test('goes from the trade to the decision, the consensus early when it is heard', () => {
  // Given with the closing first and the trade last, so parts left unsorted would fail.
  const parts = named('closing', 'confluence', 'conclusion', 'session', 'setup', 'risk', 'trade');
  // Without a ranking the parts enter the sort as they stand, and only their places decide.
  const order = (earlyConsensus: boolean) =>
    orderJournalReport(parts, undefined, { earlyConsensus }).map(({ text }) => text);
  expect(order(false)).toEqual([
    ...['trade', 'setup', 'session', 'risk', 'conclusion', 'confluence', 'closing'],
  ]);
  // The early conclusion gets place 1.5, between the setup at 1 and the session at 2.
  expect(order(true).slice(0, 4)).toEqual(['trade', 'setup', 'conclusion', 'session']);
});

test('puts the units from the longest down, after the lead of their section', () => {
  // The lead goes first though it has no frameOrder. Then 0 comes before 2, and the part without a
  // frameOrder counts as Infinity and ends last.
  const units = [{ frameOrder: 2 }, { frameOrder: 0 }, { reportLead: true as const }, {}];
  const parts = units.map((part, place) => ({ ...part, audioSection: 'trend', text: `${place}` }));
  expect(orderJournalReport(parts).map(({ text }) => text)).toEqual(['2', '1', '0', '3']);
});

const asOf = Date.parse('2026-03-05T10:00-05:00');
/**
 * The shares add up to exactly 1, which the report requires before it tells a figure. The
 * correction has a target but only 4 cases behind it.
 */
const forecast = {
  frame: '5m',
  unit: '5 min',
  asOf,
  horizon: 30,
  sampleSize: 40,
  direction: 1,
  scenarios: [
    { key: 'continuation', frequency: 0.5, target: 20_050, targetCount: 20 },
    { key: 'correction', frequency: 0.375, target: 19_950, targetCount: 4 },
    { key: 'other', frequency: 0.125 },
  ],
};

test('tells the scenarios of the chart with the targets that enough cases bear', () => {
  // The last millisecond at which the forecast still holds, as its end is excluded.
  const { text, lines, available } = recognitionVoiceSummary({ summary: forecast }, asOf + 30 * minute - 1);
  expect(available).toBe(true);
  expect(text).toContain('graphique 5 min, horizon 30 minutes, 40 cas historiques comparables.');
  // The full stop right after the percentage shows that the target of the correction is not
  // spoken.
  expect(text).toContain('Correction baissière, fréquence historique 37,5 pour cent. Autres cas,');
  // Matching an array also compares its length, so a second line would fail.
  expect(lines).toMatchObject([{ tag: 'Cont. ↑', price: 20_050, color: '#79e4ba' }]);
});

test('gives no figure that it cannot bear out', () => {
  // The first two cases lie just outside the validity, at its end and one millisecond before its
  // start. Dropping the first scenario leaves shares of 0.375 and 0.125, which add up to 0.5 and
  // not to 1.
  const cases = [
    [{ summary: forecast }, asOf + 30 * minute, 'expirée'],
    [{ summary: forecast }, asOf - 1, 'expirée'],
    [{ summary: { ...forecast, sampleSize: 29 } }, asOf, 'insuffisant, 29 cas'],
    [{ summary: { ...forecast, scenarios: forecast.scenarios.slice(1) } }, asOf, 'non vérifiée'],
    [{ summary: { ...forecast, allowJournal: false } }, asOf, 'analyse de fichier'],
    [{ summary: { pending: true }, unit: '5 min' }, asOf, 'en cours sur le graphique 5 min.'],
    [{}, asOf, 'Aucune prévision active'],
  ] as const;
  for (const [input, now, reason] of cases) {
    const report = recognitionVoiceSummary(input, now);
    expect(report.text).toContain(reason);
    // A refusal must carry no lines either, or the chart would draw targets that the text does not
    // support.
    expect(report).toMatchObject({ available: false, lines: [] });
  }
});
