/** How many ms an answer asks to wait, told in seconds or as a date; nothing when it doesn't say. */
export function retryAfter(headers: Headers, now = Date.now()): number | undefined {
  const text = headers.get('retry-after')?.trim();
  if (!text) return undefined;
  const wait = Number.isNaN(Number(text)) ? Date.parse(text) - now : Number(text) * 1000;
  return Number.isFinite(wait) ? Math.max(0, wait) : undefined;
}
