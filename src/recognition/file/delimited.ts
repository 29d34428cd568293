import { aliases, type FileRecord, longestRecord, type RecordParser } from './record';

const openQuote = 'Champ CSV entre guillemets non terminé.';
const unknownColumns =
  'Colonnes non reconnues : date/heure, open, high, low, close requis, avec ou sans en-tête.';
const priceColumns = ['open', 'high', 'low', 'close', 'volume'];

/** The trimmed values of a line. Between double quotes the delimiter is text, and two quotes stand for one. */
export function fields(line: string, delimiter: string): string[] {
  if (!line.includes('"')) return line.split(delimiter).map(value => value.trim());
  const values = [''];
  let quoted = false;
  for (let at = 0; at < line.length; at++) {
    const character = line[at];
    if (quoted && character === '"' && line[at + 1] === '"') values[values.length - 1] += line[++at];
    else if (character === '"') quoted = !quoted;
    else if (character === delimiter && !quoted) values.push('');
    else values[values.length - 1] += character;
  }
  if (quoted) throw new Error(openQuote);
  return values.map(value => value.trim());
}

function headerOf(values: readonly string[]): string[] | undefined {
  const labels = values.map(value => value.toLowerCase().replace(/^<|>$/g, '').trim());
  return Object.values(aliases).every(names => names.some(name => labels.includes(name)))
    ? labels
    : undefined;
}

/** The columns of a file that begins with a candle. */
function layoutOf([first, second = '']: readonly string[]): string[] {
  const hasStamp = /^(?:\d{4}[-/]?\d\d[-/]?\d\d[ T]|\d{10,13}$)/.test(first);
  const isSplit = /^\d{4}[-/]?\d\d[-/]?\d\d$/.test(first) && /^\d\d?:/.test(second);
  if (!hasStamp && !isSplit) throw new Error(unknownColumns);
  return /^\d\d?:\d\d/.test(second) ? ['date', 'time', ...priceColumns] : ['time', ...priceColumns];
}

/** The delimiter of a file and the names of its columns. */
export interface TableLayout {
  delimiter: string;
  columns: readonly string[];
}

/**
 * Reads lines into records; a blank line and the header give none. The first line fixes delimiter and columns, which
 * `onLayout` hears.
 */
function recordReader(onLayout?: (layout: TableLayout) => void): (line: string) => FileRecord | undefined {
  let delimiter: string | undefined;
  let columns: string[] | undefined;
  return line => {
    if (!line.trim()) return undefined;
    delimiter ??= ['\t', ';'].find(mark => line.includes(mark)) ?? ',';
    const values = fields(line, delimiter);
    if (!columns) {
      const header = headerOf(values);
      columns = header ?? layoutOf(values);
      onLayout?.({ delimiter, columns });
      if (header) return undefined;
    }
    const record: Record<string, string> = {};
    for (let at = 0; at < columns.length; at++) record[columns[at]] = values[at];
    return record;
  };
}

/** Takes delimited text, and tells where a new line may begin. */
export interface TableParser extends RecordParser {
  /** Neither a line nor a value between quotes is open. */
  isBetweenLines(): boolean;
}

/** Cuts delimited text into lines and hands on their records. A line end between quotes is text. */
export function csvParser(
  add: (record: FileRecord) => void,
  onLayout?: (layout: TableLayout) => void,
): TableParser {
  const readLine = recordReader(onLayout);
  let line = '';
  let quoted = false;

  function gather(text: string): void {
    line += text;
    if (line.length > longestRecord) throw new Error(quoted ? openQuote : unknownColumns);
  }

  function endLine(): void {
    const record = readLine(line);
    line = '';
    if (record) add(record);
  }

  return {
    feed(text) {
      let from = 0;
      for (const { 0: mark, index } of text.matchAll(/["\r\n]/g)) {
        gather(text.slice(from, index));
        from = index + 1;
        if (mark === '"') quoted = !quoted;
        if (mark === '"' || quoted) gather(mark);
        else endLine();
      }
      gather(text.slice(from));
    },
    isBetweenLines: () => !line && !quoted,
    finish() {
      if (quoted) throw new Error(openQuote);
      endLine();
    },
  };
}
