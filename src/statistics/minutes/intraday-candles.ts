import { addToBucket, type Bucket } from '../../market-time/minute-file/bucket';
import { intradaySlot, type SessionMinuteVisitor, sessionLength } from './session-minutes';

/** Takes a finished candle; `slot` is its start in minutes since the Globex open. */
export type CandleVisitor = (
  date: string,
  slot: number,
  open: number,
  high: number,
  low: number,
  close: number,
) => void;

/**
 * Builds candles of `width` minutes, one trading date at a time, so that decades need the room of a day. `accepts`
 * chooses the dates.
 */
export function intradayCandles(width: number, accepts: (date: string) => boolean, emit: CandleVisitor) {
  const seen = new Set<string>();
  const candles = new Map<number, Bucket>();
  let current = '';
  let accepted = false;

  function finish(): void {
    for (const [slot, { open, high, low, close }] of candles) emit(current, slot, open, high, low, close);
    candles.clear();
  }

  const add: SessionMinuteVisitor = (date, minute, open, high, low, close, time) => {
    if (date !== current) {
      finish();
      if (seen.has(date)) throw new Error('Trie le fichier par date et heure avant l’analyse en minutes.');
      seen.add(date);
      current = date;
      accepted = accepts(date);
    }
    if (!accepted || minute < 0 || minute >= sessionLength || !(open > 0)) return;
    if (!Number.isFinite(open + high + low + close)) return;
    addToBucket(candles, intradaySlot(minute, width), time, open, high, low, close);
  };

  return { add, /** Hands over the last date's candles. */ finish };
}
