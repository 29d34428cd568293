/*
 * Checks with a fixed market and hand-fed times that a 5-second candle stays open for a while
 * after its end when the clock readings show a lag.
 */
import { expect, test } from 'vitest';
import { silentAlerts } from '../../feeds/alert-sink';
import { createLiveState } from '../../feeds/market-state';
import { createCountdowns } from '../timers/countdowns';

test('a second candle waits for trades that come late, then closes without them', () => {
  const market = Object.assign(createLiveState('zirivez'), {
    feedReady: true,
    clockReadings: { second: 0, leads: Array(5).fill(-3000) },
  });
  const series = market.series.get('5s')!;
  series.current = { time: 0, endTime: 5000, o: 1, h: 1, l: 1, c: 1, v: 1 };
  const { renderCountdowns } = createCountdowns({
    market: () => market,
    chartUnit: () => '5s',
    alerts: () => silentAlerts,
    rows: [],
    openTrade: () => undefined,
  });
  // The candle ends at 5000, so 3999 ms later it is still open and one millisecond more closes it.
  renderCountdowns(8999);
  expect(series.closed).toHaveLength(0);
  renderCountdowns(9000);
  expect(series.closed).toHaveLength(1);
});
