import { fieldsOf } from '../../../shell/values/records';
import { acceptsSetting, positionSizingDefaults, type SizingField } from '../settings';
import type { SizingSettings } from '../types';

/** Where the trader's sizing is stored. */
export const positionSizingSettingsKey = 'marketPositionSizingV1';

/** The fields that may be left empty. */
export const optionalFields: readonly SizingField[] = [
  'requestedQuantity',
  'accountSize',
  'manualAvailableMargin',
  'manualAvailableDrawdown',
];

/** Every field that the trader can type. */
export const sizingFields: readonly SizingField[] = [
  ...optionalFields,
  ...(['riskPercent', 'cushionPercent', 'maxContracts', 'commission', 'slippageTicks'] as const),
  ...(['varConfidence', 'simulationRiskBudgets'] as const),
];

const numeric = (value: unknown) =>
  typeof value === 'string' && value.trim() ? Number(value.replace(',', '.')) : value;

function budgets(value: unknown): unknown {
  const list = typeof value === 'string' ? value.split(';') : value;
  return Array.isArray(list) ? list.map(numeric) : undefined;
}

/** A typed or stored value of a field; nothing when the field doesn't take it. */
export function readSetting(field: SizingField, given: unknown): number | number[] | undefined {
  const value = field === 'simulationRiskBudgets' ? budgets(given) : numeric(given);
  if (!acceptsSetting(field, value) || (field === 'slippageTicks' && !Number.isInteger(value)))
    return undefined;
  return Array.isArray(value) ? [...new Set<number>(value)] : (value as number);
}

/** Makes sense of a stored record. The custom values stay while the mode is automatic. */
export function normalizePositionSizingSettings(input: unknown): SizingSettings {
  const given = fieldsOf(input);
  const taken = sizingFields.map(field => [field, readSetting(field, given[field])]);
  return {
    ...positionSizingDefaults,
    ...Object.fromEntries(taken.filter(([, value]) => value !== undefined)),
    mode: given.mode === 'custom' ? 'custom' : 'auto',
    ...(given.accountType === 'prop-firm' && { accountType: 'prop-firm' }),
  };
}

/** The settings in force. */
export const effectiveSettings = (saved: SizingSettings): SizingSettings =>
  saved.mode === 'custom' ? saved : positionSizingDefaults;

const largest = '1 000 000 000 000 $ US';
const refusals: Partial<Record<SizingField, string>> = {
  accountSize: `Taille du compte invalide : saisis un montant positif, au maximum ${largest}. Dernière valeur valide conservée.`,
  manualAvailableMargin: `Marge disponible invalide : saisis un montant de 0 à ${largest}. Dernière valeur valide conservée.`,
  manualAvailableDrawdown: `Drawdown disponible invalide : saisis un montant de 0 à ${largest}. Dernière valeur valide conservée.`,
};

/** What the trader reads when a field refuses his entry. */
export const refusalOf = (field: SizingField): string =>
  refusals[field] ?? 'Paramètre invalide : dernière valeur valide conservée.';
