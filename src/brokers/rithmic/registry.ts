import type { StorageArea } from '../../shell/host';
import { createSharedValue } from '../../shell/shared-value';
import { fieldsOf } from '../../shell/values/records';
import { firstRithmicPort, isRithmicPort, type RelayAccess } from './relay';

const registryKey = 'rithmicRelays';
const legacyKey = 'rithmicRelayCode';

interface Registry {
  /** Absent until a relay has been remembered. */
  connections?: readonly RelayAccess[];
  selected?: number;
}

const accesses = (rows: readonly unknown[]): RelayAccess[] =>
  rows.map(fieldsOf).flatMap(({ port, code }) => {
    return isRithmicPort(port) && typeof code === 'string' ? [{ port, code }] : [];
  });

function parseRegistry(stored: unknown): Registry {
  const { connections, selected } = fieldsOf(stored);
  return {
    connections: Array.isArray(connections) ? accesses(connections) : undefined,
    selected: isRithmicPort(selected) ? selected : undefined,
  };
}

/**
 * The relays that this browser session knows, from all windows. One that doesn't answer stays until the trader leaves it:
 * a position can stand there. `changed` hears of every change, whichever window makes it.
 */
export function createRelayRegistry(session: StorageArea, changed: () => void) {
  const shared = createSharedValue(session, registryKey, parseRegistry, changed);
  let legacy: readonly RelayAccess[] = [];

  function change(update: (codes: Map<number, string>) => void, selected = shared.value.selected): void {
    void shared.change(({ connections = legacy }) => {
      const codes = new Map(connections.map(({ port, code }) => [port, code]));
      update(codes);
      return { connections: Array.from(codes, ([port, code]) => ({ port, code })), selected };
    });
  }

  return {
    async load(): Promise<void> {
      legacy = accesses([{ port: firstRithmicPort, code: (await session.get(legacyKey))[legacyKey] }]);
      await shared.load();
    },
    connections: () => shared.value.connections ?? legacy,
    /** The port that was last selected in any window. */
    selected: () => shared.value.selected,
    codeOf: (port: number) => (shared.value.connections ?? legacy).find(row => row.port === port)?.code,
    link: ({ port, code }: RelayAccess) => change(codes => codes.set(port, code), port),
    leave: (port: number) => change(codes => codes.delete(port)),
    select: (port: number) => change(() => {}, port),
  };
}
