import { type AnswerRow, isNumber, isRow, plainText, seriesUnit } from '../answer-values';
import { type FxIndicatorRule, fxIndicatorRule } from './indicator-rules';

/** The period over which the service gives a change. */
type Change = 'yoy' | 'qoq' | 'mom';

/** How the value of one row is shown. */
export interface FxValueForm {
  value: number;
  unit: string;
  title: string;
  /** Written behind each number. */
  suffix: string;
  /** The value is the row's own; otherwise a change that the service computed. */
  direct: boolean;
  rule?: FxIndicatorRule;
  contextOnly?: boolean;
}

interface FixedIndicator {
  title: string;
  kind: 'change' | 'count' | 'rate';
  /** The change that is read where the service offers several. */
  change?: Change;
}

const fixed: Record<string, FixedIndicator> = {
  gdp: { title: 'GDP', kind: 'change' },
  inflation: { title: 'CPI', kind: 'change', change: 'yoy' },
  unemployment: { title: 'Unemployment Rate', kind: 'rate' },
  policy_rate: { title: 'Policy Interest Rate', kind: 'rate' },
  core_inflation: { title: 'Core CPI', kind: 'change', change: 'yoy' },
  core_pce: { title: 'Core PCE Price Index', kind: 'change', change: 'yoy' },
  retail_sales: { title: 'Retail Sales', kind: 'change', change: 'mom' },
  industrial_production: { title: 'Industrial Production', kind: 'change', change: 'mom' },
  non_farm_payrolls_change: { title: 'Non-Farm Payrolls Change', kind: 'count' },
  initial_jobless_claims: { title: 'Initial Jobless Claims', kind: 'count' },
};

/** The series that are read for every country, also without a key. */
export const baseIndicators = ['gdp', 'inflation', 'unemployment', 'policy_rate'];

/** The series that are read besides, where the data catalogue confirms them. */
export const extraIndicators = Object.keys(fixed).filter(indicator => !baseIndicators.includes(indicator));

/** Whether a series has a form of its own; any other is shown as the data catalogue describes it. */
export const isFixedIndicator = (indicator: string): boolean => Object.hasOwn(fixed, indicator);

const changes: Change[] = ['yoy', 'qoq', 'mom'];
const changeTitles: Record<Change, string> = { yoy: ' y/y', qoq: ' q/q', mom: ' m/m' };
const changeUnits: Record<Change, string> = { yoy: '%YoY', qoq: '%QoQ', mom: '%MoM' };

const changeNamedIn = (text: string) => changes.find(change => text.toLowerCase().includes(change));

/** The changes over a period that a member of the data catalogue offers. */
function offeredChanges(metadata: unknown): unknown[] {
  const options = isRow(metadata) && metadata.supported_options;
  const offered = isRow(options) && options.frequency;
  return Array.isArray(offered) ? offered : [];
}

/**
 * The query keys that choose the form of a series: US growth as an annual rate, another series as the change that it
 * is watched by, where the service offers it.
 */
export function seriesSelectors(
  currency: string,
  indicator: string,
  metadata: unknown,
): Record<string, string> {
  const offered = offeredChanges(metadata);
  if (indicator === 'gdp') {
    if (currency === 'USD') return { frequency: 'qoq', annualization: 'saar' };
    const frequency = ['mom', 'qoq'].find(change => offered.includes(change));
    return frequency ? { frequency } : {};
  }
  const change = extraIndicators.includes(indicator) && fixed[indicator].change;
  return change && offered.includes(change) ? { frequency: change } : {};
}

function countForm({ val }: AnswerRow, unit: string, title: string): FxValueForm | undefined {
  if (!isNumber(val)) return undefined;
  let suffix = '';
  if (/thousand|(?<![a-z])(k|000)(?![a-z])/i.test(unit)) suffix = 'K';
  else if (/million/i.test(unit)) suffix = 'M';
  else if (!/person|people|jobs|claims/i.test(unit)) return undefined;
  return { value: val, unit, title, suffix, direct: true };
}

const isPercentage = (unit: string) => /%|\bpercent(age)?\b/i.test(unit);

/** The form of a fixed series' row; undefined when its value can't be shown truly. */
export function representation(
  payload: AnswerRow,
  indicator: string,
  row: AnswerRow,
  metadata: AnswerRow = {},
): FxValueForm | undefined {
  const { title, kind, change: preferred } = fixed[indicator];
  const unit = seriesUnit(payload, metadata);
  const { val } = row;
  if (kind === 'count') {
    const form = countForm(row, unit, title);
    return form && indicator === 'initial_jobless_claims' && form.value < 0 ? undefined : form;
  }
  if (kind === 'rate') {
    if (!isPercentage(unit) || !isNumber(val)) return undefined;
    if (indicator === 'unemployment' && (val < 0 || val > 100)) return undefined;
    return { value: val, unit: '%', title, suffix: '%', direct: true };
  }
  const series = isRow(payload.selected_series) ? payload.selected_series : {};
  const frequency = plainText(series.frequency).toLowerCase();
  const basis =
    changeNamedIn(unit) ?? (isPercentage(unit) ? changes.find(known => known === frequency) : undefined);
  if (basis && isNumber(val)) {
    const annual = indicator === 'gdp' && /saar/i.test(unit) ? ' SAAR' : '';
    return { value: val, unit, title: title + changeTitles[basis] + annual, suffix: '%', direct: true };
  }
  // A level, such as an amount or an index, is no observation: only its change is.
  const change = preferred ?? (series.period_aggregation === 'monthly' ? 'mom' : 'qoq');
  const computed = row[`pct_change_${change}`];
  if (!isNumber(computed)) return undefined;
  return {
    value: computed,
    unit: changeUnits[change],
    title: title + changeTitles[change],
    suffix: '%',
    direct: false,
  };
}

const suffixes: [unit: RegExp, suffix: string][] = [
  [/%|percent/i, '%'],
  [/billion|\bbn\b/i, 'B'],
  [/million|\bmn\b/i, 'M'],
  [/thousand|\b000\b/i, 'K'],
];

/** The form of a row of any other series, as the data catalogue describes it. */
export function fxGenericRepresentation(
  payload: AnswerRow,
  indicator: string,
  row: AnswerRow,
  metadata: AnswerRow = {},
): FxValueForm | undefined {
  if (!isNumber(row.val)) return undefined;
  const unit = seriesUnit(payload, metadata);
  const basis = changeNamedIn(unit);
  const name = plainText(metadata.name) || plainText(payload.name) || indicator;
  const rule = fxIndicatorRule(indicator);
  return {
    value: row.val,
    unit,
    title: name.trim() + (basis ? changeTitles[basis] : ''),
    suffix: suffixes.find(([words]) => words.test(unit))?.[1] ?? '',
    direct: true,
    rule,
    contextOnly: !rule,
  };
}
