import { macroValue } from '../../calendar-macro/macro-value';
import { surpriseText } from './surprise';

/** How the figure of an indicator of the United States acts on the Nasdaq-100. */
export interface MacroSignal {
  family: string;
  /** The measure within the family, and its share where several come out together. */
  component: string;
  part: number;
  /** The surprise that counts in full, in the indicator's unit. */
  scale: number;
  /** The effect of a figure above the consensus. */
  sign: number;
  intensity: number;
  /** 2 for a monthly figure, 0 for an annual one, 1 where the period isn't told. */
  periodRank?: number;
  /** The figure is a number of persons. */
  count?: boolean;
  secondary?: boolean;
}

interface Indicator extends Omit<MacroSignal, 'component' | 'part' | 'periodRank'> {
  title: RegExp;
  id?: RegExp;
  /** What else the title and the unit together must tell. */
  needs?: RegExp;
  /** Without them it is an inflation figure, core or headline. */
  component?: string;
  part?: number;
  /** Of an indicator that comes for the month and for the year. */
  annualScale?: number;
}

const prices = { sign: -1, annualScale: 0.35 };
const ism = { component: 'pmi', scale: 3, sign: 1, intensity: 0.7, secondary: true };

/** The first that fits decides. */
const beforeLookAlikes: readonly Indicator[] = [
  {
    title:
      /\b(?:federal funds (?:target )?rate|(?:fed|fomc) (?:interest )?rate|fomc decision|(?:fed|federal reserve) (?:raise|cut|hold|keep)s? (?:its )?(?:(?:benchmark|interest) )?rates?|policy interest rate)\b/,
    id: /^policy_rate$/,
    family: 'fed',
    component: 'rate',
    scale: 0.25,
    sign: -1,
    intensity: 1,
  },
  {
    title: /\b(?:pce|personal consumption expenditures price)\b/,
    id: /^(?:core_)?pce(?:_|$)/,
    ...prices,
    family: 'pce',
    scale: 0.2,
    intensity: 0.9,
  },
  {
    title: /\b(?:ppi|ipp|producer prices?|prix a la production)\b/,
    id: /(?:^|_)ppi(?:_|$)|producer_price/,
    ...prices,
    family: 'ppi',
    scale: 0.3,
    intensity: 0.75,
  },
  {
    title: /\b(?:cpi|ipc|consumer prices?|prix a la consommation)\b/,
    id: /^(?:core_)?(?:cpi|inflation)$/,
    ...prices,
    family: 'cpi',
    scale: 0.2,
    intensity: 1,
  },
  {
    title: /\b(?:adp|private payrolls)\b/,
    family: 'adp',
    component: 'payrolls',
    scale: 80_000,
    sign: 1,
    intensity: 0.65,
    count: true,
    secondary: true,
  },
];
/** Figures of the labour market that the rows below would take for theirs. */
const lookAlikes = /\b(?:job openings|jolts|continuing claims)\b/;
const afterLookAlikes: readonly Indicator[] = [
  {
    title:
      /\b(?:nfp|non[- ]?farm (?:employment change|payrolls?)|employment situation|us jobs report|emplois non agricoles)\b/,
    id: /^non_farm_payrolls_change$/,
    family: 'jobs',
    component: 'payrolls',
    part: 0.7,
    scale: 80_000,
    sign: 1,
    intensity: 1,
    count: true,
  },
  {
    title: /\b(?:unemployment rate|taux de chomage)\b/,
    id: /^unemployment$/,
    family: 'jobs',
    component: 'unemployment',
    part: 0.18,
    scale: 0.3,
    sign: -1,
    intensity: 1,
  },
  {
    title: /\b(?:average hourly earnings|hourly wages|salaire horaire moyen)\b/,
    ...prices,
    family: 'jobs',
    component: 'wages',
    part: 0.12,
    scale: 0.2,
    intensity: 1,
  },
  {
    title:
      /\b(?:(?:unemployment|jobless) claims|demandes (?:initiales )?(?:d['’ ]allocations )?(?:de )?chomage)\b/,
    id: /^initial_jobless_claims$/,
    family: 'claims',
    component: 'initial',
    scale: 25_000,
    sign: -1,
    intensity: 0.9,
    count: true,
    secondary: true,
  },
  {
    title:
      /^(?!.*\b(?:prices|employment|new orders|deliveries)\b).*\bism\b.*\b(?:services?|non.manufacturing)\b/,
    ...ism,
    family: 'ism-services',
  },
  {
    title: /^(?!.*\b(?:prices|employment|new orders|deliveries)\b).*\bism\b.*\bmanufacturing\b/,
    ...ism,
    family: 'ism-manufacturing',
  },
  {
    title: /^(?!.*\b(?:deflator|price index|prices)\b).*\b(?:gdp|pib|gross domestic product)\b/,
    needs: /\b(?:qoq|q\/q|quarterly|advance|preliminary|saar|annualise|annualized)\b/,
    family: 'gdp',
    component: 'growth',
    scale: 0.5,
    sign: 1,
    intensity: 0.65,
    secondary: true,
  },
  {
    title: /\b(?:retail sales|ventes au detail)\b/,
    id: /^retail_sales$/,
    family: 'retail',
    component: 'sales',
    scale: 0.5,
    annualScale: 1,
    sign: 1,
    intensity: 0.65,
    secondary: true,
  },
];

const coreWord = /\b(?:core|underlying|hors alimentation|hors energie|de base|fondamentale?)\b/;
const monthly = /\b(?:mom|m\s*\/\s*m|month[- ]over[- ]month|monthly|mensuel(?:le)?s?)\b/;
const annual = /\b(?:yoy|y\s*\/\s*y|year[- ]over[- ]year|annual|annuel(?:le)?s?)\b/;
const rateRange = /^\s*(\d+(?:[.,]\d+)?\s*%?)\s*[-–−]\s*(\d+(?:[.,]\d+)?\s*%?)\s*$/;

/** Whether a family measures inflation. */
export const isInflation = ({ family }: MacroSignal): boolean => ['cpi', 'ppi', 'pce'].includes(family);

/** Whether a value is a range of rates, such as 4.25%-4.50%. */
export const isRateRange = (value: unknown): boolean => typeof value === 'string' && rateRange.test(value);

/** The indicator that a title, or the id of a series, names. */
export function macroSignal(name: string, indicatorId = '', unit = ''): MacroSignal | undefined {
  const title = surpriseText(name);
  const id = surpriseText(indicatorId);
  const withUnit = `${title} ${surpriseText(unit)}`;
  const fits = (row: Indicator) =>
    (row.title.test(title) || row.id?.test(id)) && (row.needs?.test(withUnit) ?? true);
  const row =
    beforeLookAlikes.find(fits) ?? (lookAlikes.test(title) ? undefined : afterLookAlikes.find(fits));
  if (!row) return undefined;
  const { family, sign, intensity, count, secondary, annualScale } = row;
  const isCore = coreWord.test(title) || id.startsWith('core_');
  const period = monthly.test(withUnit) ? 2 : annual.test(withUnit) ? 0 : 1;
  return {
    family,
    sign,
    intensity,
    count,
    secondary,
    component: row.component ?? (isCore ? 'core' : 'headline'),
    part: row.component ? (row.part ?? 1) : isCore ? 0.55 : 0.45,
    scale: period === 0 && annualScale ? annualScale : row.scale,
    periodRank: annualScale ? period : undefined,
  };
}

/** A small bare number could be persons or thousands of them. */
function persons(number: number, unit: string): number | undefined {
  if (/thousand|milliers|\b(?:k|000s?)\b/.test(unit)) return number * 1000;
  if (unit.includes('million')) return number * 1e6;
  const isPlain = /person|emploi|jobs|claims|people/.test(unit) || number === 0 || Math.abs(number) >= 1000;
  return isPlain ? number : undefined;
}

/** A figure in the unit of its signal; nothing when it is of another kind or could be read in two ways. */
export function macroFigure(value: unknown, signal: MacroSignal, unitName = ''): number | undefined {
  const unit = surpriseText(unitName);
  if (isInflation(signal) && /index|indice|level/.test(unit) && !/%|percent|pourcent/.test(unit))
    return undefined;
  if (signal.family === 'fed' && isRateRange(value)) {
    const [, low, high] = rateRange.exec(String(value))!;
    return (macroValue(low)!.value + macroValue(high)!.value) / 2;
  }
  const figure = macroValue(value);
  if (!figure || figure.unit === (signal.count ? 'percent' : 'count')) return undefined;
  return !signal.count || figure.unit === 'count' ? figure.value : persons(figure.value, unit);
}
