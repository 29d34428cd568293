import type { BiasEvidence } from '../../journal/adjustments/types';
import { either, followedBy } from '../article/words';
import type { NewsArticle } from '../types';
import type { MacroWeights } from './macro-releases';
import { type MacroSignal, macroFigure, macroSignal } from './macro-signal';
import { fullAtOne, surpriseText } from './surprise';

const american = /\b(?:us|u\.s|usa|united states|etats[ -]unis|usd|fomc|federal reserve|fed|bls|quessel)\b/;
const foreign =
  /\b(?:ecb|bce|eurozone|euro area|zone euro|bank of england|boe|boj|boc|canadian|canada|uk|british|germany?|france|chinese|china|japan(?:ese)?|australian?|new zealand|swiss|indian?|mexico|brazil)\b/;
const preview =
  /\b(?:preview|ahead of|upcoming|what to expect|watch for|awaits?|due today|due tomorrow|to be released|could|pourrait|a venir|avant la publication|en attendant|last week|semaine derniere)\b/;
const recap = either(followedBy('after|ahead of|following', 18, 'cpi|ppi|pce|nfp|jobs report|fed decision'));
const report = either(followedBy('cpi|ppi|pce|payrolls?', 24, 'comes? in|prints?|rises?|falls?'));
const expectation = 'expected|forecasts?|estimates?|expectations?|consensus|prevue?s?|attendue?s?';
const hotter = either(
  followedBy('hotter|higher|stronger|more than|above|exceeds?|beats?|tops?|superieure?s?', 28, expectation),
);
const cooler = either(
  followedBy(
    'cooler|lower|weaker|less than|below|miss(?:es|ed)?|falls? short of|inferieure?s?',
    28,
    expectation,
  ),
);
const unexpected = /\b(?:unexpected(?:ly)?|surprise|inattendue?)\b/;
// Commas between thousands belong to the figure: its last group alone would be another number.
const figure = '(-?\\d+(?:,\\d{3})*(?:[.,]\\d+)?\\s*[%k]?)';
const pair = either(
  `${figure}\\s*(?:vs\\.?|versus|contre)\\s*${figure}\\s*(?:expected|forecasts?|est|estimates?|consensus|prevu|attendu)\\b`,
);

const fall =
  '\\b(?:falls?|fell|drops?|dropped|declines?|declined|decreases?|decreased|slips?|slipped|sheds?|los(?:es?|t)|cuts?|down|baisse|recule|chute|perd)';
// "Falls to 4.1%" names a level, and "down from 4.2%" the one before.
const gapToFigure = '(?:\\s+(?!(?:to|from|short|after|as|on|a)\\b)[^\\s\\d,;]+){0,3}?\\s+';
const beforeSizeOfFall = new RegExp(`${fall}${gapToFigure}$`);
const sizeOfFall = new RegExp(`${fall}${gapToFigure}(?:-?\\d\\S*(?!\\S|\\s+to\\b)|(?:more|less) than\\b)`);

/** Whether the figure of a headline says by how much something fell: beside a consensus it has no sign. */
function tellsSizeOfFall(text: string): boolean {
  const figures = pair.exec(text);
  return figures ? beforeSizeOfFall.test(text.slice(0, figures.index)) : sizeOfFall.test(text);
}

function surpriseInFigures(text: string, signal: MacroSignal): number | undefined {
  const [, ...written] = pair.exec(text) ?? [];
  const [actual, consensus] = written.map(value => macroFigure(value, signal));
  return actual === undefined || consensus === undefined
    ? undefined
    : fullAtOne((actual - consensus) / signal.scale);
}

function surpriseInWords(text: string, { family }: MacroSignal): number {
  const worded = Number(hotter.test(text)) - Number(cooler.test(text));
  if (worded || family !== 'fed' || !unexpected.test(text)) return worded;
  return /\b(?:cuts?|baisse)\b/.test(text) ? -1 : Number(/\b(?:raises?|hikes?|hausse)\b/.test(text));
}

/** The surprise that a headline reports as news; 0 when it looks ahead or back, or can be read either way. */
function reportedSurprise(text: string, signal: MacroSignal): number {
  if (preview.test(text) || (recap.test(text) && !report.test(text)) || tellsSizeOfFall(text)) return 0;
  // Beside published figures "May" is the month.
  return surpriseInFigures(text, signal) ?? (/\bmay\b/.test(text) ? 0 : surpriseInWords(text, signal));
}

/**
 * What a headline about an indicator weighs. One that tells no surprise of the United States gives only its key: it
 * counts nowhere else either.
 */
export function macroHeadlineEvidence(
  { headline, time, currency, country }: Pick<NewsArticle, 'headline' | 'time' | 'currency' | 'country'>,
  config: MacroWeights,
): BiasEvidence | Pick<BiasEvidence, 'key'> | undefined {
  const signal = macroSignal(headline);
  if (!signal) return undefined;
  const key = `macro:${signal.family}`;
  const text = surpriseText(headline);
  const isMarked = currency === 'USD' || country === 'US';
  if ((currency && currency !== 'USD') || (!isMarked && foreign.test(text))) return { key };
  const isAmerican = isMarked || american.test(text);
  const isVague =
    !isAmerican && /\b(?:inflation|rate decision)\b/.test(text) && !/\b(?:cpi|ppi|pce)\b/.test(text);
  const surprise = reportedSurprise(text, signal);
  if (!surprise || isVague) return { key };
  const category = signal.secondary ? 'otherMacro' : 'majorMacro';
  return {
    key,
    time: time!,
    title: headline,
    direction: Math.sign(surprise) * signal.sign,
    weight: config[category] * signal.intensity * (isAmerican ? 0.4 : 0.18) * Math.abs(surprise),
    verified: false,
    priority: signal.secondary ? 1 : isAmerican ? 3 : 2,
    category,
    signalBasis: 'Surprise rapportée dans la manchette',
  };
}
