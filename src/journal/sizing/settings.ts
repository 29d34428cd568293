/*
 * Checks what a trader typed for position sizing and fills the gaps with defaults. One table holds
 * a rule for each field; it serves both the check of a single field and the pass over all
 * settings. Outside the custom mode typed values are ignored and the defaults are returned without
 * warnings.
 */
import type { CheckedSizingSettings, SizingSettings } from './types';

/** Most of an account, in per cent, that one trade may ever risk. */
export const maximumAccountRiskPercent = 20;

/** The sizing until the trader chooses otherwise. */
export const positionSizingDefaults: Readonly<SizingSettings> = Object.freeze({
  mode: 'auto',
  riskPercent: 0.25,
  cushionPercent: 5,
  maxContracts: 3,
  commission: 1.27,
  slippageTicks: 2,
  varConfidence: 0.95,
  simulationRiskBudgets: Object.freeze([25, 50, 100]),
});

/** A setting that the trader types. */
export type SizingField = Exclude<keyof SizingSettings, 'mode' | 'accountType'>;

/**
 * A rule without a warning gets a general text that names the field.
 */
interface Rule {
  accepts(value: unknown): boolean;
  warning?: string;
}

const largestAmount = 1e12;
const largestBudget = 100_000;

/**
 * Both ends are included, and a number typed as text is refused. NaN fails the comparisons.
 */
const between = (least: number, most: number) => (value: unknown) =>
  typeof value === 'number' && value >= least && value <= most;
/**
 * Unlike between, this refuses 0: an account size of 0 is invalid, while an available margin of 0
 * is a real amount.
 */
const isPositive = (most: number) => (value: unknown) =>
  typeof value === 'number' && value > 0 && value <= most;
const isCount = (value: unknown) => Number.isInteger(value) && between(1, 100)(value);

/** What a field must be like, in the order of the warnings. */
const rules: Readonly<Record<SizingField, Rule>> = {
  accountSize: {
    accepts: isPositive(largestAmount),
    warning: 'Taille du compte invalide : montant positif requis pour une simulation personnalisée.',
  },
  manualAvailableMargin: {
    accepts: between(0, largestAmount),
    warning: 'Marge disponible saisie invalide : montant positif ou nul requis.',
  },
  manualAvailableDrawdown: {
    accepts: between(0, largestAmount),
    warning: 'Drawdown disponible saisi invalide : montant positif ou nul requis.',
  },
  varConfidence: {
    accepts: value => value === 0.95 || value === 0.99,
    warning: 'Niveau VaR invalide : 95 % conservé.',
  },
  riskPercent: { accepts: between(0.01, maximumAccountRiskPercent) },
  cushionPercent: { accepts: between(0.1, 20) },
  maxContracts: { accepts: isCount },
  commission: { accepts: between(0, 100) },
  slippageTicks: { accepts: between(0, 100) },
  requestedQuantity: {
    accepts: isCount,
    warning: "Quantité demandée invalide : seuls les plafonds calculés s'appliquent.",
  },
  simulationRiskBudgets: {
    // One bad budget refuses the whole list, and so does an empty one.
    accepts: value =>
      Array.isArray(value) &&
      value.length >= 1 &&
      value.length <= 6 &&
      value.every(isPositive(largestBudget)),
    warning: 'Budgets de simulation invalides : 25 / 50 / 100 USD conservés.',
  },
};

/** Whether a field takes a value. */
export const acceptsSetting = (field: SizingField, value: unknown): boolean => rules[field].accepts(value);

/** The settings that the sizing computes with: a refused field is as by default, with a warning. */
export function positionSizingSettings(value: unknown): CheckedSizingSettings {
  const given = (value ?? {}) as Partial<Record<keyof SizingSettings, unknown>>;
  if (given.mode !== 'custom') return { ...positionSizingDefaults, warnings: [] };
  const accepted: Partial<Record<SizingField, unknown>> = {};
  const warnings: string[] = [];
  // The order of the table is the order of the warnings.
  for (const field of Object.keys(rules) as SizingField[]) {
    const asked = given[field];
    // An emptied quantity means that none is requested, so it gives no warning. In the other
    // fields null or an empty text is refused.
    const isLeftOut = field === 'requestedQuantity' && (asked === null || asked === '');
    if (asked === undefined || isLeftOut) continue;
    const { accepts, warning } = rules[field];
    if (accepts(asked)) accepted[field] = asked;
    else warnings.push(warning ?? `Paramètre ${field} invalide : valeur par défaut conservée.`);
  }
  // Accepted values override the defaults. A refused field without a default, such as accountSize,
  // stays absent.
  const settings = { ...positionSizingDefaults, ...(accepted as Partial<SizingSettings>) };
  // The mode must be set again because the defaults bring "auto". Budgets are sorted as numbers,
  // since a plain sort compares texts and puts 100 before 25: [100, 25, 25] becomes [25, 100].
  return {
    ...settings,
    mode: 'custom',
    ...(given.accountType === 'prop-firm' && { accountType: 'prop-firm' }),
    simulationRiskBudgets: [...new Set(settings.simulationRiskBudgets)].sort((a, b) => a - b),
    warnings,
  };
}
