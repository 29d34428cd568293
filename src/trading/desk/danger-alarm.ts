/**
 * Rings the dangers to positions. An alert is logged under a market, and the worst ones come when that has gone with the
 * session, or before the first one is there: then they wait for it.
 */
export function createDangerAlarm<Market>(
  shown: () => Market | undefined,
  record: (market: Market, broker: string, text: string) => void,
) {
  let market: Market | undefined;
  const waiting: { text: string; broker: string }[] = [];

  /** To be called every second. */
  function follow(): void {
    market = shown() ?? market;
    if (!market) return;
    for (const { text, broker } of waiting.splice(0)) record(market, broker, text);
  }

  return {
    follow,
    ring(text: string, broker: string): void {
      waiting.push({ text, broker });
      follow();
    },
  };
}
