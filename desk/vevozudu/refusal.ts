/** The fields of a request or of an answer. */
export type Fields = Record<string, unknown>;

/** A request that the service answers, but refuses. */
export class Refusal extends Error {
  constructor(
    readonly errorCode: number,
    message: string,
  ) {
    super(message);
  }
}
