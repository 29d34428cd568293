/** A web address as the page may open it; undefined for anything else. */
export function webAddress(value: unknown): string | undefined {
  if (typeof value !== 'string' || !URL.canParse(value)) return undefined;
  const { protocol, href } = new URL(value);
  return protocol === 'https:' || protocol === 'http:' ? href : undefined;
}

/** The address of a news item when it is safe to open: secure, and without a sign-in or a key in it. */
export function safeNewsLink(value: unknown): string | undefined {
  const address = webAddress(value);
  if (!address) return undefined;
  const url = new URL(address);
  return url.protocol === 'https:' && !url.username && !url.password && !hasSecretQuery(url)
    ? address
    : undefined;
}

/** Whether the query of an address carries a key, a token or a password. */
export function hasSecretQuery({ searchParams }: URL): boolean {
  return [...searchParams.keys()].some(name => /^(auth|key)$|api.?key|token|secret|password/i.test(name));
}
