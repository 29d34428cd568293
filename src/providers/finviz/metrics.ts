/*
 * Names the figures and facts that Finviz tells of a company and finds them by column header.
 * Three tables hold one row per item, with its key, French label, group and the header spellings
 * it goes by. The rows are turned into plain descriptors once, when the module loads, and the
 * lists and the header maps share these same objects. A reader passes a column header through
 * headerKey, looks the result up in one of the maps and gets the descriptor.
 */
import { headerKey } from './csv';

/** How a metric counts; per cents are points: 24.5 is 24.5 %. */
export type FinvizUnit = 'multiple' | 'percent' | 'money' | 'perShare' | 'count' | 'number';

/** What a metric is called and how it counts. */
export interface FinvizMetric {
  /**
   * Identifies the metric apart from its label and header spellings, so both can change without
   * touching it. No two rows of the three tables share a key, text facts included; a new row needs
   * one of its own.
   */
  key: string;
  label: string;
  /**
   * The unit belongs to the metric and not to the spelling of a column, so the headers of one row
   * must carry figures of the same kind.
   */
  unit: FinvizUnit;
  /**
   * A French heading that is free text, so a misspelt one passes the type check and forms a group
   * of its own. Rows of one group can stand apart: Actionnariat occurs in both number tables, and
   * in amountRows the Bilan rows come between its own. Collect by this value, not by neighbouring
   * rows.
   */
  group: string;
  /** It may be negative. */
  signed: boolean;
}

/** A fact of a company that is no number. */
export type FinvizTextField = Pick<FinvizMetric, 'key' | 'label' | 'group'>;

/** The headers under which the exports and pages name a metric stand in one text, with commas between them. */
type MetricRow = [
  key: string,
  group: string,
  unit: FinvizUnit,
  label: string,
  headers: string,
  signed?: boolean,
];

/**
 * The rows here are multiples or per cents. The multiples are unsigned. Among the per cents,
 * growth, surprises, returns, margins and transactions may be negative; dividend yield, payout,
 * ownership and float share may not. Their order is the order in the exported list. Spellings in
 * one row lead to the same metric, as ROI and ROIC do.
 */
