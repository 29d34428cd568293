import type { Contract } from '../../../feeds/types';
import { dollarsPerPoint } from '../../../market-time/levels/price-grid';
import { number, replaySignedNumber } from '../../../shell/formats';
import { color } from '../../../shell/paint';
import type { PointValue, ReplayCosts } from '../../simulated/types';
import type { LineExit, OrderLevel } from '../types';

/** A result as it is shown: what rounds to nothing has neither sign nor colour. */
export const shownResult = (value: number): number => (Math.abs(value) < 0.005 ? 0 : value);

/** The gain of a position at a price, in points and in per cent of its average. */
export function moveSince(price: number, { quantity, average }: { quantity: number; average: number }) {
  const points = (price - average) * Math.sign(quantity);
  return { points, percent: average ? (points / Math.abs(average)) * 100 : Number.NaN };
}

/** What so many contracts would close of a position. */
export const exitOf = (
  position: LineExit['position'],
  contracts: number,
  contract: Contract | undefined,
  stopMarket: boolean,
): LineExit => ({
  quantity: Math.min(Math.abs(position.quantity), contracts),
  position,
  contract,
  since: 'average',
  stopMarket,
});

/** What closing so many contracts at a price would bring. */
export function orderExitEstimate(
  price: number,
  position: { quantity: number; average: number },
  contract: PointValue | undefined,
  closingQuantity: number,
  costs?: ReplayCosts,
): { text: string; tone: string } | undefined {
  if (!Number.isFinite(position.average) || !(closingQuantity > 0)) return undefined;
  const { points, percent } = moveSince(price, position);
  const charged = costs ? costs.commission + costs.fee : 0;
  const dollars = (points * (dollarsPerPoint(contract) ?? Number.NaN) - charged) * closingQuantity;
  const parts: [number, string][] = [
    [dollars, costs ? '$ US' : '$ US brut'],
    [points, 'pts'],
    [percent, '%'],
  ];
  const known = parts.filter(([value]) => Number.isFinite(value));
  return {
    text: known.map(([value, unit]) => `${replaySignedNumber(shownResult(value))} ${unit}`).join(' · '),
    tone: color(shownResult(Number.isFinite(dollars) ? dollars : points)),
  };
}

const references = {
  planned: 'le prix d’entrée prévu',
  fill: 'l’exécution de l’ordre',
  average: 'l’entrée moyenne',
} as const;

/** What a row says beside its contracts: the line's notice, or the result at its price. */
export function lineEstimate({ notice, exit, price, contracts }: OrderLevel) {
  if (notice) return { ...notice, tone: 'warning' };
  const result = exit && orderExitEstimate(price, exit.position, exit.contract, exit.quantity, exit.costs);
  if (!result) return undefined;
  const text = `${exit.quantity < (contracts?.count ?? 0) ? `${exit.quantity} ct fermés · ` : ''}${result.text}`;
  const title = [
    text,
    `Estimation pour ${exit.quantity} contrat(s) fermés au prix de la ligne`,
    exit.costs ? 'USD nets de frais simulés' : 'USD bruts',
    `variation depuis ${references[exit.since]}.`,
  ].join(' · ');
  const caveat = exit.stopMarket ? ' Prix estimé au déclenchement. Le prix d’exécution peut varier.' : '';
  return { text, title: title + caveat, tone: result.tone };
}

/** What a cancel button says of the line that it takes away. */
export const cancelTexts = (name: string, price: number) => ({
  text: `Annuler ${name}`,
  title: `Annuler ${name} · ${number(price)}`,
});
