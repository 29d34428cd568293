/** The oldest IBKR relay versions that serve what the workstation asks for. */
export const relayVersions = {
  /** The version that the trader's relay is brought to. */
  current: '2.20.574',
  /** Read-only charts of micro futures, and of the nano future. */
  micro: '2.20.454',
  nano: '2.20.563',
  /** Replays, and the one still accepted beside a running older replay relay. */
  replay: '2.20.464',
  replayFallback: '2.20.463',
  /** Adding a contract to a protected position. */
  protectedAdd: '2.20.533',
  /** History pages that name the contract while they are pending. */
  boundPages: '2.20.451',
} as const;

/** Above 0 when the first version is the newer one, below 0 when it is the older one. */
export function compareVersions(first: string, second: string): number {
  const [a, b] = [first, second].map(version => version.split('.').map(Number));
  for (let place = 0; place < Math.max(a.length, b.length); place++) {
    const difference = (a[place] ?? 0) - (b[place] ?? 0);
    if (difference) return difference;
  }
  return 0;
}

/** A version as the relays write it: three whole numbers joined by dots; anything else counts as none. */
export function relayVersionText(version: unknown): string | undefined {
  return typeof version === 'string' && /^\d+\.\d+\.\d+$/.test(version) ? version : undefined;
}

/** Whether a relay is older than a version; one that tells none never counts as older. */
export function ibkrRelayOutdated(version: unknown, target: string = relayVersions.current): boolean {
  const known = relayVersionText(version);
  return known !== undefined && compareVersions(known, target) < 0;
}
