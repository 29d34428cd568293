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
  const { protocol, username, password, searchParams } = new URL(address);
  const hasSecret = [...searchParams.keys()].some(name =>
    /^(auth|key)$|api.?key|token|secret|password/i.test(name),
  );
  return protocol === 'https:' && !username && !password && !hasSecret ? address : undefined;
}
