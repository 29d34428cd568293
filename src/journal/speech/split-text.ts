/** Cuts a text between words into pieces that a speech engine takes; a longer word stands alone. */
export function splitSpeechText(text: string, maximum = 220): string[] {
  const pieces: string[] = [];
  for (const word of text.split(/\s+/)) {
    if (!word) continue;
    const last = pieces.length - 1;
    if (last >= 0 && pieces[last].length + 1 + word.length <= maximum) pieces[last] += ` ${word}`;
    else pieces.push(word);
  }
  return pieces;
}
