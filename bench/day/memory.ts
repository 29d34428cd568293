import { createWriteStream } from 'node:fs';
import { finished } from 'node:stream/promises';
import type { CDPSession } from 'playwright-core';

/** What the page's own thread holds after a forced collection. */
export interface Memory {
  'heap, MB': number;
  nodes: number;
  listeners: number;
}

export async function readMemory(tools: CDPSession): Promise<Memory> {
  // The second one frees what the first has only let go of in the page's document.
  for (const _ of [1, 2]) await tools.send('HeapProfiler.collectGarbage');
  const { usedSize, backingStorageSize } = await tools.send('Runtime.getHeapUsage');
  const { nodes, jsEventListeners } = await tools.send('Memory.getDOMCounters');
  return {
    'heap, MB': Math.round((usedSize + backingStorageSize) / 1e5) / 10,
    nodes,
    listeners: jsEventListeners,
  };
}

/** Writes a heap snapshot, for Chromium's developer tools. */
export async function saveHeap(tools: CDPSession, path: string): Promise<void> {
  const file = createWriteStream(path);
  const write = ({ chunk }: { chunk: string }) => void file.write(chunk);
  tools.on('HeapProfiler.addHeapSnapshotChunk', write);
  await tools.send('HeapProfiler.takeHeapSnapshot');
  tools.off('HeapProfiler.addHeapSnapshotChunk', write);
  await finished(file.end());
}

/** The median of the slopes between any two hours: a list that is long for an hour or two doesn't move it. */
function growth(values: number[]): number {
  const slopes = values.flatMap((a, from) => values.slice(from + 1).map((b, gap) => (b - a) / (gap + 1)));
  return slopes.sort((a, b) => a - b)[slopes.length >> 1] ?? 0;
}

/** Flat is what grows by less than this share of its size in an hour. */
const flat = 0.01;

/** How each figure grew an hour. Bounded lists fill in the first half of the day; what goes on in the second leaks. */
export function judgeMemory(hours: Memory[]) {
  const half = hours.length >> 1;
  return (['heap, MB', 'nodes', 'listeners'] as const).map(figure => {
    const values = hours.map(hour => hour[figure]);
    const [early, late] = [values.slice(0, half + 1), values.slice(half)].map(growth);
    return {
      figure,
      first: values[0],
      last: values.at(-1),
      'an hour, first half': +early.toFixed(2),
      'an hour, second half': +late.toFixed(2),
      flat: late <= flat * values[half],
    };
  });
}
