/** Every row of a CSV text with its fields trimmed, empty rows too, and whether the text ends inside a quote. */
export function readCsv(text: string, separator = ','): { rows: string[][]; unclosed: boolean } {
  const rows: string[][] = [];
  let row: string[] = [];
  let field = '';
  let quoted = false;
  const endField = () => {
    row.push(field.trim());
    field = '';
  };
  for (let index = 0; index < text.length; index++) {
    const char = text[index];
    if (char === '"') {
      if (quoted && text[index + 1] === '"') field += text[++index];
      else quoted = !quoted;
    } else if (quoted) field += char;
    else if (char === separator) endField();
    else if (char === '\n') {
      endField();
      rows.push(row);
      row = [];
    } else field += char;
  }
  endField();
  if (row.some(Boolean)) rows.push(row);
  return { rows, unclosed: quoted };
}

/** The rows of a CSV text that hold something; nothing when a quote stays open. */
export function csvRows(text: string, separator = ','): string[][] | undefined {
  const { rows, unclosed } = readCsv(text, separator);
  return unclosed ? undefined : rows.filter(row => row.some(Boolean));
}
