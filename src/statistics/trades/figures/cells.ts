/*
 * Turns a closing into display texts in a fixed order, which readers of the result address by
 * position.
 */
import type { Closing, TradeUnit } from '../types';
import { tradeDuration } from './duration-bins';
import { amount, dateAndClock, elapsed, excursion, figure } from './formats';

/** The twelve cells of a closing's row; `held` writes its held time. */
export function tradeCells(
  closing: Closing,
  unit: TradeUnit,
  held: (ms: number) => string = elapsed,
): string[] {
  const { entry, exit } = closing;
  // The mark goes before both excursions but depends on `mae` alone; without a finite one, a
  // missing excursion stays a bare dash.
  const about = closing.minuteEstimate && Number.isFinite(closing.mae) ? '≈ ' : '';
  return [
    closing.id,
    closing.contract,
    closing.direction > 0 ? 'Long' : 'Short',
    String(closing.quantity),
    dateAndClock(entry.time),
    dateAndClock(exit.time),
    held(tradeDuration(closing)),
    figure(entry.price),
    figure(exit.price),
    about + excursion(closing.mae, closing.maeUsd),
    about + excursion(closing.mfe, closing.mfeUsd),
    amount(closing.net, unit),
  ];
}
