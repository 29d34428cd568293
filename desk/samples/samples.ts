import type { ServerResponse } from 'node:http';
import { pipeline } from 'node:stream/promises';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { ServiceWorld } from '../world';
import { candleFiles } from './candle-files';
import { expiryMinuteFiles } from './expiry-minutes';
import { nqMinutesFile, sampleYears } from './nq-minutes';
import { nqTickFiles } from './nq-ticks';

/** A file that `/desk` offers, made from the tape. */
export interface SampleFile {
  /** Has "simule" in it: nobody may take it for the real market. */
  name: string;
  /** What it holds, and where the workstation takes it. */
  about: string;
  /** Pieces that take a few ms each: the hubs go on between them. */
  content(): Iterable<string | Uint8Array>;
}

/** Every sample file. They end before the moment at which the desk started. */
export function sampleFiles({ tape, clock, contracts }: ServiceWorld): SampleFile[] {
  const whole = tape.withoutHoles();
  const { at } = clock.played;
  return [
    nqMinutesFile(whole, at, sampleYears(at, tape.hasScene)),
    nqMinutesFile(whole, at, 18),
    ...expiryMinuteFiles(whole, contracts, at),
    ...candleFiles(whole, at),
    ...nqTickFiles(tape, contracts, at),
  ];
}

/** Sends a sample as a download. */
export async function sendSample({ name, content }: SampleFile, response: ServerResponse): Promise<void> {
  response.writeHead(200, {
    'Content-Type': 'application/octet-stream',
    'Content-Disposition': `attachment; filename="${name}"`,
    'Cache-Control': 'no-store',
  });
  async function* pieces() {
    for (const piece of content()) {
      yield piece;
      await nextTurn();
    }
  }
  await pipeline(pieces, response).catch(error => {
    // The page may close before the end.
    if (error.code !== 'ERR_STREAM_PREMATURE_CLOSE') throw error;
  });
}
