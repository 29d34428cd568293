/** Two stretches of bytes as one. */
function joinBytes(first: Uint8Array, second: Uint8Array): Uint8Array {
  if (!first.length) return second;
  const joined = new Uint8Array(first.length + second.length);
  joined.set(first);
  joined.set(second, first.length);
  return joined;
}

/** Whether a byte ends a line. */
export const isBreak = (code: number): boolean => code === 10 || code === 13;

/** Text without a line break beyond this length is no table. */
const longestLine = 16_384;

/**
 * Gives the whole lines of a file's pieces. What a piece holds after its last line break waits for the next one. A file
 * without line breaks is refused with the given words.
 */
export function createLineCutter(refusal: string) {
  let rest: Uint8Array = new Uint8Array();
  return {
    take(piece: Uint8Array): Uint8Array[] {
      const end = piece.findLastIndex(isBreak) + 1;
      const first = rest.length && end ? piece.findIndex(isBreak) + 1 : 0;
      const begun = first ? [joinBytes(rest, piece.subarray(0, first))] : [];
      rest = end ? piece.subarray(end) : joinBytes(rest, piece);
      if (rest.length > longestLine) throw new Error(refusal);
      return [...begun, piece.subarray(first, end)];
    },
    /** What is left after the last piece, as a line. */
    lastLine: () => joinBytes(rest, Uint8Array.of(10)),
  };
}

/** The encoding that the first two bytes of a text ask for, when it isn't UTF-8. */
function wideEncoding([first, second]: Uint8Array): string | undefined {
  const mark = first * 256 + second;
  return mark === 0xfffe ? 'utf-16le' : mark === 0xfeff ? 'utf-16be' : undefined;
}

/** Gives the pieces of a text in UTF-8, whichever encoding its first bytes name. */
export function createUtf8Encoder(): (piece: Uint8Array) => Uint8Array {
  const encoder = new TextEncoder();
  let start: Uint8Array | undefined = new Uint8Array();
  let decoder: TextDecoder | undefined;
  return piece => {
    if (start) {
      const begun = joinBytes(start, piece);
      if (begun.length < 2) {
        start = begun;
        return new Uint8Array();
      }
      const encoding = wideEncoding(begun);
      if (encoding) decoder = new TextDecoder(encoding);
      start = undefined;
      piece = begun;
    }
    return decoder ? encoder.encode(decoder.decode(piece, { stream: true })) : piece;
  };
}
