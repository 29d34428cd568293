const substitutes: Record<string, string> = {
  '−': '-',
  '–': '-',
  '—': '-',
  '∞': 'Illimité',
  '≈': '~',
  '→': '->',
  '↑': 'hausse',
  '↓': 'baisse',
};

/** Characters that the fonts keep in another place. */
const places: Record<string, number> = {
  '…': 133,
  Œ: 140,
  '‘': 145,
  '’': 146,
  '“': 147,
  '”': 148,
  '•': 149,
  œ: 156,
};

function escapeCharacter(character: string): string {
  const code = places[character] ?? character.charCodeAt(0);
  if (code < 32 || code > 255) return '?';
  return code >= 127 || '()\\'.includes(character) ? `\\${code.toString(8).padStart(3, '0')}` : character;
}

/** A text as it stands between the parentheses of a PDF: plain ASCII, whatever the language. */
export function pdfText(value: string | number | null | undefined): string {
  const text = String(value ?? '')
    .replace(/\s+/g, ' ')
    .replace(/[−–—∞≈→↑↓]/g, found => substitutes[found])
    .normalize('NFC');
  return Array.from(text, escapeCharacter).join('');
}

/** Cuts a text to a width. */
export function fitText(value: string, size: number, available: number): string {
  const limit = Math.floor(available / (size * 0.6));
  return value.length <= limit ? value : `${value.slice(0, Math.max(0, limit - 1))}…`;
}

/** Breaks a text into lines of a width; a longer word is cut. */
export function wrap(value: string | number | null | undefined, size: number, available: number): string[] {
  const limit = Math.max(1, Math.floor(available / (size * 0.56)));
  const lines: string[] = [];
  for (const paragraph of String(value ?? '').split('\n')) {
    let line = '';
    const close = () => {
      if (line) lines.push(line);
      line = '';
    };
    for (const word of paragraph.split(/\s+/).filter(Boolean)) {
      if (line && line.length + 1 + word.length > limit) close();
      if (word.length > limit)
        for (let start = 0; start < word.length; start += limit) lines.push(word.slice(start, start + limit));
      else line = line ? `${line} ${word}` : word;
    }
    close();
  }
  return lines;
}
