/** The most bars of a unit that are kept from the trader's files, and studied for an idea. */
export const ideaArchiveLimit = 12_000;
