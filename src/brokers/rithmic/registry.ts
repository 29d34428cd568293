import type { StorageArea } from '../../shell/host';
import { createSharedValue } from '../../shell/shared-value';
import { fieldsOf } from '../../shell/values/records';
import { firstRithmicPort, isRithmicPort } from './relay';

const registryKey = 'rithmicRelays';
const legacyKey = 'rithmicRelayCode';

/** How a relay is reached. */
export interface RelayAccess {
  port: number;
  code: string;
}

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
 * a position can stand there.
 */
export function createRelayRegistry(session: StorageArea) {
  const shared = createSharedValue(session, registryKey, parseRegistry, () => {});
  let legacy: readonly RelayAccess[] = [];
  /** The relays of this window when it last told of them. */
  let told = new Map<number, string>();

  return {
    async load() {
      legacy = accesses([{ port: firstRithmicPort, code: (await session.get(legacyKey))[legacyKey] }]);
      await shared.load();
      const { connections = legacy, selected } = shared.value;
      return { connections, selected };
    },
    /** Tells what has changed among the relays of this window, and leaves those of others. */
    remember(relays: Iterable<RelayAccess>, selected: number | undefined): void {
      const linked = new Map(Array.from(relays, ({ port, code }) => [port, code]));
      const left = [...told.keys()].filter(port => !linked.has(port));
      const news = [...linked].filter(([port, code]) => told.get(port) !== code);
      told = linked;
      void shared.change(({ connections = legacy }) => {
        const known = new Map(connections.map(({ port, code }) => [port, code]));
        for (const port of left) known.delete(port);
        for (const [port, code] of news) known.set(port, code);
        return { connections: Array.from(known, ([port, code]) => ({ port, code })), selected };
      });
    },
  };
}
