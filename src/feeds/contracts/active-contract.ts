import { missing } from '../../shell/formats';
import { $ } from '../../shell/lookup';
import type { Contract } from '../types';
import { contractDisplayName } from './contract-choice';

/** Writes the name of the live chart's contract above the chart. A running replay keeps the chart's title. */
export function showActiveContract(contract?: Contract, isReplaying = false): void {
  const title = $('chart-title');
  if (title && !isReplaying)
    title.textContent = contract?.name ? `Graphique en direct · ${contract.name}` : 'Graphique en direct';
  const name = $('contract');
  if (name) name.textContent = contract?.name ?? missing;
  const product = contractDisplayName(contract);
  const description = $('active-contract-description');
  if (description) description.textContent = product;
  const line = $('active-contract-name');
  if (line) line.hidden = !product;
}
