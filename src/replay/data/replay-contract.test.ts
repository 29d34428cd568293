/*
 * Checks the calendar arithmetic that picks a contract for a replay: New York wall time, the
 * spelling of contract codes, roll dates and the order of the nearby contracts. Several cases sit
 * right at a boundary.
 */
import { expect, test } from 'vitest';
import { nyInputTime, replayStart } from '../../market-time/time/wall-time';
import { replayBrokerChoices } from '../broker/instruments';
import { canonicalReplayContract, fileLeadRange, replayContractChoices } from './replay-contract';

// Clocks skip 02:30 on 9 March and show 01:30 twice on 2 November, so neither text names a single
// moment and both give null.
test.each([
  ['2025-03-10T09:30', '2025-03-10T13:30:00Z'],
  ['2025-03-07T09:30:15', '2025-03-07T14:30:15Z'],
  ['2025-03-09T02:30', null],
  ['2025-11-02T01:30', null],
  ['2025-02-30T10:00', null],
  ['2025-03-07T24:00', null],
])('New York shows %s at %s', (text, time) => {
  expect(replayStart(text)).toBe(time && Date.parse(time));
  if (time) expect(nyInputTime(Date.parse(time), text.length > 16)).toBe(text);
});

// Seen from 2024, `9` is five years from both 2019 and 2029, and the later wins. 1850 is below the
// lowest year taken, and F is no quarterly month.
test('a short year is the nearest one, and the later of two', () => {
  const codes = ['ENQ25H', 'MNQ5Z', 'NQ9H', 'NQ1850H', 'NQ2025F'];
  expect(codes.map(code => canonicalReplayContract(code, Date.UTC(2024, 5)))).toEqual([
    ...['NQ2025H', 'MNQ2025Z', 'NQ2029H'],
    ...[undefined, undefined],
  ]);
  expect(canonicalReplayContract('NQ5H')).toBeUndefined();
});

// The third Fridays are 20 December and 21 March; four days earlier come the roll Mondays.
test('a contract leads from one Sunday evening to another', () => {
  expect(fileLeadRange('NQ2025H')).toEqual({
    incoming: '2024-12-16',
    outgoing: '2025-03-17',
    start: replayStart('2024-12-15T18:00'),
    end: replayStart('2025-03-16T18:00'),
  });
});

// The order flips at 18:00 on the Sunday before the roll. The U26 in the given id has no effect,
// as only the product is read from it.
test.each([
  ['2025-03-16T17:59', 'NQH5 H25, NQM5 M25'],
  ['2025-03-16T18:00', 'NQM5 M25, NQH5 H25'],
  ['2025-04-01T10:00', 'NQM5 M25, NQU5 U25'],
  ['2025-12-15T10:00', 'NQH6 H26, NQZ5 Z25'],
])('at %s VevozudU is asked for %s', (time, expected) => {
  const choices = replayContractChoices({ id: 'CON.F.US.ENQ.U26' }, replayStart(time)!);
  expect(choices.map(({ id, name }) => `${name} ${id.replace('CON.F.US.ENQ.', '')}`).join(', ')).toBe(
    expected,
  );
});

test.each([
  ['ibkr', 'NQ', '2025-03-14', 'NQH25,NQM25'],
  ['rithmic', 'MNQ', '2025-03-14', 'MNQH5,MNQM5'],
  ['ibkr', 'MES', '2025-03-17', 'MESM25,MESH25'],
  ['ibkr', 'MCL', '2025-03-18', 'MCLJ25,MCLK25'],
  ['ibkr', 'MCL', '2025-05-20', 'MCLN25,MCLM25'],
  ['ibkr', 'MGC', '2025-03-19', 'MGCJ25,MGCM25'],
  ['ibkr', 'MGC', '2025-01-31', 'MGCJ25,MGCG25'],
  ['ibkr', 'QQQ', '2025-03-14', ''],
  ['rithmic', 'MES', '2025-03-14', ''],
])('%s is asked for %s on %s as %j', (source, instrument, date, expected) => {
  const choices = replayBrokerChoices(source, instrument, replayStart(`${date}T10:00`)!);
  expect(choices.map(({ wireSymbol }) => wireSymbol).join()).toBe(expected);
});