const ratioRows: MetricRow[] = [
  ['pe', 'Valorisation', 'multiple', 'Cours/bénéfice (P/E)', 'P/E, P/E TTM, Trailing P/E'],
  ['forwardPE', 'Valorisation', 'multiple', 'P/E prévisionnel', 'Forward P/E, Fwd P/E'],
  ['peg', 'Valorisation', 'multiple', 'PEG', 'PEG'],
  ['ps', 'Valorisation', 'multiple', 'Cours/ventes (P/S)', 'P/S, Price/Sales'],
  ['pb', 'Valorisation', 'multiple', 'Cours/valeur comptable (P/B)', 'P/B, Price/Book'],
  ['priceCash', 'Valorisation', 'multiple', 'Cours/trésorerie', 'P/Cash, P/C, Price/Cash'],
  [
    'priceFcf',
    'Valorisation',
    'multiple',
    'Cours/flux de trésorerie disponible',
    'P/FCF, P/Free Cash Flow, Price/Free Cash Flow',
  ],
  ['evEbitda', 'Valorisation', 'multiple', 'VE/EBITDA', 'EV/EBITDA, EV to EBITDA'],
  ['evSales', 'Valorisation', 'multiple', 'VE/ventes', 'EV/Sales, EV to Sales'],
  [
    'epsGrowthThisYear',
    'Croissance',
    'percent',
    'Croissance du BPA · année en cours',
    'EPS This Y, EPS TY, EPS Growth This Year, EPS Growth This Y',
    true,
  ],
  [
    'epsGrowthNextYear',
    'Croissance',
    'percent',
    'Croissance du BPA prévue · année prochaine',
    'EPS Next Y, EPS NY, EPS Growth Next Year, EPS Growth Next Y',
    true,
  ],
  [
    'epsGrowthNext5Years',
    'Croissance',
    'percent',
    'Croissance du BPA prévue · 5 ans',
    'EPS Next 5Y, EPS N5Y, EPS Growth Next 5 Years, EPS Growth Next 5Y',
    true,
  ],
  [
    'epsGrowthPast3Years',
    'Croissance',
    'percent',
    'Croissance du BPA · 3 dernières années',
    'EPS Past 3Y, EPS P3Y, EPS Growth Past 3 Years, EPS Growth Past 3Y',
    true,
  ],
  [
    'epsGrowthPast5Years',
    'Croissance',
    'percent',
    'Croissance du BPA · 5 dernières années',
    'EPS Past 5Y, EPS P5Y, EPS Growth Past 5 Years, EPS Growth Past 5Y',
    true,
  ],
  [
    'epsGrowthQuarter',
    'Croissance',
    'percent',
    'Croissance du BPA · trimestre YoY',
    'EPS Q/Q, EPS Growth Q/Q, EPS Growth Qtr over Qtr, EPS Growth Quarter Over Quarter',
    true,
  ],
  [
    'epsGrowthTtm',
    'Croissance',
    'percent',
    'Croissance du BPA · TTM YoY',
    'EPS Y/Y TTM, EPS YoY TTM, EPS Growth TTM, EPS Growth TTM YoY, EPS Growth YoY TTM, EPS Year Over Year TTM',
    true,
  ],
  [
    'salesGrowthQuarter',
    'Croissance',
    'percent',
    'Croissance des ventes · trimestre YoY',
    'Sales Q/Q, Sales Growth Q/Q, Sales Growth Qtr over Qtr, Sales Growth Quarter Over Quarter',
    true,
  ],
  [
    'salesGrowthTtm',
    'Croissance',
    'percent',
    'Croissance des ventes · TTM YoY',
    'Sales Y/Y TTM, Sales YoY TTM, Sales Growth TTM, Sales Growth TTM YoY, Sales Growth YoY TTM, Sales Year Over Year TTM',
    true,
  ],
  [
    'salesGrowthPast3Years',
    'Croissance',
    'percent',
    'Croissance des ventes · 3 dernières années',
    'Sales Past 3Y, Sales P3Y, Sales Growth Past 3 Years, Sales Growth Past 3Y',
    true,
  ],
  [
    'salesGrowthPast5Years',
    'Croissance',
    'percent',
    'Croissance des ventes · 5 dernières années',
    'Sales Past 5Y, Sales P5Y, Sales Growth Past 5 Years, Sales Growth Past 5Y',
    true,
  ],
  ['epsSurprise', 'Résultats', 'percent', 'Surprise sur le BPA', 'EPS Surprise, EPS Surp', true],
  [
    'revenueSurprise',
    'Résultats',
    'percent',
    'Surprise sur les ventes',
    'Revenue Surprise, Rev Surp, Sales Surprise',
    true,
  ],
  ['roa', 'Rentabilité', 'percent', 'Rendement de l’actif (ROA)', 'ROA, Return on Assets', true],
  ['roe', 'Rentabilité', 'percent', 'Rendement des capitaux propres (ROE)', 'ROE, Return on Equity', true],
  [
    'roic',
    'Rentabilité',
    'percent',
    'Rendement du capital investi (ROIC)',
    'ROIC, Return on Invested Capital, ROI, Return on Investments',
    true,
  ],
  ['grossMargin', 'Rentabilité', 'percent', 'Marge brute', 'Gross Margin, Gross M', true],
  [
    'operatingMargin',
    'Rentabilité',
    'percent',
    'Marge opérationnelle',
    'Operating Margin, Oper Margin, Oper M',
    true,
  ],
  [
    'profitMargin',
    'Rentabilité',
    'percent',
    'Marge nette',
    'Profit Margin, Net Profit Margin, Net Margin, Profit M',
    true,
  ],
  ['currentRatio', 'Bilan', 'multiple', 'Liquidité générale', 'Current Ratio, Curr Ratio, Curr R, Cur Ratio'],
  ['quickRatio', 'Bilan', 'multiple', 'Liquidité réduite', 'Quick Ratio, Quick R'],
  ['debtEquity', 'Bilan', 'multiple', 'Dette/capitaux propres', 'Debt/Equity, Debt/Eq, Total Debt/Equity'],
  [
    'ltDebtEquity',
    'Bilan',
    'multiple',
    'Dette à long terme/capitaux propres',
    'LT Debt/Equity, LT Debt/Eq, LTD/Eq, Long Term Debt/Equity',
  ],
  ['dividendYield', 'Dividendes', 'percent', 'Rendement du dividende', 'Dividend Yield, Div Yield'],
  ['payoutRatio', 'Dividendes', 'percent', 'Taux de distribution', 'Payout Ratio, Payout'],
  [
    'dividendGrowth1Year',
    'Dividendes',
    'percent',
    'Croissance du dividende · 1 an',
    'Dividend Gr. 1Y, Div Gr 1Y, Dividend Growth 1 Year, Dividend Growth 1Y',
    true,
  ],
  [
    'dividendGrowth3Years',
    'Dividendes',
    'percent',
    'Croissance du dividende · 3 ans',
    'Dividend Gr. 3Y, Div Gr 3Y, Dividend Growth 3 Years, Dividend Growth 3Y',
    true,
  ],
  [
    'dividendGrowth5Years',
    'Dividendes',
    'percent',
    'Croissance du dividende · 5 ans',
    'Dividend Gr. 5Y, Div Gr 5Y, Dividend Growth 5 Years, Dividend Growth 5Y',
    true,
  ],
  [
    'insiderOwnership',
    'Actionnariat',
    'percent',
    'Participation des initiés',
    'Insider Ownership, Insider Own, Insd Own',
  ],
  [
    'institutionalOwnership',
    'Actionnariat',
    'percent',
    'Participation institutionnelle',
    'Institutional Ownership, Inst Own',
  ],
  [
    'floatOutstandingPct',
    'Actionnariat',
    'percent',
    'Part des actions au flottant',
    'Float/Outstanding, Float %, % Float, Float to Outstanding',
  ],
  [
    'insiderTransactions',
    'Actionnariat',
    'percent',
    'Transactions des initiés',
    'Insider Transactions, Insider Trans, Insd Trans',
    true,
  ],
  [
    'institutionalTransactions',
    'Actionnariat',
    'percent',
    'Transactions institutionnelles',
    'Institutional Transactions, Inst Trans',
    true,
  ],
];

