/** What the page guards of live positions, and the question before a replay ends that watch. */
export interface LiveWatch {
  unwatched(): readonly string[];
  ask(): Promise<boolean>;
}

/** A load takes minutes and asks before and after: only what has come up since is asked again. */
export function createStartConsent({ unwatched, ask }: LiveWatch) {
  let agreed: readonly string[] = [];
  return {
    async mayStart(): Promise<boolean> {
      const lines = unwatched();
      if (lines.every(line => agreed.includes(line))) return true;
      const yes = await ask();
      agreed = yes ? lines : [];
      return yes;
    },
    /** The next replay asks anew. */
    forget(): void {
      agreed = [];
    },
  };
}
