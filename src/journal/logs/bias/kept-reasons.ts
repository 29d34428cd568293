import type { TradeReasonSnapshot } from '../../reasons/types';
import { packReasons, unpack } from '../packed-reasons';

/** Reads reasons that were kept. */
export type ReadKeptReasons = () => Promise<readonly TradeReasonSnapshot[]>;

/** Reasons of biases that followed each other: as lists until there are enough of them, then as one text. */
interface Page {
  lists: (readonly TradeReasonSnapshot[])[];
  packed?: string;
}

const pageLength = 8;

async function pack(page: Page): Promise<void> {
  page.packed = await packReasons(page.lists);
  page.lists = [];
}

/**
 * Keeps the reasons of one unit's biases. From one bias to the next most of them repeat, so they are packed together:
 * that takes a tenth of their room.
 */
export function createReasonKeeper(): (reasons: readonly TradeReasonSnapshot[]) => ReadKeptReasons {
  let newest: Page = { lists: [] };
  return reasons => {
    const page = newest;
    const index = page.lists.push(reasons) - 1;
    if (page.lists.length === pageLength) {
      newest = { lists: [] };
      void pack(page);
    }
    return async () => {
      const lists = page.packed === undefined ? page.lists : await unpack(page.packed);
      return (lists as Page['lists'])[index];
    };
  };
}
