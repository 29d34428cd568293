import { anyOf, either, followedBy } from '../article/words';
import { surpriseText } from './surprise';

/** What a headline tells of a company's results. */
export interface ResultsReading {
  /** The earnings per share and their consensus. */
  pair?: [actual: number, consensus: number];
  /** 1 for a beat in words, -1 for a miss, 0 for neither or both. */
  worded: number;
  /** 1 for a raised outlook, -1 for a cut one. */
  outlook: number;
}

const estimates = 'estimates?|expectations?|forecasts?';
const guidance = 'guidance|outlook|perspectives|previsions';
const amount = '(-? *\\$? *-?\\d+(?:[.,]\\d{1,4})?)';

const preview = either(
  anyOf(
    'preview|ahead of|before (?:the )?(?:earnings|results)|how to (?:watch|trade)|what to (?:watch|expect)',
  ),
  anyOf('expected to (?:beat|miss|report)|(?:will|set to|to) report'),
  anyOf(
    '(?:beat|missed) (?:results )?last (?:quarter|year|week)|analysts? (?:expect|predict|see|forecast|raises?|lowers?)',
  ),
  anyOf('price target|devrait publier|avant les resultats|a surveiller|publiera'),
);
const beat = either(
  followedBy('beat(?:s|ing)?|top(?:s|ped)?|exceed(?:s|ed)?|surpass(?:es|ed)?|above', 36, estimates),
  followedBy('beats?|exceed(?:s|ed)?|above|surpass(?:es|ed)?', 36, 'consensus'),
);
const miss = either(
  followedBy('miss(?:es|ed)?|(?:falls?|fell) short of|below|under', 36, estimates),
  followedBy('miss(?:es|ed)?|below|under', 36, 'consensus'),
  followedBy('rate|revoit', 36, 'attentes|consensus'),
);
const inLine = either(
  followedBy('in line with|matches|met|conforme aux?', 36, `${estimates}|consensus|attentes?`),
);
const spending = /\b(?:capex|capital expenditures?|spending|expenses?|costs?|depenses|couts)\b/;
const report = /\b(?:eps|bpa|earnings|quarterly revenue|quarterly results|resultats trimestriels)\b/;
const epsPair = either(
  `\\b(?:eps|bpa|earnings per share|benefice par action)\\s*(?:(?:was|were|came in at|of|de|a)\\s+|[:=]\\s*)?${amount}\\s*(?:vs\\.?|versus|contre|against|beats?|miss(?:es|ed)?)\\s*${amount}\\s*(?:consensus|ests?|estimates?|expected|attendu)\\b`,
);

/** An outlook that is changed, or that compares with the consensus, within one clause. */
const guidanceMove = (changes: string, comparisons: string) =>
  either(
    `${anyOf(changes)}[^,;.]{0,35}${anyOf(guidance)}`,
    `${anyOf(guidance)}[^,;.]{0,36}${followedBy(comparisons, 22, 'consensus|estimates?|expectations?')}`,
  );
const guidanceUp = guidanceMove(
  'raise[sd]?|lift(?:s|ed)?|boost(?:s|ed)?|releve',
  'above|beats?|tops?|exceeds?',
);
const guidanceDown = guidanceMove(
  'cuts?|lower(?:s|ed)?|slash(?:es|ed)?|abaisse|reduit',
  'below|miss(?:es)?|trails?',
);

/** A forecast of spending says nothing of profits. */
function tellsGuidance(pattern: RegExp, text: string): boolean {
  const stretch = pattern.exec(text)?.[0];
  return stretch !== undefined && !spending.test(stretch);
}

function pairOf(text: string): ResultsReading['pair'] {
  const [, ...amounts] = epsPair.exec(text) ?? [];
  const [actual, consensus] = amounts.map(written => Number(written.replace(/[$\s]/g, '').replace(',', '.')));
  return Number.isFinite(actual) && Number.isFinite(consensus) ? [actual, consensus] : undefined;
}

/** Reads the results or the outlook that a headline reports; nothing for a question, a preview or another subject. */
export function readResultsHeadline(headline: string, isAboutEarnings = false): ResultsReading | undefined {
  const text = surpriseText(headline);
  if (headline.includes('?') || preview.test(text)) return undefined;
  const outlook = Number(tellsGuidance(guidanceUp, text)) - Number(tellsGuidance(guidanceDown, text));
  const pair = pairOf(text);
  const beats = beat.test(text);
  const misses = miss.test(text);
  const tellsResults =
    (isAboutEarnings || report.test(text)) && (pair || beats || misses || inLine.test(text));
  return outlook || tellsResults ? { pair, worded: Number(beats) - Number(misses), outlook } : undefined;
}
