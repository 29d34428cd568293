import type { SpeechHeadline } from '../../journal/adjustments/types';

/** What is read of an item to know how it may be translated. */
export interface SpokenItem {
  headline?: string;
  title?: string;
  language?: string;
  locale?: string;
  lang?: string;
  public?: boolean;
  licensed?: boolean;
}

const frenchWord =
  /(?<![\p{L}\p{N}])(?:(?:les|des|aux|une|dans|selon|après|pour|baisse|haussiers?|baissiers?)(?![\p{L}\p{N}])|[ld]['’])/iu;

/** The headline of an English item for the translator; only one that everybody may read is public. */
export function newsSpeechHeadline(
  item: SpokenItem,
  title = item.headline ?? item.title,
): SpeechHeadline | undefined {
  if (!title) return undefined;
  const language = String(item.language || item.locale || item.lang || '').split(/[-_]/)[0];
  const isEnglish = language ? language.toLowerCase() === 'en' : !frenchWord.test(title);
  return isEnglish ? { title, public: item.public === true && item.licensed !== true } : undefined;
}
