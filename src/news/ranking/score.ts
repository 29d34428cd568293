import type { NewsRating } from '../types';
import { newsImportance, type RatedItem } from './importance';

/** The stars of a rating on the scale of 0 to 100. */
export const starScore = ({ stars }: NewsRating): number => (stars - 1) * 25;

/** The importance of an item: its own, else what its stars are worth. */
export function newsScore(item: RatedItem, rating?: NewsRating): number {
  return Number.isFinite(item.importance) ? item.importance! : starScore(rating ?? newsImportance(item));
}