/**
 * Amounts, counts and scores, along with two relative figures on short selling: shortRatio is a
 * multiple and shortFloat a per cent. The sixth cell is set where a figure may fall below zero, as
 * with net income, equity or beta, and left out for sales or share counts. Close spellings need
 * care: Float is a number of shares, while Float % belongs to floatOutstandingPct in the ratios.
 */
const amountRows: MetricRow[] = [
  [
    'marketCap',
    'Valorisation',
    'money',
    'Capitalisation boursière',
    'Market Cap, Mkt Cap, Market Capitalization',
  ],
  ['enterpriseValue', 'Valorisation', 'money', 'Valeur d’entreprise', 'Enterprise Value, EV', true],
  ['netIncome', 'Résultats', 'money', 'Bénéfice net', 'Income, Net Income', true],
  ['revenue', 'Résultats', 'money', 'Chiffre d’affaires', 'Sales, Revenue, Sales (ttm), Revenue (ttm)'],
  ['eps', 'Résultats', 'perShare', 'BPA TTM', 'EPS, EPS (ttm), EPS TTM, Earnings per Share', true],
  [
    'epsEstimateNextQuarter',
    'Résultats',
    'perShare',
    'BPA prévu · prochain trimestre',
    'EPS next Q, EPS NQ, EPS Estimate Next Quarter, EPS Estimate Next Q',
    true,
  ],
  [
    'shares',
    'Actionnariat',
    'count',
    'Actions en circulation',
    'Outstanding, Shs Out, Shs Outstand, Shares Outstanding',
  ],
  ['float', 'Actionnariat', 'count', 'Flottant', 'Float, Shs Float, Shares Float'],
  ['assets', 'Bilan', 'money', 'Actif total', 'Total Assets'],
  ['equity', 'Bilan', 'money', 'Capitaux propres', 'Shareholder Equity, Total Equity', true],
  ['ebitda', 'Résultats', 'money', 'EBITDA', 'EBITDA', true],
  ['beta', 'Société', 'number', 'Bêta', 'Beta', true],
  ['shortInterest', 'Actionnariat', 'count', 'Positions vendeuses', 'Short Interest, Short Int'],
  ['shortRatio', 'Actionnariat', 'multiple', 'Ratio de ventes à découvert', 'Short Ratio, Short R'],
  [
    'shortFloat',
    'Actionnariat',
    'percent',
    'Ventes à découvert du flottant',
    'Short Float, Float Short, Short Flt',
  ],
  ['dilutionRisk', 'Actionnariat', 'number', 'Risque de dilution Finviz', 'Dilution Risk, Dil Risk'],
  ['targetPrice', 'Analystes', 'perShare', 'Objectif de cours', 'Target Price, Target'],
  [
    'recommendation',
    'Analystes',
    'number',
    'Score de recommandation Finviz',
    'Recom, Recommendation, Analyst Recom, Analyst Recommendation',
  ],
  [
    'bookPerShare',
    'Bilan',
    'perShare',
    'Valeur comptable par action',
    'Book/sh, Book per Share, Book Value per Share',
    true,
  ],
  ['cashPerShare', 'Bilan', 'perShare', 'Trésorerie par action', 'Cash/sh, Cash per Share'],
  [
    'dividend',
    'Dividendes',
    'perShare',
    'Dividende par action estimé',
    'Dividend, Dividend per Share, Dividend Estimate',
  ],
  [
    'dividendTtm',
    'Dividendes',
    'perShare',
    'Dividende par action · TTM',
    'Dividend TTM, Dividend (TTM), Div TTM',
  ],
  ['employees', 'Société', 'count', 'Effectif', 'Employees, Empl'],
];

