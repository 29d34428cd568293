/** The French text of a failure. What the browser itself says is in another language: `otherwise` takes its place. */
export function failureText(error: unknown, otherwise: string): string {
  const own = error instanceof Error && error.constructor === Error;
  return (own && error.message) || otherwise;
}
