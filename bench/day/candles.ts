import type { Page } from 'playwright-core';
import type { BarLength, TapeBar } from '../../desk/market/tape';
import type { Desk } from '../../desk/server';
import { minute } from '../../src/market-time/time/clock';
import { frames } from '../../src/market-time/time/frames';

const mnq = { offset: 0, volume: 'mnq' } as const;

const describe = (bar?: Partial<TapeBar>) =>
  bar ? `${new Date(bar.time!).toISOString()} ${[bar.o, bar.h, bar.l, bar.c, bar.v].join(' ')}` : 'nothing';

/** Compares every closed candle that the desktop holds, and the forming ones, with the tape. */
export async function compareCandles(page: Page, { tape, clock }: Desk) {
  const { units, last } = await page.evaluate(() => ({
    last: panel.market?.last?.time ?? 0,
    units: [...(panel.market?.series ?? [])].map(([key, series]) => ({
      key,
      loadedAt: series.loadedAt ?? 0,
      current: series.current && { time: series.current.time, v: series.current.v ?? 0 },
      // As one text: thousands of records would take seconds to hand over.
      closed: JSON.stringify(
        (series.sessionMinutes ?? series.closed).map(({ time, o, h, l, c, v }) => ({ time, o, h, l, c, v })),
      ),
    })),
  }));
  const now = clock.now();
  const differences: string[] = [];
  let compared = 0;
  for (const { key, minutes } of frames) {
    if (!minutes) continue;
    const unit = units.find(known => known.key === key);
    if (!unit || unit.loadedAt < now - minute) {
      differences.push(`${key}: not read within the last minute`);
      continue;
    }
    const length: BarLength = key === '1d' ? { days: 1 } : { ms: Math.round(minutes * minute) };
    // A trade that came after the clock closed its candle waits for the next refresh.
    const { start } = tape.bounds(length, unit.loadedAt);
    const shown = (JSON.parse(unit.closed) as TapeBar[]).filter(({ time }) => time < start);
    const truth = tape.bars(mnq, length, shown[0]?.time ?? 0, start, Math.max(1, 2 * shown.length));
    const wrong = truth.findIndex((bar, at) => describe(bar) !== describe(shown[at]));
    if (wrong >= 0 || truth.length !== shown.length) {
      const at = wrong >= 0 ? wrong : truth.length;
      differences.push(`${key}: the page has ${describe(shown[at])}, the tape ${describe(truth[at])}`);
    }
    compared += shown.length;
    if (!unit.current || minutes < 1) continue;
    // The trades of the last moment may be in the candle or still on their way.
    const { time, v } = unit.current;
    const { end } = tape.bounds(length, time);
    const volume = (until: number) => tape.bars(mnq, length, time, Math.min(until + 1, end), 1)[0]?.v ?? 0;
    if (v < volume(last) || v > volume(now))
      differences.push(`${key}: the forming candle has a volume of ${v}, the tape ${volume(last)}`);
  }
  return { differences, compared };
}
