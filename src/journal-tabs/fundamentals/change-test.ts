/** Makes a test that tells whether any of some values is another one than at its last call. */
export function createChangeTest(): (...values: unknown[]) => boolean {
  let last: unknown[] | undefined;
  return (...values) => {
    if (last && values.every((value, place) => Object.is(value, last![place]))) return false;
    last = values;
    return true;
  };
}
