/** What a release says about equities. */
export interface FxIndicatorRule {
  key: 'growth' | 'jobs' | 'inflation' | 'rates';
  /** +1 when a rise speaks for equities, -1 when it speaks against them. */
  polarity: 1 | -1;
  /** The smallest scale, in units of the series, by which a change is weighed. */
  floor: number;
}

const rules: [indicators: RegExp, rule: FxIndicatorRule][] = [
  [
    /^(gdp(_growth.*)?|(retail_sales|industrial_production).*|(durable_goods|factory)_orders|construction_spending|housing_starts|building_permits|(business|consumer)_confidence|productivity)$/,
    { key: 'growth', polarity: 1, floor: 1 },
  ],
  [
    /^(unemployment|initial_jobless_claims|unemployed_persons)$/,
    { key: 'jobs', polarity: -1, floor: 30_000 },
  ],
  [
    /^(employment|non_farm_payrolls(_change)?|full_time_employment|job_openings)$/,
    { key: 'jobs', polarity: 1, floor: 50_000 },
  ],
  [
    /^((core_)?inflation.*|ppi|import_prices|(core_)?pce(_mom)?|average_hourly_earnings|wages(_.*)?|employment_cost_index)$/,
    { key: 'inflation', polarity: -1, floor: 0.2 },
  ],
  [
    /^(policy_rate.*|risk_free_rate|effr|obfr|tgcr|bgcr|(gov_bond|real_yield|sofr_average)_.*)$/,
    { key: 'rates', polarity: -1, floor: 0.25 },
  ],
];

/** The rule of an FXMacroData series; undefined for one without a direction for equities: it is context only. */
export function fxIndicatorRule(indicator: string): FxIndicatorRule | undefined {
  return rules.find(([indicators]) => indicators.test(indicator))?.[1];
}
