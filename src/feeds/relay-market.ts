import { isCancelled } from '../shell/net/failures';
import { after } from '../shell/worker-clock';
import { availableContracts, nasdaqIndexChoices, selectContract } from './contracts/contract-choice';
import { externalFeedContracts } from './contracts/relay-contracts';
import { chartFeedNames } from './feed-names';
import type { MarketStore } from './live-market';
import type { Contract, FeedKey, LiveMarketState } from './types';

/** A chart feed that reaches the page through a relay on the trader's computer. */
export interface RelayFeed {
  /** The contract of a choice that needs no catalogue; the choice may be an expiry. */
  knownContract?(preference: string): Contract | undefined;
  /** Starts the relay where it can be started from here. */
  connect?(): Promise<void>;
  /** The futures that the relay offers. */
  contracts(signal: AbortSignal): Promise<{ symbol?: string }[]>;
  /** Opens the chart feed of the state's contract. */
  start(state: LiveMarketState): void;
}

/** What loading a relay's market needs from the live market. */
export interface RelayMarketContext {
  state: MarketStore;
  status(message: string, tone?: 'warn'): void;
  requestPanel(): void;
  requestChart(): void;
  renderContractPicker?(id?: string): void;
  /** Makes the chosen contract the one of the state; false when the state was replaced meanwhile. */
  prepare(state: LiveMarketState, contract: Contract): Promise<boolean>;
  /** The expiry of an open position, when it isn't the chosen contract. */
  heldContract(chosen: Contract | undefined): Contract | undefined;
  reload(): Promise<void>;
}

/** A relay's list as of now: in a window that stays open it may be of an earlier expiry's time. */
const renewed = (contracts: readonly Contract[]) =>
  externalFeedContracts(contracts.map(({ name }) => ({ symbol: name })));

/** The contract that the trader's choice means by now. */
export const meantContract = (
  relay: RelayFeed,
  { contracts, preferredContract }: MarketStore,
): Contract | undefined =>
  relay.knownContract?.(preferredContract) ?? selectContract(renewed(contracts), preferredContract);

const noContractWait = 5000;
const failureWait = 15_000;
const waitingForIbkr = 'IBKR · En attente des échéances NQ ou MNQ dans TWS.';
const waitingForRithmic = 'Connecte le relais et choisis une échéance NQ ou MNQ.';

/** Loads the market of a relay feed into a new state, and again later while it can't be had. Never fails. */
export async function loadRelayMarket(
  context: RelayMarketContext,
  relay: RelayFeed,
  state: LiveMarketState,
): Promise<void> {
  const { state: store } = context;
  const provider = state.feedProvider as Exclude<FeedKey, 'zirivez'>;
  const preference = store.preferredContract;
  const isLive = () => store.market === state;

  const retryIn = (wait: number) => {
    state.retryTimer = after(wait, () => {
      if (isLive()) void context.reload();
    });
  };

  /** Gives the reason when the relay could not be started. */
  async function connect(): Promise<string | undefined> {
    if (!relay.connect || store.replayMarket) return undefined;
    state.feedMessage = 'Connexion automatique au relais IBKR et à TWS…';
    context.requestChart();
    try {
      await relay.connect();
      return undefined;
    } catch (error) {
      if (isLive()) state.feedAction = 'connect';
      return error instanceof Error ? error.message : undefined;
    }
  }

  function waitForContract(reason: string | undefined): void {
    const index = nasdaqIndexChoices.find(({ id }) => id === preference);
    context.status(
      index
        ? `Aucune échéance active ${index.name} disponible sur ${chartFeedNames[provider]}.`
        : 'Aucun contrat disponible.',
      'warn',
    );
    state.feedMessage = provider === 'ibkr' ? (reason ?? waitingForIbkr) : waitingForRithmic;
    state.feedAction = 'connect';
    context.requestChart();
    context.requestPanel();
    retryIn(noContractWait);
  }

  try {
    const known = relay.knownContract?.(preference);
    let reason: string | undefined;
    if (!known && store.contracts.length) store.contracts = renewed(store.contracts);
    else if (!known) {
      reason = await connect();
      if (!isLive()) return;
      const rows = await relay.contracts(state.abort.signal);
      if (!isLive()) return;
      store.contracts = externalFeedContracts(rows);
    }
    const isExpiry = nasdaqIndexChoices.some(({ symbolId }) => symbolId === known?.symbolId);
    // Without a catalogue, the list must offer the expiry that it shows.
    if (known?.id === preference && isExpiry) store.contracts = [known];
    store.contracts = availableContracts(store.contracts, store.favoriteContracts);
    const chosen = known ?? selectContract(store.contracts, preference);
    const contract = context.heldContract(chosen) ?? chosen;
    if (!store.replayMarket)
      context.renderContractPicker?.(known ? preference : (contract?.id ?? preference));
    if (!contract) waitForContract(reason);
    else if (await context.prepare(state, contract)) relay.start(state);
  } catch (error) {
    if (!isLive() || isCancelled(error)) return;
    context.status('Marché indisponible · nouvelle tentative en cours', 'warn');
    state.feedMessage =
      (error instanceof Error && error.message) ||
      `Chargement ${chartFeedNames[provider]} interrompu. Nouvelle tentative automatique.`;
    if (provider === 'rithmic') state.feedAction = 'connect';
    context.requestChart();
    context.requestPanel();
    retryIn(failureWait);
  }
}
