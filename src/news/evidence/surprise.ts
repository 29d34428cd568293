import { searchText } from '../../shell/values/search-text';

/** A surprise counts in full from 1 on, either way. */
export const fullAtOne = (surprise: number): number => Math.max(-1, Math.min(1, surprise));

/** A text as the readers of surprises see it: lower case, no accents, a hyphen for every minus. */
export const surpriseText = (text: string): string => searchText(text).replace(/[−–]/g, '-');
