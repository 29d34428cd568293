/** A ratio by which companies are set against each other. */
export interface ComparedRatio {
  /**
   * Names the property of a screener row's ratios that holds the value: benchmarks.ts reads
   * ratios[key], and finvizValuation finds its metric by the same text. A misspelt key raises no
   * error. The lookup gives undefined, which is not finite, so the ratio silently drops out of the
   * report. Keys have to stay distinct, because the search by metric takes the first match and
   * would not reach a second entry of the same key. Renaming one also concerns records.ts, which
   * reads names such as pe, ps and dividendYield straight from ratios without going through this
   * list.
   */
  key: string;
  /**
   * French text for the reader; benchmarks.ts selects by key and not by this wording. The whole
   * entry is spread into each BenchmarkRow, so label, unit, bound and description travel with the
   * value and a row can be shown without coming back to this list. The label does not state the
   * unit: whether 30 means thirty times, as for pe, or thirty points, as for grossMargin, has to
   * be taken from unit. The growth labels name their period, since the last quarter and the twelve
   * months are separate entries.
   */
  label: string;
  /** Times, or percentage points. */
  unit: 'multiple' | 'percent';
  /** Which values say something. */
  bound: 'positive' | 'nonnegative' | 'signed';
  /**
   * Explains in French what the number means, so its wording has to agree with unit and bound. A
   * multiple is told per dollar: a pe of 30 is 30 dollars of share price for one dollar of
   * earnings. A percentage is in points, which suits a base of 100 dollars: a dividendYield of 1.5
   * is 1.50 dollars a year on 100 invested. A signed ratio may be negative, so profitMargin speaks
   * of gain or loss, and -5 reads as 5 dollars lost on 100 of sales.
   */
  description: string;
}

