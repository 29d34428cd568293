import { twoDigits } from '../selection/choices';
import type { BinOptions, DailyExtreme, Side } from './bins';

/** The sessions of the last analysis, with its weekday filter and its instrument; both may be empty. */
export interface AnalysedDays {
  days: readonly DailyExtreme[];
  weekday: string;
  symbol: string;
}

/** How the trader wants the distribution shown. */
export interface DistributionChoice extends BinOptions {
  sides: readonly Side[];
  hideZeros: boolean;
}

/** One way to show the distribution. */
export interface DistributionView {
  element: HTMLElement;
  /** Gives the text of the status line. */
  draw(analysed: AnalysedDays, choice: DistributionChoice): string;
  clear(): void;
}

/** A minute of the New York day as HH:MM. */
export const clockLabel = (minute: number): string =>
  `${twoDigits(Math.floor(minute / 60))}:${twoDigits(minute % 60)}`;
