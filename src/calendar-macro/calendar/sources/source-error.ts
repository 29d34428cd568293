import { messageOf } from '../../../shell/net/failures';

/** A failure of a calendar source, in French; `status` is the HTTP status when there was an answer. */
export class CalendarSourceError extends Error {
  constructor(
    message: string,
    readonly status?: number,
  ) {
    super(message);
  }
}

/** What the page says about a failure: errors that the browser words itself are not for the trader. */
export function failureText(error: unknown, otherwise: string): string {
  const isBug = [TypeError, SyntaxError, RangeError].some(kind => error instanceof kind);
  return isBug ? otherwise : messageOf(error, otherwise);
}
