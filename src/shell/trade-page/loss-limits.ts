import { figureOf, mentions, shownTexts } from './shown-text';

/** The figures of the page in USD, or why it gives none. */
export interface ShownLimits {
  dmll?: number;
  mll?: number;
  dll?: number;
  reason?: 'hidden' | 'ambiguous' | 'account';
}

const label = /^(DMLL|MLL|DLL)\b\s*:?\s*/;

/** The dollars that stand right after a label, and alone with it, in its element or one just around it. */
function amountAfter(element: HTMLElement): number | undefined {
  let holder: HTMLElement | null = element;
  for (let level = 0; holder && level < 3; level++, holder = holder.parentElement) {
    // biome-ignore lint/performance/useDomNodeTextContent: only what the page shows counts
    const text = holder.innerText.trim();
    if (!label.test(text)) return undefined;
    const rest = text.replace(label, '');
    if (rest) return /^[-\u2212]?\$/.test(rest) ? figureOf(rest) : undefined;
  }
  return undefined;
}

/**
 * Reads the loss limits by their labels, as the trader does. A wrong limit is worse than none: the page must name this
 * account and no other, and show one value of each.
 */
export function readLossLimits(
  root: Element,
  accountName: string,
  accountNames: readonly string[],
): ShownLimits {
  const texts = shownTexts(root);
  const named = [...new Set([accountName, ...accountNames])].filter(name =>
    texts.some(({ text }) => mentions(text, name)),
  );
  if (!named.includes(accountName)) return { reason: 'account' };
  if (named.length > 1) return { reason: 'ambiguous' };

  const limits: ShownLimits = {};
  for (const { text, holder } of texts) {
    const field = label.exec(text)?.[1].toLowerCase() as 'dmll' | 'mll' | 'dll' | undefined;
    const value = field && amountAfter(holder);
    if (!field || value === undefined) continue;
    if ((limits[field] ?? value) !== value) return { reason: 'ambiguous' };
    limits[field] = value;
  }
  return limits.mll === undefined ? { ...limits, reason: 'hidden' } : limits;
}
