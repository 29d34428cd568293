/** One record of an FXMacroData answer: nothing about its fields is known before they are read. */
export type AnswerRow = Record<string, unknown>;

/** Whether a value is a record: neither a list nor a plain value. */
export function isRow(value: unknown): value is AnswerRow {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** The list that an answer carries, without what is no record; undefined for an answer without a list. */
export function answerRows(payload: unknown): AnswerRow[] | undefined {
  const data = isRow(payload) && payload.data;
  return Array.isArray(data) ? data.filter(isRow) : undefined;
}

/** Whether a value is a finite number: the service's numbers are never texts. */
export function isNumber(value: unknown): value is number {
  return Number.isFinite(value);
}

/** A text or a number as text; anything else is the empty text. */
export function plainText(value: unknown): string {
  return typeof value === 'string' || isNumber(value) ? String(value) : '';
}

/** A text on one line without blanks around it, cut to a readable length; anything else is the empty text. */
export function cleanText(value: unknown): string {
  return typeof value === 'string' ? value.trim().replace(/\s+/g, ' ').slice(0, 1500) : '';
}

/** The unit of a series: it stands with what the answer says of its values, else beside them, else in the catalogue. */
export function seriesUnit(payload: AnswerRow, catalogue: AnswerRow = {}): string {
  const values = isRow(payload.value_metadata) ? payload.value_metadata : {};
  return cleanText(payload.unit) || cleanText(values.source_unit) || cleanText(catalogue.unit);
}

/** The UTC date of a time, as the service writes dates. */
export function utcDate(time: number): string {
  return new Date(time).toISOString().slice(0, 10);
}

/** Whether a value names a real day as YYYY-MM-DD. */
export function isDate(value: unknown): value is string {
  if (typeof value !== 'string' || !/^\d{4}-\d\d-\d\d$/.test(value)) return false;
  const day = Date.parse(`${value}T00:00:00Z`);
  return Number.isFinite(day) && utcDate(day) === value;
}

/** The time of a value in Unix seconds. */
export function unixTime(value: unknown): number | undefined {
  return isNumber(value) && value > 0 && value < 1e11 ? value * 1000 : undefined;
}

/** The time of a time stamp that names its offset. */
export function stampTime(value: unknown): number | undefined {
  if (typeof value !== 'string' || !/(Z|[+-]\d\d:?\d\d)$/.test(value)) return undefined;
  const time = Date.parse(value.replace(/([+-]\d\d)(\d\d)$/, '$1:$2'));
  return Number.isFinite(time) ? time : undefined;
}

/** A text that may stand in a header or a query: not too long and on one line. */
export function isToken(value: unknown, longest: number): value is string {
  return typeof value === 'string' && value.length <= longest && !/[\r\n\0]/.test(value);
}

/** Whether a value is the name of a data series, as the data catalogue writes them. */
export function isIndicator(value: unknown): value is string {
  return typeof value === 'string' && /^[a-z][a-z0-9_]{0,100}$/.test(value);
}

/** Whether a text is a value with its suffix, such as "-0.2%" or "231K". */
export const isValueText = (value: unknown): value is string =>
  typeof value === 'string' && /^[+-]?(\d+(\.\d*)?|\.\d+)[%KMBT]?$/.test(value);
