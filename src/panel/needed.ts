/**
 * A part without which a wire can't work. Ask `panel.mode` first whether this window has it at all: a part that is
 * missing then has failed, or its wire comes later, and whoever needs it must not stay silent.
 */
export function needed<Part>(part: Part | null | undefined, name: string): Part {
  if (part === undefined || part === null) throw new Error(`Missing part: ${name}.`);
  return part;
}
