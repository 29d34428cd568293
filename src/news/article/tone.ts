/*
 * Derives a bullish, bearish or neutral tone from the wording of a headline, and shows a tone on
 * an element. Market moves are sought as a subject followed closely by a verb, for the Nasdaq
 * first and then for other markets; surprises are sought as pairs of words near each other. Both
 * ways end in the same rule: signs in both directions make neutral, and no sign gives undefined,
 * which lets the caller try something else.
 */
import { nasdaqSubject } from '../nasdaq-scope';
import type { NewsTone } from '../types';
import { either, followedBy } from './words';

/** What each tone is called. */
export const newsToneLabels: Readonly<Record<NewsTone, string>> = Object.freeze({
  bull: 'Bullish',
  bear: 'Bearish',
  neutral: 'Neutre',
});

const otherSubject =
  's&p 500|dow(?: jones)?|(?:u\\.?s\\.? )?(?:stock futures|stocks?|shares)|wall street|markets?|dax|stoxx 600|nikkei(?: 225)?|hang seng';
const qualifiers = '(?:\\s+(?:index|futures|shares|stocks|now|then|sharply|briefly|again|finally)){0,3}';
const trading = '(?:edge[sd]?|open(?:s|ed)?|close[sd]?|end(?:s|ed)?|finish(?:es|ed)?|trade[sd]?)\\s+';
/**
 * Needs "gains" or "losses" after it, with up to six words between but neither of those two:
 * "erases 2% gains" is a move down, "erases early losses" a move up.
 */
const wipeOut =
  "(?:erase[sd]?|wipe[sd]? out|gives? up|gave up|surrender(?:s|ed)?|sheds?|reverse[sd]?)(?:\\s+(?!(?:gains?|loss(?:es)?)\\b)[\\w.%'’-]+){0,6}?\\s+";
/**
 * The second line refuses "gains" as a noun whose fate follows, as in "gains evaporate".
 */
const upMoves = [
  'rall(?:y|ies|ied)|rises?|rose|jump(?:s|ed)?|surge[sd]?|climb(?:s|ed)?|rebound(?:s|ed)?|recover(?:s|ed)?',
  'gain(?:s|ed)?(?!\\s+(?:are|were|evaporate|vanish|fade|erased|wiped))',
  `${trading}(?:up|higher|in the green)`,
  `${wipeOut}loss(?:es)?`,
].join('|');
const downMoves = [
  'sells? ?off|sold off|falls?|fell|drop(?:s|ped)?|sinks?|sank|slid(?:es?)?|slump(?:s|ed)?|plummet(?:s|ed)?',
  'tumble[sd]?|plunge[sd]?|decline[sd]?|retreat(?:s|ed)?|crash(?:es|ed)?|slip(?:s|ped)?',
  `${trading}(?:down|lower|in the red)`,
  `(?:enter(?:s|ed)?|(?:${trading})?in)\\s+(?:a\\s+)?correction(?:\\s+territory)?`,
  `${wipeOut}gains?`,
].join('|');

/** The moves of the Nasdaq, then those of other markets; the one group holds a move down. */
const marketMoves = [nasdaqSubject, otherSubject].map(
  subject => new RegExp(`\\b(?:${subject})\\b${qualifiers}\\s+(?:(${downMoves})|${upMoves})\\b`, 'gi'),
);

const estimates = 'estimates?|expectations?|forecasts?|consensus';
const outlook = 'guidance|outlook|forecast';
/**
 * Inflation counts in reverse: a figure below expectations is good for stocks. The last number of
 * characters allowed between the words differs by pair.
 */
const upsideCue = either(
  followedBy('beats?|tops?|exceeds?', 35, estimates),
  followedBy('raises?|lifts?', 26, outlook),
  followedBy('inflation|cpi|pce', 45, 'cooler than expected|below expectations|below forecast'),
  '\\b(?:suspends?|pauses?|delays?|postpones?|rolls? back) (?:new )?tariffs?\\b',
);
const downsideCue = either(
  followedBy('miss(?:es|ed)?|falls? short of', 35, estimates),
  followedBy('cuts?|lowers?|slash(?:es)?', 26, outlook),
  followedBy('inflation|cpi|pce', 45, 'hotter than expected|above expectations|above forecast'),
  followedBy('imposes?|raises?|announces? new', 20, 'tariffs?'),
);

function toneOf(up: boolean, down: boolean): NewsTone | undefined {
  if (up && down) return 'neutral';
  return up ? 'bull' : down ? 'bear' : undefined;
}

/** Which way a headline says that the Nasdaq moves, or else another stock market; neutral when it says both. */
export function headlineMarketTone(headline: string): NewsTone | undefined {
  for (const pattern of marketMoves) {
    // The patterns are global, and search ignores their stored position, where test would start
    // from it and could miss a match on the next call.
    if (headline.search(pattern) < 0) continue;
    // The group is undefined for a move up. "Nasdaq rises, then Nasdaq falls" gives false and
    // true, hence neutral.
    const downs = [...headline.matchAll(pattern)].map(([, down]) => down !== undefined);
    return toneOf(downs.includes(false), downs.includes(true));
  }
  return undefined;
}

/** The tone of the surprise that a headline reports: results, outlook, inflation or tariffs. */
export function headlineSurpriseTone(headline: string): NewsTone | undefined {
  // "Beats estimates but cuts guidance" meets both cues and is neutral.
  return toneOf(upsideCue.test(headline), downsideCue.test(headline));
}

/** Labels an element with a tone. */
export function renderNewsTone<Node extends HTMLElement>(node: Node, tone: string | undefined): Node {
  // A missing or unknown tone is shown as neutral, so the label always has a text.
  const shown = tone === 'bull' || tone === 'bear' ? tone : 'neutral';
  node.classList.add('news-tone-label');
  node.dataset.tone = shown;
  node.textContent = newsToneLabels[shown];
  return node;
}
