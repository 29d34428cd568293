/** Knows which parts of the page are on the screen or close to it: what nobody sees needs no drawing. */
export interface Sight {
  follow(element: Element): void;
  sees(element: Element): boolean;
}

/** Follows parts of the page; `entered` runs when one of them comes into sight. */
export function createSight(entered: () => void): Sight {
  const seen = new Set<Element>();
  const observer = new IntersectionObserver(
    entries => {
      for (const { target, isIntersecting } of entries)
        if (isIntersecting) seen.add(target);
        else seen.delete(target);
      if (entries.some(({ isIntersecting }) => isIntersecting)) entered();
    },
    { rootMargin: '150px' },
  );
  return {
    follow: element => observer.observe(element),
    // Only this window is watched: what has moved into another one counts as seen.
    sees: element => seen.has(element) || element.ownerDocument !== document,
  };
}