/** The compared ratios, in the order in which they are shown. */
export const comparedRatios: readonly ComparedRatio[] = [
  {
    key: 'pe',
    label: 'Cours / bénéfice (P/E)',
    unit: 'multiple',
    bound: 'positive',
    description: 'Prix de l’action pour chaque dollar de bénéfice par action sur les 12 derniers mois.',
  },
  {
    key: 'forwardPE',
    label: 'P/E prévisionnel',
    unit: 'multiple',
    bound: 'positive',
    description:
      'Prix de l’action pour chaque dollar de bénéfice par action prévu. Le ratio varie avec les estimations.',
  },
  {
    key: 'peg',
    label: 'PEG',
    unit: 'multiple',
    bound: 'positive',
    description:
      'P/E prévisionnel rapporté à la croissance annuelle attendue du bénéfice par action sur trois à cinq ans.',
  },
  {
    key: 'evEbitda',
    label: 'VE / EBITDA',
    unit: 'multiple',
    bound: 'positive',
    description:
      'Valeur de l’entreprise, dette et trésorerie prises en compte, par dollar de résultat avant intérêts, impôts et amortissements.',
  },
  {
    key: 'evSales',
    label: 'VE / ventes',
    unit: 'multiple',
    bound: 'positive',
    description: 'Valeur de l’entreprise, dette et trésorerie prises en compte, par dollar de ventes.',
  },
  {
    key: 'ps',
    label: 'Cours / ventes',
    unit: 'multiple',
    bound: 'positive',
    description:
      'Valeur en Bourse pour chaque dollar de ventes. La marge indique quelle part des ventes devient un bénéfice.',
  },
  {
    key: 'pb',
    label: 'Cours / valeur comptable',
    unit: 'multiple',
    bound: 'positive',
    description: 'Valeur en Bourse pour chaque dollar de capitaux propres inscrits au bilan.',
  },
  {
    key: 'priceCash',
    label: 'Cours / trésorerie',
    unit: 'multiple',
    bound: 'positive',
    description: 'Prix de l’action pour chaque dollar de trésorerie par action.',
  },
  {
    key: 'priceFcf',
    label: 'Cours / flux de trésorerie disponible',
    unit: 'multiple',
    bound: 'positive',
    description:
      'Valeur en Bourse pour chaque dollar de trésorerie généré après les dépenses d’investissement.',
  },
  {
    key: 'dividendYield',
    label: 'Rendement du dividende',
    unit: 'percent',
    bound: 'nonnegative',
    description: 'Dividende annuel indiqué pour chaque tranche de 100 $ investis au cours du relevé.',
  },
  {
    key: 'payoutRatio',
    label: 'Taux de distribution',
    unit: 'percent',
    bound: 'nonnegative',
    description: 'Part du bénéfice qui est versée en dividendes.',
  },
  {
    key: 'grossMargin',
    label: 'Marge brute',
    unit: 'percent',
    bound: 'signed',
    description:
      'Montant restant sur 100 $ de ventes après les coûts directs des produits ou services vendus.',
  },
  {
    key: 'operatingMargin',
    label: 'Marge opérationnelle',
    unit: 'percent',
    bound: 'signed',
    description:
      'Montant restant sur 100 $ de ventes après les coûts d’exploitation, avant les intérêts et les impôts.',
  },
  {
    key: 'profitMargin',
    label: 'Marge nette',
    unit: 'percent',
    bound: 'signed',
    description: 'Bénéfice ou perte sur 100 $ de ventes après toutes les charges comptabilisées.',
  },
  {
    key: 'roe',
    label: 'Rendement des capitaux propres (ROE)',
    unit: 'percent',
    bound: 'signed',
    description:
      'Bénéfice par tranche de 100 $ de capitaux propres. Un endettement élevé peut aussi faire monter ce ratio.',
  },
  {
    key: 'roa',
    label: 'Rendement de l’actif (ROA)',
    unit: 'percent',
    bound: 'signed',
    description: 'Bénéfice par tranche de 100 $ d’actifs utilisés par l’entreprise.',
  },
  {
    key: 'roic',
    label: 'Rendement du capital investi (ROIC)',
    unit: 'percent',
    bound: 'signed',
    description: 'Rendement de l’activité par tranche de 100 $ de capital investi dans l’entreprise.',
  },
  {
    key: 'currentRatio',
    label: 'Liquidité générale',
    unit: 'multiple',
    bound: 'nonnegative',
    description: 'Actifs à court terme disponibles par dollar d’obligations à court terme.',
  },
  {
    key: 'quickRatio',
    label: 'Liquidité réduite',
    unit: 'multiple',
    bound: 'nonnegative',
    description:
      'Actifs les plus facilement mobilisables par dollar d’obligations à court terme. Les stocks sont exclus.',
  },
  {
    key: 'debtEquity',
    label: 'Endettement / capitaux propres',
    unit: 'multiple',
    bound: 'nonnegative',
    description: 'Montant d’endettement retenu par Finviz par dollar de capitaux propres.',
  },
  {
    key: 'ltDebtEquity',
    label: 'Dette à long terme / capitaux propres',
    unit: 'multiple',
    bound: 'nonnegative',
    description: 'Dette à long terme par dollar de capitaux propres.',
  },
  {
    key: 'salesGrowthQuarter',
    label: 'Croissance des ventes du dernier trimestre',
    unit: 'percent',
    bound: 'signed',
    description: 'Variation des ventes par rapport au même trimestre de l’année précédente.',
  },
  {
    key: 'epsGrowthQuarter',
    label: 'Croissance du bénéfice par action du dernier trimestre',
    unit: 'percent',
    bound: 'signed',
    description: 'Variation du bénéfice par action par rapport au même trimestre de l’année précédente.',
  },
  {
    key: 'salesGrowthTtm',
    label: 'Croissance des ventes sur 12 mois',
    unit: 'percent',
    bound: 'signed',
    description: 'Variation des ventes des 12 derniers mois par rapport aux 12 mois précédents.',
  },
  {
    key: 'epsGrowthTtm',
    label: 'Croissance du bénéfice par action sur 12 mois',
    unit: 'percent',
    bound: 'signed',
    description: 'Variation du bénéfice par action des 12 derniers mois par rapport aux 12 mois précédents.',
  },
];
