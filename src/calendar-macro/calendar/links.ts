import { parseAddress } from '../../shell/net/parse-address';

/** A web address as the page may open it; undefined for anything else. */
export function webAddress(value: unknown): string | undefined {
  const address = parseAddress(value);
  return address?.protocol === 'https:' || address?.protocol === 'http:' ? address.href : undefined;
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
