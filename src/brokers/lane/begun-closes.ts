import type { StorageArea } from '../../shell/host';
import { createSharedValue } from '../../shell/shared-value';
import { fieldsOf } from '../../shell/values/records';

/** A position whose stops are being cancelled ahead of its close. */
export interface BegunClose {
  account: string;
  contract: number | string;
  /** The account and the contract in words. */
  about: string;
  /** 1 for a long position, -1 for a short one. */
  side: number;
}

type Closes = Readonly<Record<string, BegunClose>>;

const nameOf = ({ account, contract }: BegunClose) => `${account}:${contract}`;

/**
 * Tells every window, and the next start, which closes have begun: the window that cancels the stops may end before its
 * close leaves. `follow` hears of those that this one hasn't begun.
 */
export function createBegunCloses(area: StorageArea, key: string, follow: (close: BegunClose) => void) {
  const known = new Set<string>();
  const shared = createSharedValue(area, key, stored => fieldsOf(stored) as Closes, hear);
  function hear(): void {
    for (const [name, close] of Object.entries(shared.value)) {
      if (known.has(name)) continue;
      known.add(name);
      follow(close);
    }
  }
  void shared.load().catch(() => {});
  return {
    begin(close: BegunClose): void {
      known.add(nameOf(close));
      shared.change(all => ({ ...all, [nameOf(close)]: close }));
    },
    /** The position is closed, or has a stop again. */
    end(close: BegunClose): void {
      const name = nameOf(close);
      known.delete(name);
      shared.change(all => {
        const { [name]: over, ...others } = all;
        return over ? others : all;
      });
    },
  };
}

/** The closes that have begun at a broker, in all windows. */
export type BegunCloses = ReturnType<typeof createBegunCloses>;
