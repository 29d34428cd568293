/*
 * Recognises in a headline what an analyst did with a stock: the firm, the old and new ratings,
 * the old and new price targets, and the direction these give together. Cheap tests first reject
 * headlines without a word of action or with a hedged one; the patterns then pick out the details,
 * and the headline is dropped unless some detail or the provider points to an analyst. No pattern
 * is global, so they keep no position between calls and can be shared.
 */
import type { AnalystAction } from '../types';
import { anyOf, either } from './words';

const firms =
  'Goldman Sachs|Morgan Stanley|J\\.?P\\.? ?Morgan(?: Chase)?|BofA(?: Securities)?|Bank of America|Barclays|UBS|Citigroup|Citi|Jefferies|Wells Fargo|RBC(?: Capital Markets)?|Deutsche Bank|BMO(?: Capital Markets)?|TD Cowen|Cowen|Piper Sandler|Mizuho|Bernstein|Oppenheimer|Raymond James|Wedbush|Evercore(?: ISI)?|Needham|Stifel|Truist|Baird|HSBC|KeyBanc|Wolfe Research|Cantor(?: Fitzgerald)?|Loop Capital|DA Davidson|BTIG|Rosenblatt';
const ratings =
  'Strong Buy|Strong Sell|Sector Outperform|Sector Perform|Sector Underperform|Equal[- ]Weight|Overweight|Underweight|Outperform|Underperform|Market Perform|Market Outperform|Market Underperform|Neutral|Hold|Buy|Sell|Accumulate|Reduce|Positive|Negative';
/**
 * Its one group holds the amount without the dollar sign, thousands commas included; amountOf
 * relies on that group being the first of its pattern.
 */
const dollars = '\\$(\\d+(?:,\\d{3})*(?:\\.\\d+)?)';

const actionWord =
  /\b(?:(?:up|down)grad(?:e[sd]?|ing)|price target|(?:raises?|cuts?) (?:its )?(?:PT|target)|initiates?|reiterates?|maintains?)\b/i;
/**
 * Rejects a rating that is merely talked of, such as "may downgrade", when the two words are at
 * most 25 characters apart.
 */
const hedged = /\b(?:may|might|could|consider(?:s|ing)?|rumou?rs?|not?)\b.{0,25}\b(?:up|down)grade\b/i;
/** An estimate, a product or a debt is upgraded too. */
const otherSubject = /\b(?:forecast|estimates?|outlook|software|firmware|credit rating|debt)\b/i;
const firmName = either(anyOf(firms));
const newRating = either(`\\bto\\s+(${ratings})\\b`);
const oldRating = either(`\\bfrom\\s+(${ratings})\\b`);
const newTarget = either(
  `\\b(?:PT|target)\\s*(?:(?:raised|raise to|cut|lowered|lifted|increased|decreased|set)\\s*)?(?:(?:to|at|of)\\s*)?${dollars}`,
);
const oldTarget = either(`\\bfrom\\s+${dollars}`);

const labels: Record<AnalystAction['action'], string> = {
  upgrade: 'Upgrade',
  downgrade: 'Downgrade',
  target: 'Objectif de cours',
  initiation: 'Initiation',
  maintain: 'Recommandation maintenue',
};

/**
 * Drops the commas before the conversion, as Number("1,250") would be NaN: "$1,250.50" gives
 * 1250.5.
 */
function amountOf(pattern: RegExp, headline: string): number | undefined {
  const text = pattern.exec(headline)?.[1];
  return text === undefined ? undefined : Number(text.replaceAll(',', ''));
}

/**
 * Gives the spellings of one firm the same key: "J.P. Morgan" and "JPMorgan" both become
 * "jpmorgan", "BofA Securities" and "Bank of America" both "bankofamerica".
 */
function firmKeyOf(firm: string): string {
  if (/^(?:bofa|bank of america)/i.test(firm)) return 'bankofamerica';
  return /^citi(?:group)?$/i.test(firm) ? 'citi' : firm.toLowerCase().replace(/[^a-z0-9]/g, '');
}

/**
 * A headline with both an upgrade and a downgrade settles neither and falls through to the next
 * tests. A target goes before an initiation, so coverage started with a target of $200 counts as
 * "target".
 */
function actionOf(headline: string, hasTarget: boolean): AnalystAction['action'] {
  const up = /\bupgrad(?:e[sd]?|ing)\b/i.test(headline);
  const down = /\bdowngrad(?:e[sd]?|ing)\b/i.test(headline);
  if (up !== down) return up ? 'upgrade' : 'downgrade';
  if (hasTarget) return 'target';
  return /\binitiates?\b/i.test(headline) ? 'initiation' : 'maintain';
}

/** What an analyst did with a stock, where a headline tells it. */
export function parseAnalystAction({
  headline,
  provider = '',
}: {
  headline?: string;
  provider?: string;
}): AnalystAction | undefined {
  if (typeof headline !== 'string' || !actionWord.test(headline) || hedged.test(headline)) return undefined;
  const firm = firmName.exec(headline)?.[0];
  const toRating = newRating.exec(headline)?.[1];
  const fromRating = oldRating.exec(headline)?.[1];
  const target = amountOf(newTarget, headline);
  const hasTarget = target !== undefined;
  // An old target means nothing without a new one to compare it with.
  const priorTarget = hasTarget ? amountOf(oldTarget, headline) : undefined;
  const isAnalysts =
    firm || hasTarget || (toRating && fromRating) || /BRFUPDN|analyst actions/i.test(provider);
  // A new rating proves that a stock is meant; without it, a word such as "forecast" or "debt" is
  // enough to drop the headline.
  if (!isAnalysts || (!toRating && otherSubject.test(headline))) return undefined;

  const action = actionOf(headline, hasTarget);
  const rated = action === 'upgrade' ? 1 : action === 'downgrade' ? -1 : 0;
  // For "upgrades to Buy, cuts price target to $90 from $100", rated is 1 and moved is the sign of
  // 90 - 100, so -1: the direction is 0.
  const moved = priorTarget === undefined ? 0 : Math.sign(target! - priorTarget);
  // A rating and a target that go opposite ways cancel out.
  const direction = Math.sign(rated + moved);
  const firmKey = firm && firmKeyOf(firm);
  return {
    action,
    firm,
    firmKey,
    fromRating,
    toRating,
    target,
    priorTarget,
    direction,
    label: labels[action],
  };
}
