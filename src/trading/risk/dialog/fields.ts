import { $ } from '../../../shell/lookup';
import { isRelayKind } from '../brokers';
import { noLimit, riskCountKeys, riskLiquidationAction, usesAutomaticZirivezMll } from '../limits/limits';
import { blocksLosingPositionAdds } from '../orders/order-rules';
import { technicalRiskRules } from '../technical/rules';
import type { RiskAccountKind, RiskConfig, RiskLimit } from '../types';
import { type BiasTableNeeds, createBiasTable } from './bias-table';
import { createEntryFilterFields } from './entry-filter-fields';
import { createTechnicalEditor } from './technical-editor';
import type { TypedRisk } from './typed-config';

const riskDurationUnits = Object.entries({
  days: 86_400_000,
  hours: 3_600_000,
  minutes: 60_000,
  seconds: 1000,
});

const field = (name: string) => $<HTMLInputElement>(`risk-${name}`)!;
const amount = (name: string) => Number(field(name).value);
const limit = (name: string): RiskLimit => ({
  value: amount(name),
  unit: field(`${name}-unit`).value as RiskLimit['unit'],
});

function loadLimits(config: RiskConfig): void {
  for (const key of ['trade', 'daily', 'gain', 'maximum'] as const) {
    const { value, unit } = config[key] ?? noLimit;
    field(key).value = String(value ?? 0);
    field(`${key}-unit`).value = unit ?? 'usd';
    const usual = key === 'trade' ? 'liquidate' : 'liquidate-block';
    field(`${key}-action`).value = riskLiquidationAction(config[`${key}Action`], usual);
  }
  field('maximum-source').value = usesAutomaticZirivezMll(config) ? 'zirivez' : 'manual';
  field('zirivez-mll-action').value = riskLiquidationAction(config.zirivezMllAction);
  for (const key of riskCountKeys) field(`cap-${key}`).value = String(config[key]);
  field('block-losing-adds').checked = blocksLosingPositionAdds(config);
  let left = config.duration;
  for (const [name, length] of riskDurationUnits) {
    field(`duration-${name}`).value = String(Math.floor(left / length));
    left %= length;
  }
}

/** All fields of the risk settings. */
export function createRiskFields(needs: BiasTableNeeds) {
  const all = $('risk-settings-fields')!;
  const bias = createBiasTable(needs);
  const technical = createTechnicalEditor();
  const filters = { buy: createEntryFilterFields('buy'), sell: createEntryFilterFields('sell') };
  let kind: RiskAccountKind = 'replay';

  const usesMll = () => kind === 'zirivez' && field('maximum-source').value === 'zirivez';

  function renderMaximumLossFields(): void {
    field('zirivez-mll-field').hidden = !usesMll();
    field('maximum-manual').hidden = field('maximum').disabled = usesMll();
  }
  field('maximum-source').addEventListener('change', renderMaximumLossFields);

  return {
    /** Hides what an account of this kind doesn't have. */
    showFor(accountKind: RiskAccountKind): void {
      kind = accountKind;
      field('reference-field').hidden = kind === 'replay';
      field('zirivez-note').hidden = field('maximum-source-field').hidden = kind !== 'zirivez';
      field('ibkr-note').hidden = kind !== 'ibkr';
      for (const part of all.querySelectorAll<HTMLElement>('[data-not-external]'))
        part.hidden = isRelayKind(kind);
    },
    loadRiskFields(config: RiskConfig): void {
      loadLimits(config);
      renderMaximumLossFields();
      bias.load(config);
      filters.buy.load(config);
      filters.sell.load(config);
      technical.load(technicalRiskRules(config.technical));
    },
    read: (): TypedRisk => ({
      trade: limit('trade'),
      daily: limit('daily'),
      gain: limit('gain'),
      maximum: limit('maximum'),
      tradeAction: field('trade-action').value,
      dailyAction: field('daily-action').value,
      gainAction: field('gain-action').value,
      maximumAction: field('maximum-action').value,
      usesMll: usesMll(),
      zirivezMllAction: field('zirivez-mll-action').value,
      contracts: amount('cap-contracts'),
      dailyTrades: amount('cap-dailyTrades'),
      weeklyTrades: amount('cap-weeklyTrades'),
      duration: riskDurationUnits.reduce(
        (sum, [name, length]) => sum + amount(`duration-${name}`) * length,
        0,
      ),
      blockLosingAdds: field('block-losing-adds').checked,
      technical: technical.read(),
      conditionalEntries: { buy: filters.buy.read(), sell: filters.sell.read() },
      ...bias.read(),
    }),
    untickAll(): void {
      for (const box of all.querySelectorAll<HTMLInputElement>('[type="checkbox"]')) box.checked = false;
      filters.buy.sync();
      filters.sell.sync();
      technical.clear();
    },
  };
}
