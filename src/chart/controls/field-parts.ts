import type { DraftFields } from '../../shell/draft';

type Part = boolean | number | string;

const partOf = ({ type, checked, value, valueAsNumber }: HTMLInputElement): Part => {
  if (type === 'checkbox') return checked;
  return type === 'number' ? valueAsNumber : value;
};

/** Fields of the page as a record with their names: boxes are ticked or not, numbers are numbers. */
export function fieldParts<Parts extends object>(
  fields: Readonly<Record<keyof Parts, HTMLInputElement>>,
): DraftFields<Parts> {
  const entries = Object.entries<HTMLInputElement>(fields);
  return {
    read: () => Object.fromEntries(entries.map(([name, input]) => [name, partOf(input)])) as Parts,
    fill(parts) {
      for (const [name, input] of entries) {
        const part = parts[name as keyof Parts] as Part | undefined;
        if (typeof part === 'boolean') input.checked = part;
        else if (part !== undefined) input.value = String(part);
      }
    },
  };
}
