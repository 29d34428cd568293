/*
 * Checks how a contract is assigned to the NQ or MNQ root and which source a question is then sent
 * to. The policy cases go through one table of options, expected status, a piece of the message
 * and whether the archive may be used.
 */
import { expect, test } from 'vitest';
import { minute } from '../../market-time/time/clock';
import { isNqHistoryContract, nqHistoryRoot } from './nq-contract';
import { nqHistorySourcePolicy, type PolicyOptions } from './source-policy';

test('symbols of the NQ family are told from texts that mention it', () => {
  for (const symbol of ['NQ', 'ENQ', 'nqz5', ' NQH2026', '/NQ', 'CME:NQ1!', 'NQ2!', 'NQ!'])
    expect(nqHistoryRoot(symbol), symbol).toBe('NQ');
  for (const symbol of ['MNQ', 'MNQZ25']) expect(nqHistoryRoot(symbol), symbol).toBe('MNQ');
  for (const text of ['NQ100', 'NQ=F', 'E-mini Nasdaq-100', 'MNQZ20261', '', undefined])
    expect(isNqHistoryContract(text), text).toBe(false);
  // The root has to come from `symbol` here, although `name` is filled in too.
  expect(nqHistoryRoot({ name: 'Micro E-mini', symbol: 'MNQZ5' })).toBe('MNQ');
});

const coverage = { start: '2008-01-02', end: '2026-03-31' };
const june = Date.UTC(2025, 5, 1, 12);

// Some rows fix the order of the checks: a tick chart that also needs the touch order gets the
// tick refusal, so the ready archive stays unused. In the row with 199 bars, the minimum of -5 is
// no count, so the usual 200 applies.
test.each<[PolicyOptions, string, string, boolean]>([
  [{ contract: 'ES' }, 'unsupported', 'aucune donnée NQ', false],
  [{ frameMs: 90_000 }, 'tick-required', 'sous la minute', false],
  [{ frameMs: minute, horizonMs: 45_000 }, 'tick-required', 'sous la minute', false],
  [
    { frameMs: minute, needsIntrabarSequence: true, archive: { ready: true } },
    'tick-required',
    'SL/TP',
    true,
  ],
  [
    { barType: 'tick', needsIntrabarSequence: true, archive: { ready: true } },
    'tick-required',
    'en ticks',
    false,
  ],
  [{}, 'unit-required', 'unité temporelle valide', false],
  [{ frameMs: minute, asOf: 0, archive: { coverage } }, 'coverage-missing', 'commence après', false],
  [{ frameMs: minute, archive: { error: 'Panne' } }, 'archive-error', 'indisponible : Panne.', false],
  [{ frameMs: minute }, 'loading-archive', 'chargement automatique', false],
  [
    { frameMs: minute, archive: { coverage }, currentBars: 199, minimumCurrentBars: -5 },
    'current-context-required',
    '(199/200)',
    true,
  ],
  [{ frameMs: minute, archive: { coverage }, sampleSize: 29 }, 'insufficient-cases', '29/30', true],
  [
    { frameMs: minute, archive: { coverage }, asOf: june },
    'archive-ready',
    '2008-01-02 au 2025-06-01 utilisée pour les statistiques ; observations bornées',
    true,
  ],
])('%o needs %s', (options, status, text, useArchive) => {
  // The options are spread last, so the row with ES replaces the default contract.
  const policy = nqHistorySourcePolicy({ contract: 'NQ', ...options });
  expect(policy).toMatchObject({ status, useArchive });
  expect(policy.message).toContain(text);
});
