import { globexSession } from '../market-time/time/clock';
import { pause } from '../shell/abortable';
import { setPricePrecision } from '../shell/formats';
import { guard } from '../shell/guard';
import { isCancelled } from '../shell/net/failures';
import { after } from '../shell/worker-clock';
import {
  availableContracts,
  heldExpiry,
  nasdaqIndexChoices,
  selectContract,
} from './contracts/contract-choice';
import { contractsBody, contractsPath } from './first-market';
import { createHistory, type HistoryContext } from './history';
import { errorStatus } from './history-request';
import {
  catalogueFailure,
  createLiveState,
  InvalidCatalogue,
  type LoadFailure,
  missingContract,
} from './market-state';
import type { MiniSelection } from './mini/selected-history';
import { emptyDepth } from './order-flow/depth-book';
import { createDomSessionVolume, type DomSessionVolume } from './order-flow/dom-session-volume';
import {
  createVolumeCapture,
  type VolumeCaptureContext,
  volumeStorageKey,
} from './order-flow/volume-capture';
import { loadRelayMarket, meantContract, type RelayFeed } from './relay-market';
import { createSubscription, type SubscriptionContext } from './subscription';
import { createTradeRoad, type TradeRoadContext } from './tick-road';
import type { Contract, FeedKey, FeedState, LiveMarketState } from './types';
import { postOrTake } from './zirivez/asked-ahead';

/** What the live market reads and writes of the panel's shared state. */
export interface MarketStore extends FeedState {
  selectedChartFeed: FeedKey;
  preferredContract: string;
  contracts: Contract[];
  readonly favoriteContracts: ReadonlySet<string>;
}

/** What the live market needs. Optional entries are features that may not be built; they are read when called. */
export interface LiveMarketContext
  extends TradeRoadContext,
    VolumeCaptureContext,
    HistoryContext,
    SubscriptionContext {
  state: MarketStore;
  requestChart(): void;
  showActiveContract(contract?: Contract): void;
  /** Redraws the contract picker on this contract or index choice. */
  renderContractPicker?(id?: string): void;
  /** No favourite can be marked while the contract is unknown. */
  disableFavorite?(): void;
  syncFeedControls?(): void;
  renderFeedHealth?(): void;
  /** Returns the chart to its live edge and drops what is being drawn on it. */
  releaseChart?(): void;
  /** Takes the live contract over into the order panels. */
  syncTrading?(): void;
  closeOrderConfirmation?(): void;
  /** The chart goes on to another contract by itself: a click meant for the one before must send nothing there. */
  leaveContract?(): void;
  /** Gives a target plan that was made for the index the contract that is now active. */
  bindTargetPlan?(contract: Contract): void;
  /** The contracts on which the trader's accounts hold positions, as far as that is known. */
  openContracts?(): readonly string[];
  /** Keeps the MNQ chart for the mini charts before another contract takes its place. */
  rememberMiniMnq?(): void;
  /** The feeds that come through a relay on this computer. */
  relays?: Partial<Record<Exclude<FeedKey, 'zirivez'>, RelayFeed>>;
}

/** For how many ms VevozudU's contracts are waited for when they were read before. */
const listPatience = 2000;

/**
 * The live market of the panel: one state at a time, made anew by each load. Whatever ends later than its state has
 * no effect.
 */
