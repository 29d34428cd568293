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

/** Tells which parts of the page a pass draws. */
export interface Turns {
  /** What is in sight is due in every pass, the rest about every ten seconds: it may be searched or read aloud. */
  isDue(element: Element): boolean;
  /** Makes everything due, as when another market is shown. */
  restart(): void;
}

/** Gives the parts of the page their turns to be drawn; `entered` runs when one of them comes into sight. */
export function createTurns(entered: () => void): Turns {
  const sight = createSight(entered);
  const next = new Map<Element, number>();
  return {
    isDue(element) {
      const time = next.get(element);
      const now = performance.now();
      if (time === undefined) sight.follow(element);
      else if (sight.sees(element)) return true;
      else if (now < time) return false;
      // By chance, or all of them would be due in the same pass for ever.
      next.set(element, now + 5000 + 10_000 * Math.random());
      return true;
    },
    restart() {
      for (const element of next.keys()) next.set(element, 0);
    },
  };
}
