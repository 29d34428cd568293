/*
 * Drives a real picker through a select and a star button, with spies in place of the panel's
 * callbacks. `beforeEach` has to build both elements before `open` runs, because the picker looks
 * them up once, on creation. The tests then act through the DOM and read back option texts, the
 * selected value and the spies' calls.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { $ } from '../../shell/lookup';
import type { Contract } from '../types';
import { createContractPicker } from './contract-picker';

const contract = (name: string, symbolId: string, activeContract: boolean): Contract => ({
  id: `id ${name}`,
  name,
  symbolId,
  activeContract,
  tickSize: 0.25,
  tickValue: 0.5,
});
const contracts = [
  contract('NQH6', 'F.US.ENQ', true),
  contract('MNQM6', 'F.US.MNQ', false),
  contract('MNQH6', 'F.US.MNQ', true),
];

beforeEach(() => {
  document.body.innerHTML = '<select id="symbol"></select><button id="contract-favorite"></button>';
});

function open(more: object = {}) {
  const state = {
    selectedChartFeed: 'zirivez' as const,
    preferredContract: 'MNQ',
    contracts,
    favoriteContracts: new Set<string>(),
    ...more,
  };
  const selectMainContract = vi.fn();
  const saveFavorite = vi.fn();
  // Without a `symbolId` the stock can't match an index choice, and its favourite key is its id.
  const assets = [{ ...contract('AAPL', '', true), id: 'IBKR.AAPL', symbolId: undefined }];
  const otherAssets = () => [{ label: 'Top 10', assets }];
  const picker = createContractPicker({ state, otherAssets, selectMainContract, saveFavorite });
  const select = $<HTMLSelectElement>('symbol')!;
  const names = () => [...select.options].map(({ text }) => text);
  return {
    picker,
    select,
    names,
    selectMainContract,
    saveFavorite,
    star: $<HTMLButtonElement>('contract-favorite')!,
  };
}

test('the list offers the indexes first and marks every expiry of a favourite', () => {
  const { picker, select, names, saveFavorite, star } = open();
  picker.renderContractPicker('id MNQH6');
  expect(names()).toEqual(['MNQ', 'NQ', 'MNQH6', 'MNQM6 (inactif)', 'NQH6', 'AAPL']);
  // The index choice stands for its active contract.
  expect(select.value).toBe('MNQ');
  // Setting `value` fires no change event; the star's handler reads the value when clicked.
  select.value = 'id NQH6';
  star.click();
  // NQ and NQH6 share the key F.US.ENQ, so one click stars both. Only catalogue contracts are
  // sorted by favourite, so the index choices stay put.
  expect(names()).toEqual(['MNQ', '★ NQ', '★ NQH6', 'MNQH6', 'MNQM6 (inactif)', 'AAPL']);
  expect(saveFavorite).toHaveBeenCalledWith('F.US.ENQ', true);
  expect([star.textContent, star.getAttribute('aria-pressed')]).toEqual(['★', 'true']);
});

test('only known instruments are chosen, and none during a replay', () => {
  const { picker, select, names, selectMainContract, star } = open();
  picker.renderContractPicker('gone');
  // An id found nowhere brings a disabled placeholder with an empty value, which the change
  // handler then ignores.
  expect([names()[0], select.value, star.disabled]).toEqual(['Choisir un actif', '', true]);
  select.dispatchEvent(new Event('change'));
  expect(selectMainContract).not.toHaveBeenCalled();
  select.value = 'IBKR.AAPL';
  select.dispatchEvent(new Event('change'));
  expect(selectMainContract).toHaveBeenCalledWith('IBKR.AAPL');

  const replay = open({ replayMarket: {} });
  replay.picker.renderContractPicker('id MNQH6');
  expect(replay.select.disabled).toBe(true);
});
