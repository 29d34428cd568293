import { finvizQuantity } from '../csv';
import { cleanText } from '../events/event';

/** The words of an element of the page. */
export const wordsOf = (element: Element | null | undefined): string => cleanText(element?.textContent);

/** The points of a text such as "-4.5%". */
export function percentageOf(text: string): number | undefined {
  const [, digits] = text.replace('\u2212', '-').match(/^([+-]?\d+(?:\.\d+)?)%$/) ?? [];
  return digits === undefined ? undefined : finvizQuantity(digits);
}
