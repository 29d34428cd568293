import { withLock } from '../../../shell/locks';
import { after } from '../../../shell/worker-clock';
import { isUnseen } from '../account/open-now';
import type { Core } from '../account/state';

const lookEvery = 250;
/** The accounts on which this page keeps other windows back. */
const holders = new WeakSet<Core>();

const nameOf = ({ accountId }: Core) => `zirivez unseen:${accountId}`;

/** Keeps the entries of other windows back until VevozudU's lists show those of this one: no cap would count them. */
export function keepOthersBack(core: Core): void {
  if (holders.has(core)) return;
  holders.add(core);
  async function untilSeen(): Promise<void> {
    while (core.sent.some(order => isUnseen(order))) await new Promise<void>(next => after(lookEvery, next));
    const tags = core.sent.map(({ tag }) => tag);
    core.services.ownOrders.amend(tags, { isSeen: true });
  }
  const release = () => holders.delete(core);
  withLock(nameOf(core), untilSeen, { whenTaken() {} }).then(release, release);
}

/** Why an entry has to wait for the lists. */
export const stillUnseen = 'Vérification d’un ordre récemment envoyé. Réessaie dans quelques secondes.';

/** Fails while an order of another window may count against the caps without showing in the lists. */
export async function requireSeen(core: Core): Promise<void> {
  if (holders.has(core)) return;
  await withLock(nameOf(core), () => {}, {
    whenTaken() {
      throw new Error(stillUnseen);
    },
  });
}
