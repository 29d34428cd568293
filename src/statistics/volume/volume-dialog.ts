/*
 * Joins the two views of one dialog, of which one panel shows at a time. Changing the view cancels
 * the run of the one that gets hidden, and opening the dialog applies the current view again.
 */
import type { LiveMarketState } from '../../feeds/types';
import { globexBounds, sessionClock } from '../../market-time/time/clock';
import { $ } from '../../shell/lookup';
import type { MarketDashboard, MarketDashboardContext } from '../selection/run';
import { setupHistoricalVolume } from './history-form';
import { setupTradeVolumes } from './trades-form';

/** Connects the dialog "Volume Stat" with its two views. `getMarket` gives the live market, also during a replay. */
export function setupVolumeStat(
  context: MarketDashboardContext,
  getMarket: () => LiveMarketState | undefined,
): MarketDashboard {
  const dialog = $('volume-stat-dialog')!;
  const view = $<HTMLSelectElement>('volume-stat-view')!;
  const date = $<HTMLInputElement>('volume-stat-date')!;
  const historical = setupHistoricalVolume(dialog, context);
  const trades = setupTradeVolumes(dialog, getMarket);

  function applyView(): void {
    const showsTrades = view.value === 'trades';
    $('volume-history-panel')!.hidden = showsTrades;
    $('volume-stat-trades')!.hidden = !showsTrades;
    // The cancel goes to the hidden view; a run of the view on show isn't touched.
    (showsTrades ? historical : trades).cancel();
    if (!showsTrades) historical.render();
  }
  view.addEventListener('change', applyView);

  return {
    open() {
      // A date that is already filled in stays; an empty one becomes the date on which the current
      // Globex bounds start.
      date.value ||= sessionClock(globexBounds(Date.now()).start).date;
      applyView();
    },
  };
}
