import { availableContracts } from '../../feeds/contracts/contract-choice';
import type { Contract } from '../../feeds/types';
import { post } from '../../feeds/zirivez/zirivez-rest';

const refreshPause = 5 * 60_000;

/** What the catalogue of the comparisons needs. */
export interface CatalogueNeeds {
  token(): string | undefined;
  /** The contracts that were loaded with VevozudU's market; nothing while another feed is shown. */
  loaded(): readonly Contract[] | undefined;
  favourites(): ReadonlySet<string>;
  changed(): void;
}

/**
 * VevozudU's contracts for the comparisons, the favourites first. They come with its market; `refresh` asks for them
 * anew now and then, for the deliveries that change every month.
 */
export function createComparisonCatalogue({ token, loaded, favourites, changed }: CatalogueNeeds) {
  let contracts: readonly Contract[] | undefined;
  let adopted: readonly Contract[] | undefined;
  /** The last time they were asked for or came, and the token then. */
  let known: { token?: string; at: number } = { at: -Infinity };

  async function load(own: string): Promise<void> {
    const asked = { token: own, at: Date.now() };
    known = asked;
    const reply = await post('/Contract/available', { live: false }, own).catch(() => undefined);
    if (known !== asked || token() !== own || !Array.isArray(reply?.contracts)) return;
    contracts = availableContracts(reply.contracts, favourites());
    changed();
  }

  return function read(refresh: boolean): readonly Contract[] | undefined {
    const own = token();
    if (!own) return undefined;
    const listed = loaded();
    if (listed?.length && listed !== adopted) {
      contracts = adopted = listed;
      known = { token: own, at: Date.now() };
    }
    if (refresh && (known.token !== own || Date.now() - known.at >= refreshPause)) void load(own);
    return contracts;
  };
}
