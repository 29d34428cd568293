/** The parts of a line that have something to say. */
export const sentence = (...parts: (string | false | undefined)[]): string =>
  parts.filter(Boolean).join(' · ');
