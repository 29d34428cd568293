import type { Play } from './types';

const split = (line: string) => {
  const at = line.indexOf(' ');
  return [Number(line.slice(0, at)), line.slice(at + 1)] as const;
};

/** Drops whatever a breach doesn't need: lines, then waits. Gives the shortest run that still shows it. */
export async function shrink(play: Play, lines: readonly string[], rule: string): Promise<string[]> {
  let shortest = [...lines];
  async function holds(tried: string[]): Promise<boolean> {
    const { breaches } = await play(tried, { until: rule });
    if (!breaches.some(text => text.startsWith(`${rule}:`))) return false;
    shortest = tried;
    return true;
  }
  for (let size = shortest.length >> 1; size >= 1; size = size === 1 ? 0 : size >> 1)
    for (let from = shortest.length - size; from >= 0; from -= size) {
      const [before, gone, after] = [
        shortest.slice(0, from),
        shortest.slice(from, from + size),
        shortest.slice(from + size),
      ];
      if (await holds([...before, ...after])) continue;
      // The time that has passed may matter, not what was done in it.
      const waited = gone.reduce((sum, line) => sum + split(line)[0], 0);
      const [next, ...rest] = after;
      if (next && waited) await holds([...before, `${split(next)[0] + waited} ${split(next)[1]}`, ...rest]);
    }
  for (let index = 0; index < shortest.length; index++)
    for (const wait of [0, 100, 1000, 3000]) {
      const [own, text] = split(shortest[index]);
      if (wait < own && (await holds(shortest.with(index, `${wait} ${text}`)))) break;
    }
  return shortest;
}
