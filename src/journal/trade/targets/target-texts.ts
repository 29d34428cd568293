/*
 * Writes the one-line text for a trader's target: entry, target and stop with their distances,
 * then the reward against the risk and any remarks, or the conflict alone when the projection
 * isn't ready.
 */
import type { Contract } from '../../../feeds/types';
import { decimal } from '../../../shell/formats';
import type { TargetPreview } from '../../grades/types';
import { journalTargetConflict, journalUsdPerPoint, roundedNumber, targetNumber } from './targets';

const percent = decimal({ style: 'percent', maximumFractionDigits: 4 });
const dollars = decimal({ style: 'currency', currency: 'USD' });

/** The levels that a target of the trader gives, or why it gives none. */
export function targetResult(
  { projection, quantity, provisionalGrade, objective }: TargetPreview,
  contract: Contract | undefined,
): string {
  if (!projection.ready) return journalTargetConflict(projection);
  const { entry, target, stop, basis } = projection;
  const usdPerPoint = journalUsdPerPoint(contract);
  // A missing, zero or fractional quantity is counted as one contract.
  const contracts = Number.isInteger(quantity) && quantity! > 0 ? quantity! : 1;

  // From an entry of 20,000, a price of 20,050 at 2 dollars per point gives 50 points, 0.25
  // percent, 100 dollars per contract and 300 for 3 contracts. Distances are absolute, so a stop
  // shows no minus sign.
  function levelText(price: number): string {
    const distance = Math.abs(price - entry);
    const amounts = [`${targetNumber(distance)} pts`, percent(distance / entry)];
    if (usdPerPoint) {
      const amount = distance * usdPerPoint;
      amounts.push(`${dollars(amount)} par contrat`);
      if (contracts > 1) amounts.push(`${dollars(amount * contracts)} pour ${contracts} contrats`);
    }
    return `${targetNumber(price)} (${amounts.join(' · ')})`;
  }

  // Only a quantity of exactly 0 is explained, and only when dollar amounts are shown.
  const sized = usdPerPoint && quantity === 0 ? ' · Qté proposée 0, calcul sur 1 contrat' : '';
  const { actualRewardRisk, rewardRisk, rewardRiskMet } = basis;
  // An undefined `rewardRiskMet` adds no remark, only false does. Empty parts are filtered out
  // before joining, so no separator stands alone.
  return [
    `Entrée ${targetNumber(entry)}`,
    `TP ${levelText(target)}`,
    `SL ${levelText(stop)}`,
    `R/R ${roundedNumber(actualRewardRisk)}:1${sized}`,
    rewardRiskMet === false && `Sous le R/R visé de ${roundedNumber(rewardRisk)}:1`,
    provisionalGrade && `Note technique provisoire ${provisionalGrade.replace('-', '−')}`,
    objective?.detail,
  ]
    .filter(Boolean)
    .join(' · ');
}
