/*
 * Checks which source supplies the risk figures of a trade and when they expire. Each case offers
 * one or two forecasts along with the same reversal signal, and expects the source's name and the
 * reversal text. The chart recognition forecast wins when it is weighted, the journal's own comes
 * before an unweighted one, and the signals remain as a last resort without a figure.
 */
import { expect, test } from 'vitest';
import type { ForecastScenario, JournalForecast } from '../types';
import { assessJournalTradeGrades } from './assess';
import { asOf, facts } from './scenario.fixture';
import { assessJournalTradeRisk, type RecognitionRiskForecast, withJournalTradeRisk } from './scenario-risk';

/**
 * The reversal carries two rates so the texts can tell them apart: 0.12 shows as the estimate of a
 * weighted forecast, 0.2 as the historical share.
 */
const scenarios: (ForecastScenario & { jointFrequency?: number })[] = [
  { key: 'continuation', label: '', direction: 0, frequency: 0.5 },
  { key: 'correction', label: '', direction: 0, frequency: 0.3, jointFrequency: 0.25 },
  { key: 'reversal', label: '', direction: 0, frequency: 0.2, jointFrequency: 0.12 },
];
/**
 * Thirty samples are enough here, while the case with 29 falls back to the signals. Direction 1
 * makes its reversal point down.
 */
const seen: RecognitionRiskForecast = { direction: 1, sampleSize: 30, asOf, horizon: 30, scenarios };
const weighted = { ...seen, jointContext: { method: 'bounded-directional-reweighting' } };
const own = {
  direction: -1,
  sampleSize: 25,
  asOf,
  horizonMs: 900_000,
  scenarios,
  key: '15m',
  anchor: 0,
  closedAt: asOf,
} satisfies JournalForecast;

test('the risk comes from the best forecast of now, else from signals without a figure', () => {
  // The last two cases alter the scenario list. Without the continuation the journal forecast
  // still serves, but an extra 0.00002 that lifts the sum to 1.00002 rules it out.
  const cases: [object, string, string][] = [
    [
      { recognition: weighted, journal: own },
      'Chart Recognition + biais du Journal',
      'Retournement ↓ : 12 % est. · hist. 20 %',
    ],
    [{ recognition: seen, journal: own }, 'Prévision du Journal · secondaire', 'Retournement ↑ : 20 % hist.'],
    [{ recognition: seen }, 'Chart Recognition · historique', 'Retournement ↓ : 20 % hist.'],
    [
      { recognition: { ...weighted, sampleSize: 29 } },
      'Signaux techniques du Journal',
      'Retournement ↓ : potentiel',
    ],
    [
      { journal: { ...own, scenarios: scenarios.slice(1) } },
      'Prévision du Journal · secondaire',
      'Retournement ↑ : 20 % hist.',
    ],
    [
      {
        journal: {
          ...own,
          scenarios: [...scenarios, { key: 'other', label: '', direction: 0, frequency: 0.00002 }],
        },
      },
      'Signaux techniques du Journal',
      'Retournement ↓ : potentiel',
    ],
  ];
  const signals = [{ kind: 'reversal', direction: -1, confirmed: false } as const];
  for (const [forecasts, source, text] of cases) {
    const risk = assessJournalTradeRisk(forecasts, asOf + 60_000, signals);
    // Row 1 is the reversal. Any white space, no-break spaces included, is made plain before the
    // comparison.
    expect([risk.source, risk.rows[1].text.replace(/\s/g, ' ')]).toEqual([source, text]);
  }
  // The horizon is 900,000 ms, so one millisecond beyond it the forecast no longer counts, and no
  // signals are passed to replace it.
  expect(assessJournalTradeRisk({ journal: own }, asOf + 900_001).available).toBe(false);
});

test('old grades get no figure', () => {
  const summary = assessJournalTradeGrades(facts());
  const at = (now: number) => withJournalTradeRisk(summary, { recognition: seen }, now);
  // Grades exactly 15,000 ms old still get their figures; one millisecond later both rows lose
  // them.
  expect(at(asOf + 15_000).accessibleLabel).toMatch(/historique\. Horizon 30 minutes\.$/);
  expect(at(asOf + 15_001).scenarioRisk!.rows.map(({ text }) => text)).toEqual([
    'Correction : non chiffrée',
    'Retournement : non chiffré',
  ]);
});
