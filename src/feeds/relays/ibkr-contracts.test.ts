/*
 * Checks how chart symbols, contract ids and relay answers are matched to dated futures and
 * stocks. Dates are passed in wherever the lead month or the decade decides the result, so the
 * cases do not depend on the day they run.
 */
import { expect, test } from 'vitest';
import { nasdaqIndexChoices } from '../contracts/contract-choice';
import {
  confirmedMicroChartInstrument,
  type IbkrContractRow,
  ibkrChartFutureSymbol,
  ibkrDatedMicroRoot,
  ibkrFutureMonth,
  ibkrIndexContract,
  ibkrMicroChartAsset,
  sameIbkrEquity,
  sameIbkrFuture,
  sameIbkrMicroFuture,
} from './ibkr-contracts';
import { ibkrMinuteSymbol } from './relay-minutes';

const [mnq, nq] = nasdaqIndexChoices;
const at = (date: string) => Date.parse(`${date}T15:00:00Z`);

// A year in the current decade is named by one digit, so H27 seen from 2026 is NQH7; H30 seen from
// 2029 keeps both digits.
test.each([
  [nq, '2026-12-20', 'CON.F.US.ENQ.H27', 'NQH7'],
  [mnq, '2026-06-17', 'CON.F.US.MNQ.U26', 'MNQU6'],
  [nq, '2029-12-20', 'CON.F.US.ENQ.H30', 'NQH30'],
])('$name on %s trades as %s', (choice, date, id, name) => {
  const active = { ...choice, id, name, activeContract: true };
  expect(ibkrIndexContract(choice, choice.id, at(date))).toEqual(active);
  // Naming the lead expiry outright must give the same contract as the undated choice.
  expect(ibkrIndexContract(choice, id, at(date))).toEqual(active);
});

// An expiry is kept while it was still the lead five days earlier: on 20 March H26 has lost the
// lead but is still charted, a day later it is gone. K is no quarterly month, and ENQ belongs to
// the other choice.
test.each([
  ['CON.F.US.MNQ.H26', '2026-03-20', 'MNQH6', false],
  ['CON.F.US.MNQ.H26', '2026-03-21', undefined, undefined],
  ['CON.F.US.MNQ.M26', '2026-03-02', 'MNQM6', false],
  ['CON.F.US.MNQ.K26', '2026-03-02', undefined, undefined],
  ['CON.F.US.ENQ.M26', '2026-03-02', undefined, undefined],
])('IBKR charts the choice %s on %s as %s', (id, date, name, activeContract) => {
  const found = ibkrIndexContract(mnq, id, at(date));
  expect([found?.name, found?.activeContract]).toEqual([name, activeContract]);
});

// Short years resolve to the nearest match: 5 becomes 2025, one year off and accepted, while 9
// becomes 2029, three years off and refused. Three digits do not fit the pattern at all.
test.each([
  ['NQZ5', '202512'],
  ['mnqh27', '202703'],
  ['NQH9', undefined],
  ['NQH2028', undefined],
  ['NQH123', undefined],
])('in 2026 %s expires in %s', (symbol, month) => {
  expect(ibkrFutureMonth(symbol, at('2026-03-02'))).toBe(month);
});

test('a relay’s contract is told from its neighbours', () => {
  const future = { symbol: 'NQH6', expiry: '20260320' };
  // One, two or four year digits all match the 2026 expiry, but 16 does not, although it ends in
  // the same 6.
  expect(
    ['NQH6', 'nqh26', 'NQH2026', 'NQH16', 'NQM6', 'MNQH6'].map(name => sameIbkrFuture(name, future)),
  ).toEqual([true, true, true, false, false, false]);
  const stock = { symbol: 'BRK.B', secType: 'STK', exchange: 'SMART', currency: 'USD', conId: 7 } as const;
  expect(sameIbkrEquity('BRK.B', stock)).toBe(true);
  expect(sameIbkrEquity('BRK.B', { ...stock, exchange: 'LSE' })).toBe(false);

  const micro: IbkrContractRow = {
    symbol: 'MESH6',
    root: 'MES',
    secType: 'FUT' as const,
    exchange: 'CME',
    currency: 'USD',
    conId: 9,
    tickSize: 0.25,
    multiplier: 5,
    contractMonth: '202603',
    expiry: '20260320',
  };
  expect(sameIbkrMicroFuture('mesh6', micro)).toBe(true);
  // The letter H stands for month 03, so a contract month ending in 06 contradicts the symbol.
  expect(sameIbkrMicroFuture('MESH6', { ...micro, contractMonth: '202606' })).toBe(false);
});

test('the nano future is shown only, and only where the relay confirms it in every detail', () => {
  expect(ibkrMicroChartAsset('IBKR.FUT.NNQ')).toMatchObject({ microRoot: 'NNQ', chartDataOnly: true });
  // Roots in asset ids are case-sensitive, unlike the dated symbols below.
  expect(ibkrMicroChartAsset('IBKR.FUT.mes')).toBeUndefined();
  expect([ibkrDatedMicroRoot('mesh26'), ibkrDatedMicroRoot('NNQH6')]).toEqual(['MES', undefined]);
  // MNQH6 is refused because index futures are matched elsewhere, by their own pattern.
  expect(['nnq', 'NNQH6', 'MCLF6', 'MNQH6'].map(ibkrChartFutureSymbol)).toEqual([true, true, true, false]);

  const nano: Parameters<typeof confirmedMicroChartInstrument>[1] = {
    contractSymbol: 'NNQH6',
    conId: 3,
    tickSize: 0.5,
    multiplier: 0.2,
    readOnly: true,
    secType: 'FUT',
    currency: 'USD',
    exchange: 'CME',
  };
  expect(confirmedMicroChartInstrument('NNQ', nano)).toMatchObject({
    contractSymbol: 'NNQH6',
    multiplier: 0.2,
  });
  expect(confirmedMicroChartInstrument('NNQ', { ...nano, multiplier: 0.5 })).toBeUndefined();
  // The nano future needs an explicit read-only flag; a missing one counts as a refusal.
  expect(confirmedMicroChartInstrument('NNQ', { ...nano, readOnly: undefined })).toBeUndefined();
  const mes = { ...nano, contractSymbol: 'MESH6', tickSize: 0.25, multiplier: undefined };
  // A missing multiplier is filled from the product table for a micro root, whereas the nano root
  // must have it confirmed exactly.
  expect(confirmedMicroChartInstrument('MES', mes)?.multiplier).toBe(5);
});

// The expected symbol carries a two-digit year. An id of H26 beside the name NQZ5 is a
// contradiction and yields nothing, as does a future of another product; a stock keeps its plain
// name.
test.each([
  [{ id: 'CON.F.US.ENQ.Z25', name: 'NQZ5' }, 'NQZ25'],
  [{ id: 'x', name: 'NQZ25' }, 'NQZ25'],
  [{ id: 'CON.F.US.ENQ.H26', name: 'NQZ5' }, undefined],
  [{ id: 'CON.F.US.ES.Z25', name: 'ESZ5' }, undefined],
  [{ id: 'IBKR.STK.AAPL', name: 'AAPL', secType: 'STK' as const }, 'AAPL'],
])('the minutes of %o stand under %s', (contract, symbol) => {
  expect(ibkrMinuteSymbol({ tickSize: 1, tickValue: 1, ...contract })).toBe(symbol);
});