/**
 * These rows have no unit or sign, so the headers stand fourth here but fifth in the number
 * tables. Some short spellings mean something other than they seem to: Earnings is the date of the
 * results, not a profit, and Short tells whether the share can be sold short, not how many are.
 */
const textRows: [key: string, group: string, label: string, headers: string][] = [
  [
    'dividendExDate',
    'Dividendes',
    'Date de détachement du dividende',
    'Dividend Ex Date, Dividend Ex-Date, Ex-Div',
  ],
  ['earningsDate', 'Résultats', 'Date des résultats', 'Earnings Date, Earnings'],
  ['ipoDate', 'Société', 'Introduction en Bourse', 'IPO Date, IPO'],
  ['exchange', 'Société', 'Bourse', 'Exchange, Exch'],
  ['country', 'Société', 'Pays', 'Country'],
  ['index', 'Société', 'Indices', 'Index'],
  ['securityType', 'Société', 'Type de titre', 'Security Type, Sec Type, Type'],
  ['optionable', 'Société', 'Options disponibles', 'Optionable, Option'],
  ['shortable', 'Société', 'Vente à découvert autorisée', 'Shortable, Short'],
];

/**
 * The empty place in the pattern skips the headers, which byHeader gets from the rows. A row
 * without a sixth cell gets signed false: the peg row becomes key peg, label PEG, unit multiple,
 * group Valorisation, signed false.
 */
const metricOf = ([key, group, unit, label, , signed = false]: MetricRow): FinvizMetric => ({
  key,
  label,
  unit,
  group,
  signed,
});

/**
 * Keeps the order and length of ratioRows, because byHeader pairs metric and headers by position.
 * Sorting or filtering here would give columns to the wrong metrics.
 */
const ratios = ratioRows.map(metricOf);
/**
 * Built once and used for both the list and the map, so a metric found by its header is the very
 * object in the list.
 */
const amounts = amountRows.map(metricOf);

/** Every number that Finviz tells of a company: the ratios, then the amounts. */
export const finvizFundamentalMetrics: readonly FinvizMetric[] = [...ratios, ...amounts];

/** Every other fact that it tells. */
export const finvizFundamentalTextFields: readonly FinvizTextField[] = textRows.map(
  ([key, group, label]) => ({
    key,
    label,
    group,
  }),
);

/**
 * Both arrays must run in parallel: the headers at an index belong to the item at that index. With
 * fewer headers than items, the split would fail on undefined as the module loads; surplus headers
 * would be ignored.
 */
function byHeader<Named>(named: readonly Named[], headers: readonly string[]): ReadonlyMap<string, Named> {
  // An item yields one pair per spelling, and flatMap removes a single level of nesting, so the
  // pairs stay whole. The first ratio row, with P/E, P/E TTM and Trailing P/E, gives three pairs
  // with the same pe metric. The split needs a comma and a space, so a spelling can't contain that
  // sequence. If two spellings end in the same key, the later one wins without notice.
  return new Map(
    named.flatMap((one, index) =>
      headers[index].split(', ').map(header => [headerKey(header), one] as const),
    ),
  );
}

/** The ratios by the keys of their headers. */
export const ratiosByHeader = byHeader(
  ratios,
  ratioRows.map(([, , , , headers]) => headers),
);
/** The amounts by the keys of their headers. */
export const amountsByHeader = byHeader(
  amounts,
  amountRows.map(([, , , , headers]) => headers),
);
/** The other facts by the keys of their headers. */
export const textFieldsByHeader = byHeader(
  finvizFundamentalTextFields,
  textRows.map(([, , , headers]) => headers),
);
