import { nextTask } from '../../shell/next-task';
import { snapshotJournalTradeReasons } from '../reasons/snapshot';
import type { TradeReasonSnapshot } from '../reasons/types';

const format = 'deflate-raw';

/** Nobody sees the title of a stored picture, nor the millionth of a price. */
function shownPart(name: string, value: unknown): unknown {
  if (name === 'title') return undefined;
  return typeof value === 'number' ? Number(value.toFixed(6)) : value;
}

/** Sends all bytes through a stream. A blob as their source would take many times as long. */
async function convert(
  { writable, readable }: CompressionStream | DecompressionStream,
  bytes: Uint8Array<ArrayBuffer>,
): Promise<Uint8Array> {
  const writer = writable.getWriter();
  const result = new Response(readable).arrayBuffer();
  const [converted] = await Promise.all([result, writer.write(bytes), writer.close()]);
  return new Uint8Array(converted);
}

/**
 * Packs reasons, or lists of them, as a text that the storage takes. They are nearly all that a log weighs, and most of
 * them are never read again.
 */
export async function packReasons(reasons: readonly unknown[]): Promise<string> {
  // The pass that has recorded them doesn't wait for it.
  await nextTask();
  const text = new TextEncoder().encode(JSON.stringify(reasons, shownPart));
  let characters = '';
  for (const byte of await convert(new CompressionStream(format), text))
    characters += String.fromCharCode(byte);
  return btoa(characters);
}

/** What was packed in a text; fails when it is damaged. */
export async function unpack(packed: string): Promise<unknown> {
  const bytes = Uint8Array.from(atob(packed), character => character.charCodeAt(0));
  return JSON.parse(new TextDecoder().decode(await convert(new DecompressionStream(format), bytes)));
}

/** Packed reasons as they were known at their time; none when their text is damaged. */
export async function unpackReasons(packed: string, asOf: number): Promise<readonly TradeReasonSnapshot[]> {
  try {
    return snapshotJournalTradeReasons(await unpack(packed), asOf) ?? [];
  } catch {
    return [];
  }
}
