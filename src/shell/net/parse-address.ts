/** The address that a text stands for, or nothing. `URL.canParse` is newer than the oldest browser of the manifest. */
export function parseAddress(value: unknown, base?: string): URL | undefined {
  if (typeof value !== 'string') return undefined;
  try {
    return new URL(value, base);
  } catch {
    return undefined;
  }
}

/** A link from outside that may be shown: encrypted, and without a login in it. */
export function safeLink(value: unknown): string | undefined {
  const address = parseAddress(value);
  return address?.protocol === 'https:' && !address.username && !address.password ? address.href : undefined;
}
