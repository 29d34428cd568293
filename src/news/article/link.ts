import { safeNewsLink } from '../../calendar-macro/calendar/links';

/** The address of an article when it is safe to open and, where hosts are given, lies at or below one of them. */
export function articleLink(value: unknown, hosts?: readonly string[]): string | undefined {
  const link = safeNewsLink(value);
  if (!link || !hosts) return link;
  const { hostname } = new URL(link);
  return hosts.some(host => hostname === host || hostname.endsWith(`.${host}`)) ? link : undefined;
}
