/** Finds an element of the view by its name, within its own host: the page may hold another view. */
export type ViewPart = <Kind extends HTMLElement = HTMLElement>(name: string) => Kind;

/** Makes the lookup of one host; each element is searched for once. */
export function createViewPart(host: HTMLElement): ViewPart {
  const known = new Map<string, HTMLElement>();
  return <Kind extends HTMLElement>(name: string) => {
    let found = known.get(name);
    if (!found) {
      found = host.querySelector<HTMLElement>(`[data-ndx="${name}"]`)!;
      known.set(name, found);
    }
    return found as Kind;
  };
}
