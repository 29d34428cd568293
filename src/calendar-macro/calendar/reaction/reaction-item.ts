import { number } from '../../../shell/formats';
import { safeNewsLink, webAddress } from '../links';
import type { ReleaseValue } from '../types';
import { economicValuesLabel } from '../values';
import type { NewsTime } from './news-reaction';

interface Values {
  forecast?: ReleaseValue;
  previous?: ReleaseValue;
  actual?: ReleaseValue;
}

/** One of several news items that fell on the same candle. */
export interface RelatedNews extends ReactionItem {
  rank: number;
  importance?: number;
}

/** A release or a news item whose reaction is shown. */
export interface ReactionItem extends NewsTime, Values {
  title: string;
  link?: string;
  url?: string;
  source?: string;
  relatedNews?: readonly RelatedNews[];
  /** Text shown as it is, in place of the values. */
  details?: string;

  // A news item also tells:
  /** Its time of publication in words. */
  stamp?: { text: string };
  publisher?: string;
  provider?: string;
  symbols?: readonly string[];
  /** Estimated tone: "bull", "bear" or "neutral". */
  bucket?: string;
  rating?: { stars: number };
  analystAction?: {
    label?: string;
    firm?: string;
    fromRating?: string;
    toRating?: string;
    target?: number;
  };
  releaseValues?: Values;
  summary?: string;
  description?: string;
}

/** What stands above the chart. */
export interface ReactionHeadline {
  /** Publisher, time and estimates of a news item. */
  meta: string;
  text: string;
  link?: string;
}

const tones: Record<string, string> = { bull: 'haussier', bear: 'baissier', neutral: 'neutre' };

const joined = (parts: (string | false | undefined)[], by = ' · ') => parts.filter(Boolean).join(by);

function analystLine({
  label,
  firm,
  fromRating,
  toRating,
  target,
}: NonNullable<ReactionItem['analystAction']>) {
  const rating = fromRating && toRating ? `${fromRating} → ${toRating}` : toRating;
  return joined([label, firm, rating, Number.isFinite(target) && `Objectif ${number(target)} USD`]);
}

/** The texts above the chart of a news item. */
export function newsHeadline(item: ReactionItem): ReactionHeadline {
  const { bucket = '', rating, analystAction, releaseValues, summary, description } = item;
  return {
    meta: joined([
      item.publisher ?? item.provider,
      item.stamp?.text,
      item.symbols?.join(', '),
      tones[bucket] && `Tonalité estimée ${tones[bucket]}`,
      rating && `Importance ${rating.stars}/5`,
    ]),
    text: joined(
      [
        releaseValues && economicValuesLabel(releaseValues),
        analystAction && analystLine(analystAction),
        [summary, description].find(text => text?.trim()),
      ],
      '\n',
    ),
    link: safeNewsLink(item.link ?? item.url),
  };
}

/** The texts above the chart of an economic release. */
export function releaseHeadline(item: ReactionItem): ReactionHeadline {
  return {
    meta: '',
    text: item.details ?? economicValuesLabel(item),
    link: webAddress(item.link ?? item.url),
  };
}
