import { nextTask } from '../../../shell/next-task';
import { tickLine } from './tick-line';

/** No line of trades is longer: a binary file is given up early. */
const longestLine = 16_384;

async function encodingOf(file: Blob): Promise<string> {
  const [a, b, c, d] = new Uint8Array(await file.slice(0, 4).arrayBuffer());
  if ((a === 0xff && b === 0xfe) || (a && b === 0 && c && d === 0)) return 'utf-16le';
  if ((a === 0xfe && b === 0xff) || (a === 0 && b && c === 0 && d)) return 'utf-16be';
  return 'utf-8';
}

/**
 * Streams the normalised lines of a file to `process`, until that answers false. Gives what stood after the last line
 * break, which has been processed too.
 */
export async function readTickLines(
  file: File,
  signal: AbortSignal | undefined,
  process: (line: string) => unknown,
  report?: (percent: number) => void,
): Promise<string> {
  signal?.throwIfAborted();
  if (!/\.(txt|csv)$/i.test(file.name))
    throw new Error('Extrais les archives ZIP/RAR et sélectionne les fichiers TXT ou CSV.');
  const decoder = new TextDecoder(await encodingOf(file));
  const reader = file.stream().getReader();
  const cancel = () => void reader.cancel().catch(() => {});
  signal?.addEventListener('abort', cancel);
  try {
    let rest = '';
    let read = 0;
    let reported = -1;
    for (;;) {
      const { value, done } = await reader.read();
      signal?.throwIfAborted();
      if (done) break;
      const text = rest + decoder.decode(value, { stream: true });
      const lines = text.split(text.includes('\r') ? /\r\n?|\n/ : '\n');
      rest = lines.pop()!;
      for (const line of lines) if (line && process(tickLine(line)) === false) return '';
      if (rest.length > longestLine) throw new Error('Fichier de ticks non reconnu.');
      read += value.length;
      const percent = Math.floor((read / Math.max(1, file.size)) * 100);
      if (percent === reported) continue;
      reported = percent;
      report?.(percent);
      await nextTask();
    }
    rest = tickLine(rest + decoder.decode());
    if (rest) process(rest);
    return rest;
  } finally {
    signal?.removeEventListener('abort', cancel);
    cancel();
  }
}
