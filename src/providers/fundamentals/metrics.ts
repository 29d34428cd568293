/** How a metric counts. */
export type MetricUnit = 'money' | 'perShare' | 'multiple' | 'percent' | 'number' | 'count';

/** What a metric is called and how it counts. */
export interface MetricDefinition {
  key: string;
  label: string;
  unit: MetricUnit;
  /** A negative value has a meaning of its own. */
  signed: boolean;
  /** Values count as their source reported them, also when they say little. */
  reported?: true;
}

/** A metric that every view of companies knows. */
export interface FundamentalMetric extends MetricDefinition {
  /** Its name in a company overview; the second one counts where the first gives nothing. */
  fields: readonly string[];
}

type MetricRow = [key: string, fields: string, unit: MetricUnit, label: string, signed?: 'signed'];

const rows: MetricRow[] = [
  ['marketCap', 'MarketCapitalization', 'money', 'Capitalisation boursière'],
  ['pe', 'PERatio TrailingPE', 'multiple', 'P/E · cours/bénéfice TTM'],
  ['forwardPE', 'ForwardPE', 'multiple', 'P/E prévisionnel'],
  ['eps', 'EPS DilutedEPSTTM', 'perShare', 'BPA / EPS · période déclarée', 'signed'],
  ['peg', 'PEGRatio', 'multiple', 'PEG'],
  ['priceSales', 'PriceToSalesRatioTTM', 'multiple', 'Prix/ventes · TTM'],
  ['priceBook', 'PriceToBookRatio', 'multiple', 'Prix/valeur comptable'],
  ['evEbitda', 'EVToEBITDA', 'multiple', 'EV/EBITDA'],
  ['dividendYield', 'DividendYield', 'percent', 'Rendement du dividende'],
  ['profitMargin', 'ProfitMargin', 'percent', 'Marge bénéficiaire', 'signed'],
  ['operatingMargin', 'OperatingMarginTTM', 'percent', 'Marge opérationnelle · période déclarée', 'signed'],
  ['roe', 'ReturnOnEquityTTM', 'percent', 'Rendement des capitaux propres · ROE', 'signed'],
  ['roa', 'ReturnOnAssetsTTM', 'percent', 'Rendement de l’actif · ROA', 'signed'],
  [
    'revenueGrowth',
    'QuarterlyRevenueGrowthYOY',
    'percent',
    'Croissance du chiffre d’affaires · YoY',
    'signed',
  ],
  ['earningsGrowth', 'QuarterlyEarningsGrowthYOY', 'percent', 'Croissance des bénéfices · YoY', 'signed'],
  ['revenue', 'RevenueTTM', 'money', 'Chiffre d’affaires · période déclarée'],
  ['netIncome', 'NetIncome', 'money', 'Bénéfice net · période déclarée', 'signed'],
  ['assets', 'TotalAssets', 'money', 'Actif total · date déclarée'],
  ['equity', 'ShareholderEquity', 'money', 'Capitaux propres · date déclarée', 'signed'],
  ['ebitda', 'EBITDA', 'money', 'EBITDA', 'signed'],
  ['beta', 'Beta', 'number', 'Bêta', 'signed'],
  ['shares', 'SharesOutstanding', 'count', 'Actions en circulation'],
];

/** The metrics of a company, in the order in which they are offered. */
export const fundamentalMetrics: readonly FundamentalMetric[] = rows.map(
  ([key, fields, unit, label, signed]) => ({
    key,
    label,
    unit,
    signed: signed !== undefined,
    fields: fields.split(' '),
  }),
);

const byKey = new Map(fundamentalMetrics.map(metric => [metric.key, metric]));

/** The metric of a key. */
export function fundamentalMetric(key: string): FundamentalMetric | undefined {
  return byKey.get(key);
}
