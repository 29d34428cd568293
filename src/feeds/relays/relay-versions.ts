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

const numbers = (version: string) => version.split('.').map(Number);

/** A version as the relays write it: three whole numbers joined by dots; anything else counts as none. */
export function relayVersionText(version: unknown): string | undefined {
  return typeof version === 'string' && /^\d+\.\d+\.\d+$/.test(version) ? version : undefined;
}

/** Whether a relay is older than a version; one that tells none never counts as older. */
export function ibkrRelayOutdated(version: unknown, target: string = relayVersions.current): boolean {
  const known = relayVersionText(version);
  if (!known) return false;
  const wanted = numbers(target);
  const found = numbers(known);
  const place = found.findIndex((part, index) => part !== wanted[index]);
  return place >= 0 && found[place] < wanted[place];
}
