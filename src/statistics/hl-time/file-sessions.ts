/*
 * Turns a file of candles into sessions by passing each parsed candle straight to the session
 * builder.
 */
import { readVolatilityFile } from '../../market-time/minute-file/read';
import { minute } from '../../market-time/time/clock';
import { localMinuteReader } from '../minutes/session-minutes';
import { createHlSessions, type SessionExtremes } from './sessions';

/** Reads a file of minutes, in any order, into sessions. */
export async function fileSessions(
  file: File,
  zone: string,
  report?: (percent: number) => void,
): Promise<SessionExtremes[]> {
  const sessions = createHlSessions();
  const visit = localMinuteReader((date, _minute, open, high, low, close, elapsed, volume) => {
    // Elapsed time is in milliseconds. A stamp of 09:30:20 leaves a remainder and is marked as the
    // candle's own time; one on a full minute counts as minute precision.
    const highPrecision = elapsed % minute ? 'Horodatage OHLC' : 'Minute';
    sessions.add(date, { open, high, low, close, volume, elapsed, highPrecision });
  });
  await readVolatilityFile(file, zone, report, undefined, visit);
  return sessions.list();
}
