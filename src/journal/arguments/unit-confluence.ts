import { confluenceFrames, frameName, rollingConfluenceFrames, spokenFrame } from '../units';

/** How the bias of a unit goes with those of the next shorter and the next longer one. */
export interface ConfluenceReading {
  /** The units with their directions. */
  key: string;
  text: string;
  /** Absent while fewer than two of the units have a direction. */
  spoken?: string;
}

function neighboursOf(unitKey: string): readonly string[] {
  const fixed = rollingConfluenceFrames[unitKey];
  if (fixed) return fixed;
  const place = confluenceFrames.indexOf(unitKey);
  if (place < 0) return [];
  return [confluenceFrames[place - 1], confluenceFrames[place + 1]].filter(key => key !== undefined);
}

function directionWord(direction: number | undefined): string {
  if (!Number.isFinite(direction)) return 'indisponible';
  return direction! > 0 ? 'haussier' : direction! < 0 ? 'baissier' : 'neutre';
}

function conclusion(direction: number | undefined, neighbours: readonly (number | undefined)[]): string {
  if (!direction) return 'Biais de référence sans direction confirmée';
  if (neighbours.includes(-direction)) return 'Divergence';
  if (neighbours.every(neighbour => neighbour === direction)) return 'Confluence confirmée';
  return neighbours.includes(direction) ? 'Confluence partielle' : 'Confluence non confirmée';
}

/** Compares a unit with its neighbours; a unit that can't be read has no direction. */
export function timeframeConfluence(
  unitKey: string,
  directionFor: (key: string) => number | undefined,
): ConfluenceReading | undefined {
  const neighbours = neighboursOf(unitKey);
  if (!neighbours.length) return undefined;
  const units = [unitKey, ...neighbours].map(key => {
    const direction = directionFor(key);
    return { key, name: frameName(key), direction, word: directionWord(direction) };
  });
  const [own, ...others] = units.map(({ direction }) => direction);
  const known = units.filter(({ direction }) => Number.isFinite(direction));
  const spoken = known.map(({ name, word }) => `${spokenFrame(name)}, biais ${word}`).join('. ');
  return {
    key: units.map(({ key, direction }) => `${key}:${direction}`).join('/'),
    text: [conclusion(own, others), ...units.map(({ name, word }) => `${name} ${word}`)].join(' · '),
    spoken: known.length > 1 ? `${spoken}.` : undefined,
  };
}
