import type { OutlookBias } from '../analysis/bias-score';
import { biasStrengthLabels } from '../words';

/** The label of a bias that a step has changed: "Haussier modéré", "Biais général haussier modéré" or "Biais mixte". */
export function biasLabel(
  { direction, strength }: Pick<OutlookBias, 'direction' | 'strength'>,
  isGeneral = false,
): string {
  if (!direction) return 'Biais mixte';
  const label = `${direction > 0 ? 'Haussier' : 'Baissier'} ${biasStrengthLabels[strength].toLowerCase()}`;
  return isGeneral ? `Biais général ${label.toLowerCase()}` : label;
}
