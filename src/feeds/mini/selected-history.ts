import { soundPrices } from '../../market-time/candles/bars';
import { frames } from '../../market-time/time/frames';
import type { Bar } from '../../market-time/types';
import { closedIbkrChartBars } from '../relays/ibkr-bars';
import { isIbkrEquity } from '../relays/ibkr-equities';
import type { LiveMarketState } from '../types';
import { isIbkrSource, miniSources } from './labels';
import type { MiniChartReading } from './types';

/** The IBKR candles of a card that had ended when it was clicked. */
export type MiniSeed = Pick<
  MiniChartReading,
  'symbol' | 'contract' | 'minutes' | 'source' | 'hours' | 'bars'
>;

/** The card that asked for a chart. */
export interface MiniSelection {
  /** For a micro future its root. */
  symbol: string;
  seed?: MiniSeed;
  readCandles(): MiniChartReading | undefined;
}

const seedLength = 100;
const unitOf = (minutes?: number) => frames.find(frame => frame.minutes === minutes);
const conversions = new WeakMap<readonly Bar[], { seenAt: number; inputs: unknown[]; closed: Bar[] }>();

function isFromIbkr(
  candles: MiniChartReading | undefined,
  symbol: string,
): candles is MiniChartReading & { bars: Bar[] } {
  const { source, bars } = candles ?? {};
  return candles?.symbol === symbol && isIbkrSource(source) && Array.isArray(bars) && bars.length > 0;
}

/** The last bar of a feed that lags or has stopped may be half a candle, whatever the time is. */
function wholeBars({ bars = [], stale, source }: MiniChartReading): Bar[] {
  return stale || source === miniSources.ibkrDelayed ? bars.slice(0, -1) : bars;
}

/** The seed of a card whose candles are IBKR's. */
export function miniSeed(
  candles: MiniChartReading | undefined,
  symbol: string,
  now: number,
): MiniSeed | undefined {
  const unit = unitOf(candles?.minutes);
  if (!unit || !isFromIbkr(candles, symbol)) return undefined;
  const { contract, minutes, source, hours } = candles;
  const hasEnded = (bar: Bar) =>
    closedIbkrChartBars([bar], unit, now, { equity: contract === symbol, extended: hours === 'extended' })
      .length > 0;
  return {
    symbol,
    contract,
    minutes,
    source,
    hours,
    bars: wholeBars(candles).filter(hasEnded).slice(-seedLength),
  };
}

/** The closed IBKR bars that the card of the chart's stock has in a unit. The same list while nothing changed. */
export function selectedMiniHistory(
  state: LiveMarketState | undefined,
  key: string,
  now: number,
): Bar[] | undefined {
  const { miniSelection, contract, regularHours, extendedHours, equityExtendedHours } = state ?? {};
  if (!miniSelection || !isIbkrEquity(contract) || miniSelection.symbol !== contract.name) return undefined;
  const unit = frames.find(frame => frame.key === key);
  if (!unit?.minutes) return undefined;
  const extended = Boolean(equityExtendedHours) && key !== '1d';
  const candles: MiniChartReading | undefined = [miniSelection.readCandles(), miniSelection.seed].find(
    one =>
      isFromIbkr(one, contract.name) &&
      one.minutes === unit.minutes &&
      (one.hours === 'extended') === extended,
  );
  if (!candles?.bars) return undefined;

  const inputs = [key, regularHours, extendedHours, extended];
  const known = conversions.get(candles.bars);
  if (known?.inputs.every((input, index) => input === inputs[index])) return known.closed;
  // A bar that was forming when the list came is not completed by the passing of time.
  const seenAt = known?.seenAt ?? now;
  const sound = wholeBars(candles).filter(bar => Number.isFinite(bar?.time) && soundPrices(bar));
  const closed = closedIbkrChartBars(sound, unit, seenAt, {
    equity: true,
    extended,
    regularHours,
    extendedHours,
  });
  conversions.set(candles.bars, { seenAt, inputs, closed });
  return closed;
}
