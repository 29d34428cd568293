const sentenceEnd = /[.!?…]$/;
const pause = /[,;:]$/;

/** How many of the words, with a blank between them, a piece holds; a longer word stands alone. */
function fitting(words: readonly string[], maximum: number): number {
  let length = -1;
  const tooMany = words.findIndex(word => (length += 1 + word.length) > maximum);
  return tooMany < 0 ? words.length : Math.max(1, tooMany);
}

/**
 * Cuts a text between words into pieces that a speech engine takes. The voice rests after each: where a piece holds a
 * whole sentence, or at least a comma, it ends there.
 */
export function splitSpeechText(text: string, maximum = 220): string[] {
  const words = text.split(/\s+/).filter(Boolean);
  const pieces: string[] = [];
  while (words.length) {
    const count = fitting(words, maximum);
    const upTo = (end: RegExp) => words.slice(0, count).findLastIndex(word => end.test(word)) + 1;
    const isLast = count === words.length;
    pieces.push(words.splice(0, isLast ? count : upTo(sentenceEnd) || upTo(pause) || count).join(' '));
  }
  return pieces;
}
