/*
 * Runs one composite rule and one chosen unit signal through the real alert log, from bars to
 * banner. wireConditions has to follow wireAlerts, which provides the log and the selection. A
 * first observation sees closes of 9, below the threshold of 10; bars closing at 11 are then added
 * and a second one logs both alerts. A last bar at 9 ends the rule.
 */
import { expect, test, vi } from 'vitest';
import type { MarketState } from '../../feeds/types';
import { $ } from '../../shell/lookup';
import { createSettings } from '../../shell/settings';
import { createMemoryArea } from '../../shell/storage/memory-area.fixture';
import alerts from '../../tables-alerts/alerts/dom.html?raw';
import conditions from '../../tables-alerts/conditions/dom.html?raw';
import type { Panel } from '../panel';
import { wireAlerts } from './wire-alerts';
import { wireConditions } from './wire-conditions';

const above = (frame: string) => ({ join: 'and', type: 'price-level', frame, threshold: 10, direction: 1 });
/**
 * Three units are named and 5m is among them repeatedly, as is the price level, so the logged
 * frames and indicators show that duplicates are dropped.
 */
const rule = {
  id: 'a',
  name: 'Au-dessus',
  mode: 'both',
  enabled: true,
  conditions: [
    above('5m'),
    above('1h'),
    above('5m'),
    { join: 'and', type: 'bar-range', frame: '5m', threshold: 0 },
  ],
};

test('a rule and a signal that turn true are logged with all that the log filters by', async () => {
  document.body.innerHTML = (alerts + conditions).replaceAll(/<\/?template[^>]*>/g, '');
  const local = createMemoryArea({
    zirivezCompositeAlerts: [rule],
    alertSelection: { '5 min': { 'unit:candlestick:long-legged-doji': true } },
  });
  const panel = { mode: {}, local, settings: createSettings(local) } as unknown as Panel;
  wireAlerts(panel);
  wireConditions(panel);
  await panel.settings.restore();
  // The rules arrive after the restore has finished; observing earlier would find none.
  await vi.waitFor(() => expect(panel.compositeAlerts!.ruleIds().size).toBe(1));

  // Open equals close with 5 points on either side: at 11 the bar runs from 6 to 16, the
  // long-legged doji. The 1h bars have the same shape, but that signal is chosen for 5 min alone.
  const bar = (time: number, c: number) => ({ time, o: c, h: c + 5, l: c - 5, c });
  const series = new Map(['5m', '1h'].map(key => [key, { closed: [bar(0, 9)], revision: 0 }]));
  const contract = { name: 'MNQH6', tickSize: 0.25 };
  const market = { series, contract } as unknown as MarketState;
  panel.alerts.observeRules(market, 1);
  for (const unit of series.values()) {
    unit.closed.push(bar(300_000, 11));
    unit.revision++;
  }
  panel.alerts.observeRules(market, 2);
  panel.alertLog!.flushAlertLog();

  const { entries, pinned } = panel.alertLog!.shownAlerts();
  // The rules are observed before the units, so the entry recorded last comes first.
  expect(entries).toMatchObject([
    {
      scope: '5 min',
      name: 'Doji à longues jambes',
      value: 'Clôture 11,00 · Doji à longues jambes',
      indicator: 'candlesticks',
      direction: 'neutral',
    },
    {
      scope: 'Personnalisée',
      name: 'Au-dessus',
      value: 'Conditions remplies',
      direction: 'bull',
      frames: ['5 min', '1 h'],
      indicators: ['levels', 'volatility'],
    },
  ]);
  expect(pinned).toEqual([entries[1]]);
  expect($('signal-flash')!.hidden).toBe(false);

  // A late trade, dated before the alert, closes the bar that ends it.
  series.get('5m')!.closed.push(bar(600_000, 9));
  // Time 1 lies before the alert's time 2, so the end is raised to 2.
  panel.alerts.observeRules(market, 1);
  expect(pinned[0].endTime).toBe(2);
});
