import { frenchFigures } from '../../calendar-macro/calendar/values';
import { missing } from '../../shell/formats';
import type { NewsArticle } from '../types';

/** What the tone of a release stands on; empty for anything else, and where nothing was expected. */
export const consensusText = (values: NewsArticle['releaseValues']): string =>
  values && values.forecast !== missing ? `consensus ${frenchFigures(values.forecast)}` : '';
