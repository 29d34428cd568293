import { nearestYear } from '../../feeds/relays/ibkr-contracts';
import type { Contract } from '../../feeds/types';
import { leadOilMonth } from '../../market-time/time/lead-month';
import { contractSymbol, correlationFamily, familyLabel } from './families';

/** The contracts that are compared unless the trader chooses others. */
export const comparisonPresets: readonly string[] = ['MES', 'MYM', 'MGC', 'MCL'];

/** The listed contract that stands for a choice of the trader. */
export interface ComparisonPeer {
  id: string;
  contractName: string;
  label: string;
  family: string;
  familyLabel: string;
}

const monthLetters = 'FGHJKMNQUVXZ';
const datedId = /(?:^|\.)([FGHJKMNQUVXZ])(\d{4}|\d\d)$/i;
const datedOil = /^M?CL([FGHJKMNQUVXZ])(\d{1,4})$/i;

/** Months since year 0: the delivery of an oil contract, its year read as the one nearest to `year`. */
export function oilDeliveryMonth(
  { id, name }: Pick<Contract, 'id' | 'name'>,
  year: number,
): number | undefined {
  const [, letter, digits] = datedId.exec(id) ?? datedOil.exec(name) ?? [];
  if (!letter) return undefined;
  return nearestYear(digits, year) * 12 + monthLetters.indexOf(letter.toUpperCase());
}

/**
 * The delivery of crude oil that leads at a time. Several are listed at once, and the near one stops trading before its
 * month begins.
 */
export function leadingOilContract(
  contracts: readonly Contract[],
  root: 'MCL' | 'CL',
  time: number,
): Contract | undefined {
  const today = new Date(time);
  const year = today.getUTCFullYear();
  const open = contracts
    .filter(contract => contract.activeContract !== false && contractSymbol(contract) === root)
    .map(contract => ({ contract, month: oilDeliveryMonth(contract, year) }))
    .filter(({ month }) => month === undefined || month > year * 12 + today.getUTCMonth());
  const marked = open.filter(({ contract }) => contract.activeContract);
  const choices = marked.length ? marked : open;
  const dated = choices
    .filter(({ month }) => month !== undefined)
    .sort((first, second) => first.month! - second.month!);
  const lead = leadOilMonth(time);
  const expected = Number(lead.slice(0, 4)) * 12 + Number(lead.slice(4)) - 1;
  return (dated.find(({ month }) => month! >= expected) ?? dated[0] ?? choices[0])?.contract;
}

/** The listed contracts to compare with, one of each market and never one of the shown contract's own. */
export function selectComparisonContracts(
  contracts: readonly Contract[] = [],
  selected: readonly string[] = comparisonPresets,
  primary?: Contract,
  time = Date.now(),
): ComparisonPeer[] {
  const listed = contracts.filter(({ id, activeContract }) => activeContract !== false && id !== primary?.id);
  const served = new Set(primary && [correlationFamily(contractSymbol(primary))]);
  const peers: ComparisonPeer[] = [];
  for (const label of selected) {
    const family = correlationFamily(label);
    if (served.has(family)) continue;
    const found =
      family === 'CL'
        ? oilFor(label)
        : (listed.find(contract => contractSymbol(contract) === label) ??
          listed.find(contract => correlationFamily(contractSymbol(contract)) === family));
    if (!found) continue;
    served.add(family);
    peers.push({
      id: found.id,
      contractName: found.name,
      label,
      family,
      familyLabel: familyLabel(family) ?? label,
    });
  }
  return peers;

  /** The large and the small contract stand in for each other. */
  function oilFor(label: string) {
    const [wanted, other] = label === 'CL' ? (['CL', 'MCL'] as const) : (['MCL', 'CL'] as const);
    return leadingOilContract(listed, wanted, time) ?? leadingOilContract(listed, other, time);
  }
}
