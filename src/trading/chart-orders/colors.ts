import { palette } from '../../chart/palette';
import type { Side } from '../sides';

/** The colour of what waits for a confirmation. */
export const draftColor = palette.cursor;

/** The colour of an order's line. */
export const sideColor = (side: Side): string => (side === 'buy' ? palette.up : palette.down);

/** The colour of a take-profit or of a stop. */
export const tagColor = (tag: string): string => (tag.startsWith('TP') ? palette.up : palette.down);
