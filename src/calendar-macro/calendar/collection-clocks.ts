/** Bases of a time that tells when an item came here, not when it was published. */
export const collectionClocks: readonly string[] = ['first-seen', 'received', 'observation', 'capture'];
