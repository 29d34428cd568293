/** Signs and abbreviations of the screen that a voice would spell out or swallow, with what it should say. */
const readings: readonly (readonly [written: RegExp, said: string])[] = [
  [/ · /g, '. '],
  // A title that the next sentence begins with.
  [/(?<=^|\. )([^.]+)\. (?=\1 )/g, ''],
  // Thousands stand apart on the screen; a voice may take them for two numbers.
  [/(?<=\d)[\u00a0\u202f](?=\d{3}(?!\d))/g, ''],
  [/(?<=\d)\.(?=\d)/g, ','],
  [/(?<=\d),0+(?!\d)/g, ''],
  [/(?<=^|[\s(])[-−](?=\d)/g, 'moins '],
  [/(?<=^|[\s(])\+(?=\d)/g, 'plus '],
  [/×/g, ' fois'],
  [/ < /g, ' sous '],
  [/ \/ /g, ', '],
  [/(?<=\b(?:SMA|EMA) \d+)\/(?=\d)/g, ' et '],
  [/(?<=\p{L}{2})\/(?=\p{L}{2})/gu, ' et '],
  [/(?<=(?<![\d,])[01] [^\d.,;|]*)\(s\)/g, ''],
  [/\(s\)/g, 's'],
  // The file that a figure comes from.
  [/, [^,()]+\.(csv|txt|zip|gz)(?=\))/gi, ''],
  [/\bpts?\b/g, 'points'],
  [/(?<=\b\d+)m\b/g, ' min'],
  [/\b1(?:d| ?[jJ])\b/g, '1 jour'],
  [/(?<=\d) ?[jJ]\b/g, ' jours'],
  [/\b1 min\b/g, '1 minute'],
  [/\bmin\b/g, 'minutes'],
  [/\b1 h\b(?! \d)/g, '1 heure'],
  [/(?<=\d) h\b(?! \d)/g, ' heures'],
  [/(?<! en) continu\b/g, ' en continu'],
  [/\bUSD\b/g, 'dollars US'],
  [/\bLONG\b/g, 'Long'],
  [/\bSHORT\b/g, 'Short'],
];

/** A text as a voice reads it best; what is said stays the same. */
export function spokenText(text: string): string {
  return readings.reduce((said, [written, word]) => said.replace(written, word), text);
}
