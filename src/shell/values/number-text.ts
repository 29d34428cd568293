/** A whole number of which the last three digits stand behind a sign: one more sign makes that one a thousands sign. */
const thousands = /^[+-]?[1-9]\d*[.,]\d{3}$/;

/** What a number field reads once a text is typed behind what it shows: a comma counts like a point. */
export function typedNumber(shown: string, text: string): string {
  let read = shown;
  for (const character of text) {
    if (!/[.,]/.test(character)) read += character;
    else if (thousands.test(read)) read = `${read.replace(/[.,]/, '')}.`;
    else if (!/[.,]/.test(read)) read += '.';
  }
  return read;
}

/** What a number field takes of a pasted text; nothing where `21,738` may be one price or another. */
export function pastedNumber(text: string): string {
  // What no number holds, and the full stop of a sentence that ends with a price.
  const plain = text.replace(/[^\d.,e+-]/gi, '').replace(/([.,]\d+)[.,]$/, '$1');
  if (/^[+-]?[1-9]\d{0,2},\d{3}$/.test(plain)) return '';
  const last = Math.max(plain.lastIndexOf('.'), plain.lastIndexOf(','));
  const isDecimal = last >= 0 && plain.indexOf(plain[last]) === last;
  const whole = (isDecimal ? plain.slice(0, last) : plain).replace(/[.,]/g, '');
  return isDecimal ? `${whole}.${plain.slice(last + 1)}` : whole;
}
