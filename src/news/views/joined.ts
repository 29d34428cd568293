/** The parts of a line that are there. */
export const joined = (parts: readonly (string | number | false | undefined)[], by = ' · '): string =>
  parts.filter(Boolean).join(by);
