import type { ChartLayer } from '../../chart/types';
import { $ } from '../../shell/lookup';

const height = 28;

/**
 * Keeps a row above the candles for the position's line, which floats there in every wider window. It is kept as long as
 * an account is chosen, with a position or without: opening one moves no price under the pointer.
 */
export function createPositionRow(hasAccount: () => boolean): ChartLayer {
  const plot = $('live-chart')!.parentElement!;
  const floats = matchMedia('(width > 700px)');
  let shown = 0;
  return {
    id: 'position row',
    order: 45,
    writes: ['positionRow'],
    plan(_input, facts) {
      const row = floats.matches && hasAccount() ? height : 0;
      if (row !== shown) plot.style.setProperty('--position-room', `${row}px`);
      shown = row;
      facts.positionRow = row;
      return { top: row };
    },
  };
}
