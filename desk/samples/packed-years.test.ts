/*
 * Checks that three sources of the same minutes lead to equal volatility and volume figures: the
 * packed yearly archives, the sample as text, and that text with its lines reversed. The archives
 * give the reference, and both orders of the text must match it.
 */
import { expect, test } from 'vitest';
import { decodeMinuteArchive } from '../../src/statistics/minutes/yearly-archive';
import { choose } from '../../src/statistics/selection/selection.fixture';
import { minuteVolatilityStats } from '../../src/statistics/volatility/candle-volatility';
import { historyVolatility } from '../../src/statistics/volatility/stored-volatility';
import { historicalVolumeStats, historyVolume } from '../../src/statistics/volume/historical-volume';
import { decodeVolumeArchive } from '../../src/statistics/volume/volume-archive';
import { newYorkTime } from '../clock';
import { Tape } from '../market/tape';
import { nqMinutesFile } from './nq-minutes';
import { packYear } from './packed-years';

test('the packed years, the sample and the sample newest first give the same figures over a change of the clocks', async () => {
  const [tape, now] = [new Tape(), newYorkTime('2026-03-11T09:25')];
  const selection = choose('15min', { group: 'slot', start: '2026-03-04' });
  // The flag chooses what is packed: highs and lows with false, volumes with true.
  const [ranges, volumes] = [await packYear(tape, 2026, now, false), await packYear(tape, 2026, now, true)];
  const volatility = await minuteVolatilityStats(selection, visit => decodeMinuteArchive(ranges, visit));
  const volume = await historicalVolumeStats(selection, visit => decodeVolumeArchive(volumes, visit));
  // Five sessions of 23 hours fall in the selection. Each has 1380 minutes, or 92 quarters of an
  // hour.
  expect([volatility.total, volume.minutes]).toEqual([5 * 92, 5 * 1380]);

  // 0.03 years is 11 days, enough to begin before the selection does. The header is split off so
  // that it stays first when the lines are reversed.
  const [head, ...lines] = [...nqMinutesFile(tape, now, 0.03).content()].join('').trim().split('\n');
  for (const order of [lines, [...lines].reverse()]) {
    const record = {
      file: new File([[head, ...order].join('\n')], 'nq.csv'),
      zone: 'NY',
      source: 'nq' as const,
    };
    expect(await historyVolatility(record, selection, () => {})).toEqual(volatility);
    expect(await historyVolume(record, selection, () => {})).toEqual(volume);
  }
});
