/*
 * Finds which members of the Nasdaq-100 a headline concerns, by merging tickers written in it,
 * company names and symbols supplied by its source. The table of names is built once, at load,
 * from the roster and a few hand-written aliases. Candidates are gathered generously, and a last
 * filter keeps those that have a weight in the index.
 */
import { ndxConstituents } from '../../market-time/nasdaq-roster';
import { ndxNewsWeights } from '../nasdaq-scope';
import { anyOf, normalWords } from './words';

/**
 * Cuts from the first legal word to the end, so "example inc class a" leaves "example".
 */
const legalForm =
  /\b(?:inc|incorporated|corp|corporation|company|holdings|ltd|limited|group|plc|cl|class|cmn|ordinary|adr|new)\b.*/;
/** Names that a headline mostly means otherwise. */
const ordinaryWords = ['alphabet', 'meta', 'arm', 'work', 'trade', 'strategy', 'booking'];
/**
 * Tickers that are also ordinary words or abbreviations; bare, they count only before a word such
 * as "shares".
 */
const ambiguousTickers = new Set('APP ARM COST DASH FAST FER HON LIN MAR META ROP SHOP TRI'.split(' '));
const alphabetClasses = ['GOOG', 'GOOGL'];

const rosterAliases = ndxConstituents
  .map(
    ([symbol, name]) => [normalWords(name.split(/[,.]/)[0]).replace(legalForm, '').trim(), symbol] as const,
  )
  .filter(([alias]) => alias.length >= 4 && !ordinaryWords.includes(alias));

const knownAliases = {
  meta: 'META',
  facebook: 'META',
  'advanced micro devices': 'AMD',
  amazon: 'AMZN',
  'arm holdings': 'ARM',
  cisco: 'CSCO',
  costco: 'COST',
  palantir: 'PLTR',
  spacex: 'SPCX',
  't mobile': 'TMUS',
  'strategy inc': 'MSTR',
  microstrategy: 'MSTR',
  'booking holdings': 'BKNG',
};

/**
 * The hand-written aliases come last and so win over a roster alias of the same name.
 */
const aliases = new Map([...rosterAliases, ...Object.entries(knownAliases)]);
const aliasOrder = [...aliases.keys()];
/**
 * Longest first, because a pattern takes the first alternative that fits: a short alias would
 * otherwise hide a longer one that starts with it.
 */
const anyAlias = new RegExp(anyOf(aliasOrder.toSorted((a, b) => b.length - a.length).join('|')), 'g');

/**
 * Symbols come in the order of the alias table, not of the headline.
 */
function namedSymbols(words: string): string[] {
  const found = words.match(anyAlias) ?? [];
  return found
    .sort((a, b) => aliasOrder.indexOf(a) - aliasOrder.indexOf(b))
    .map(alias => aliases.get(alias)!);
}

function explicitSymbols(headline: string): string[] {
  const marked = headline.matchAll(/(?:\$|\bnasdaq\s*:\s*)([a-z][a-z\d]{0,7})\b/gi);
  const enclosed = headline.matchAll(/\(\s*([A-Z][A-Z\d]{0,7})\s*\)/g);
  // "COST rises" gives nothing, "COST shares rise" gives COST. Bare tickers need three to six
  // characters; shorter ones must be marked or in brackets.
  const bare = [...headline.matchAll(/\b([A-Z][A-Z\d]{2,5})\b/g)].filter(
    ({ 1: word, index }) =>
      !ambiguousTickers.has(word) ||
      /^\s+(?:shares|stock|earnings|résultats)\b/i.test(headline.slice(index + word.length)),
  );
  return [...marked, ...enclosed, ...bare].map(([, symbol]) => symbol.toUpperCase());
}

/** The share classes of Alphabet that a headline singles out. */
function namedClasses(explicit: string[], words: string): string[] {
  const tickers = explicit.filter(symbol => alphabetClasses.includes(symbol));
  if (tickers.length) return tickers;
  const letter = / (?:alphabet|google)(?: s)? (?:cl|class|classe) ([ac]) /.exec(words)?.[1];
  return letter ? [letter === 'a' ? 'GOOGL' : 'GOOG'] : [];
}

/** The members of the Nasdaq-100 that an item concerns, from its headline, its normal words and its source. */
export function companySymbols(headline: string, words: string, supplied?: readonly unknown[]): string[] {
  // The blanks around the words let patterns that expect one on each side match at both ends.
  // "Meta-analysis" is removed, or it would name META.
  const padded = ` ${words} `.replace(/\bmeta analys(?:is|es|e)\b/g, ' ');
  const explicit = explicitSymbols(headline);
  const named = namedSymbols(padded);
  const classes = namedClasses(explicit, padded);
  // Alphabet without a class stands for both classes.
  const alphabet = !classes.length && / (?:alphabet|google) /.test(padded) ? alphabetClasses : classes;
  // A class singled out by the headline overrules the source: with "(GOOG)" in the headline, a
  // supplied GOOGL is dropped.
  const given = (Array.isArray(supplied) ? supplied : [])
    .flatMap(symbol => (typeof symbol === 'string' ? symbol.trim().toUpperCase() : []))
    .filter(symbol => !classes.length || !alphabetClasses.includes(symbol));
  // Capitalised words such as CEO get this far and are dropped here.
  return [...new Set([...explicit, ...named, ...alphabet, ...given])].filter(symbol =>
    ndxNewsWeights.has(symbol),
  );
}