export function createLiveMarket(context: LiveMarketContext) {
  const { state: store, storage } = context;
  const volume = createVolumeCapture(context);
  const road = createTradeRoad(context, volume);
  const history = createHistory(context, road);
  const subscribe = createSubscription(context, road, volume);
  /** Session volumes outlive their market, so that a reload goes on counting. */
  const volumeProfiles = new Map<string, DomSessionVolume>();
  const isReplaying = () => Boolean(store.replayMarket);
  const relayOf = (feed: FeedKey) => (feed === 'zirivez' ? undefined : context.relays?.[feed]);
  /** VevozudU's contracts as they were last read. */
  let known: Contract[] | undefined;
  /** The contract to which the trader's own choice in this window led: no open position takes the chart from it. */
  let chosenByHand: { id?: string } | undefined;
  /** The contract that was last shown, and the choice that led to it. */
  let shown: { choice: string; id: string } | undefined;
  /** The trading day for which the contract of the choice was last looked up. */
  let lookedUpFor = 0;

  /** Stops the live market, if any, and saves its volume. */
  function stopMarket(): void {
    guard('order confirmation', () => context.closeOrderConfirmation?.());
    const state = store.market;
    store.market = undefined;
    guard('feed health', () => context.renderFeedHealth?.());
    if (!isReplaying()) guard('chart release', () => context.releaseChart?.());
    guard('trading view', () => context.syncTrading?.());
    if (!state) return;
    state.sessionVolume?.stop();
    clearTimeout(state.volumeSaveTimer);
    void volume.saveMarketVolume(state);
    state.abort.abort();
    clearTimeout(state.depthTimer);
    state.retryTimer?.();
    state.historyTimer?.();
    state.socket?.close();
  }

  /** Replaces the live market by a new one for the chosen feed and contract. Never fails. */
  async function loadMarket(miniSelection?: MiniSelection): Promise<void> {
    stopMarket();
    const feed = store.selectedChartFeed;
    const relay = relayOf(feed);
    if (feed === 'zirivez' ? !store.token : !relay) return showNoMarket();

    const state = createLiveState(feed, miniSelection);
    store.market = state;
    lookedUpFor = globexSession(Date.now()).date;
    if (!isReplaying()) {
      const known = relay?.knownContract?.(store.preferredContract);
      context.showActiveContract(heldContract(known) ?? known);
      context.requestChart();
    }
    context.disableFavorite?.();
    context.status('Connexion au marché…');
    context.requestPanel();
    if (relay)
      return loadRelayMarket({ ...context, prepare, heldContract, reload: loadMarket }, relay, state);

    const { token } = store;
    try {
      await openVevozudu(state);
    } catch (error) {
      if (store.market !== state || isCancelled(error)) return;
      if (errorStatus(error) === 401) context.rejectSession(token!);
      else waitForRetry(state, catalogueFailure(error, state.contract));
    }
  }

  function showNoMarket(): void {
    volumeProfiles.clear();
    store.contracts = [];
    if (!isReplaying()) {
      context.showActiveContract();
      context.renderContractPicker?.();
    }
    context.status('Choisis un flux ou lance un Replay.');
    context.requestPanel();
  }

  function waitForRetry(state: LiveMarketState, { message, retryIn }: LoadFailure): void {
    state.feedMessage = message;
    context.status(message, 'warn');
    context.requestPanel();
    if (!retryIn) return;
    state.retryTimer = after(retryIn, () => {
      if (store.market === state && store.selectedChartFeed === 'zirivez' && store.token) void loadMarket();
    });
  }

  async function askForContracts(signal: AbortSignal): Promise<Contract[]> {
    const { contracts } = await postOrTake(contractsPath, contractsBody, store.token, signal);
    if (!Array.isArray(contracts)) throw new InvalidCatalogue();
    known = contracts;
    return contracts;
  }

  /** Whether the contracts are late or can't be read for now; a refusal of the session fails. */
  function isListMissing(asked: Promise<Contract[]>, signal: AbortSignal): Promise<boolean> {
    const answered = asked.then(
      () => false,
      error => {
        if (isCancelled(error) || [401, 403].includes(errorStatus(error) ?? 0)) throw error;
        return true;
      },
    );
    return Promise.race([answered, pause(listPatience, signal).then(() => true)]);
  }

  /** Goes on asking while an earlier list is in use: the index may have gone on to its next expiry. */
  async function renewContracts(state: LiveMarketState, asked: Promise<Contract[]>): Promise<void> {
    const { signal } = state.abort;
    try {
      const contracts = await asked;
      if (store.market !== state) return;
      const contract = chooseContract(contracts);
      if (contract && contract.id !== state.contract?.id) void loadMarket();
    } catch (error) {
      const { retryIn } = catalogueFailure(error);
      if (!retryIn) return;
      await pause(retryIn, signal);
      return renewContracts(state, askForContracts(signal));
    }
  }

  function chooseContract(contracts: readonly Contract[]): Contract | undefined {
    store.contracts = availableContracts(contracts, store.favoriteContracts);
    const chosen = selectContract(store.contracts, store.preferredContract);
    const contract = heldContract(chosen) ?? chosen;
    if (!isReplaying()) context.renderContractPicker?.(contract?.id ?? store.preferredContract);
    return contract;
  }

  async function openVevozudu(state: LiveMarketState): Promise<void> {
    const { signal } = state.abort;
    const asked = askForContracts(signal);
    // After a renewal of the session the earlier list does: a position without its contract couldn't be closed.
    const isEarlier = known !== undefined && (await isListMissing(asked, signal));
    const contracts = isEarlier ? known! : await asked;
    if (store.market !== state) return;
    const contract = chooseContract(contracts);
    if (isEarlier) renewContracts(state, asked).catch(() => {});
    if (!contract) return waitForRetry(state, missingContract(store.contracts, store.preferredContract));

    if (!(await prepare(state, contract))) return;
    void history.refreshHistory(state);
    try {
      subscribe(state);
    } catch {
      context.status('Flux en direct indisponible · chargement de l’historique', 'warn');
    }
  }

  function heldContract(chosen: Contract | undefined): Contract | undefined {
    // The trader chose what the index meant then, not the expiry to which it has gone on since.
    if (chosenByHand && (chosenByHand.id ?? chosen?.id) === chosen?.id) return undefined;
    const { preferredContract, contracts } = store;
    const open = context.openContracts?.() ?? [];
    const relay = relayOf(store.selectedChartFeed);
    const known = open.flatMap(id => relay?.knownContract?.(id) ?? []);
    // Of several the chart keeps the one that it shows.
    const kept = shown?.choice === preferredContract ? open.filter(id => id === shown!.id) : [];
    return heldExpiry([...contracts, ...known], preferredContract, chosen, kept.length ? kept : open);
  }

  /**
   * Goes back to the expiry of an open position when the chart has gone on to the next one by itself. When a trading day
   * begins, it goes on to the expiry that the trader's choice means from then on.
   */
  function followExpiry(): void {
    const state = store.market;
    if (!state?.contract || isReplaying()) return;
    const today = globexSession(Date.now()).date;
    if (heldContract(state.contract)) void loadMarket();
    else if (today !== lookedUpFor) {
      lookedUpFor = today;
      lookUpAgain(state);
    }
  }

  function lookUpAgain(state: LiveMarketState): void {
    const relay = relayOf(state.feedProvider);
    if (!relay) {
      renewContracts(state, askForContracts(state.abort.signal)).catch(() => {});
      return;
    }
    const meant = meantContract(relay, store);
    const contract = heldContract(meant) ?? meant;
    if (contract && contract.id !== state.contract?.id) void loadMarket();
  }

  /** Makes a contract the one of the state. False when the state was replaced meanwhile. */
  async function prepare(state: LiveMarketState, contract: Contract): Promise<boolean> {
    const before = shown;
    shown = { choice: store.preferredContract, id: contract.id };
    if (chosenByHand) chosenByHand.id ??= contract.id;
    if (before?.choice === shown.choice && before.id !== shown.id)
      guard('armed group', () => context.leaveContract?.());
    state.contract = contract;
    state.depth = emptyDepth();
    if (!isReplaying()) setPricePrecision(contract.tickSize);
    if (nasdaqIndexChoices.some(({ id }) => id === store.preferredContract))
      context.bindTargetPlan?.(contract);
    guard('trading view', () => context.syncTrading?.());
    if (contract.secType !== 'STK') state.sessionVolume = await sessionVolumeOf(state, contract);
    if (store.market !== state) return false;
    if (!isReplaying()) context.showActiveContract(contract);
    return true;
  }

  /** The volume counted so far for this contract: in this window, else as it was last saved. */
  async function sessionVolumeOf(state: LiveMarketState, contract: Contract): Promise<DomSessionVolume> {
    const key = `${state.feedProvider}:${contract.id}`;
    const known = volumeProfiles.get(key);
    if (known) return known;
    const storageKey = volumeStorageKey(contract.id, state.feedProvider);
    const stored = await storage.get(storageKey).catch(() => undefined);
    const profile = createDomSessionVolume(contract.tickSize, stored?.[storageKey]);
    // A load that was replaced meanwhile must not take the place of the profile that is counting.
    if (store.market === state) volumeProfiles.set(key, profile);
    return profile;
  }

  /** Shows another contract on the main chart, from the feed that has it. */
  function selectMainContract(
    id: string,
    miniSelection?: MiniSelection,
    persist = true,
    provider: FeedKey = store.selectedChartFeed,
  ): Promise<void> {
    guard('mini charts', () => context.rememberMiniMnq?.());
    store.preferredContract = id;
    chosenByHand = {};
    shown = undefined;
    const feed = id.startsWith('IBKR.') ? 'ibkr' : provider;
    if (feed !== store.selectedChartFeed) {
      store.selectedChartFeed = feed;
      store.contracts = [];
      context.syncFeedControls?.();
    }
    context.renderContractPicker?.(id);
    // In one write, so that no window sees a pair that never was.
    if (persist) void storage.set({ symbol: id, chartDataFeed: feed }).catch(() => {});
    return loadMarket(miniSelection);
  }

  return {
    ...road,
    ...volume,
    ...history,
    loadMarket,
    stopMarket,
    selectMainContract,
    followExpiry,
  };
}

export type LiveMarket = ReturnType<typeof createLiveMarket>;
