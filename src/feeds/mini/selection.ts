import type { StorageArea, StorageChanges } from '../../shell/host';
import { chartFeedNames } from '../feed-names';
import type { MarketStore } from '../live-market';
import { ibkrMicroChartAsset } from '../relays/ibkr-contracts';
import { ibkrEquityAsset } from '../relays/ibkr-equities';
import type { FeedKey } from '../types';
import { type MiniSeed, type MiniSelection, miniSeed } from './selected-history';
import type { MiniChartReading } from './types';

const miniSelectionKey = 'mainChartMiniSelection';

/** A contract on a feed. */
export interface ChartChoice {
  id: string;
  provider: FeedKey;
}

/** A choice as it is told to the other windows. */
interface StoredChoice extends ChartChoice {
  at: number;
  seed?: MiniSeed;
}

/** What the choice of a card needs. */
export interface MiniSelectionContext {
  state: MarketStore;
  storage: Pick<StorageArea, 'set'>;
  /** IBKR's stocks and futures can be charted in this window. */
  useIB: boolean;
  /** The MNQ chart that the trader last left. */
  lastMnq(): ChartChoice | undefined;
  readCard(symbol: string): MiniChartReading | undefined;
  /** Asks the trader first where leaving the contract ends the watch over a position. */
  mayLeave(): Promise<boolean>;
  /** Switches the chart without storing the choice. */
  selectMainContract(choice: ChartChoice, selection?: MiniSelection): Promise<void>;
  requestChart(): void;
}

/** Whether a contract id stands for MNQ. */
export const miniMnqSelection = (id: string): boolean => /^(MNQ|CON\.F\.US\.MNQ\.[HMUZ]\d{1,4})$/.test(id);

/** A contract's name without its month and year. */
export const contractRoot = (name: string): string => name.replace(/[FGHJKMNQUVXZ]\d{1,4}$/, '');

function choiceFor(symbol: string, { state, useIB, lastMnq }: MiniSelectionContext): ChartChoice | undefined {
  const provider = state.selectedChartFeed;
  if (symbol === 'MNQ') return lastMnq() ?? { id: 'MNQ', provider };
  const listed = state.contracts.find(
    ({ name, activeContract }) => activeContract && name !== symbol && contractRoot(name) === symbol,
  );
  if (listed && provider === 'zirivez') return { id: listed.id, provider };
  const asset = ibkrEquityAsset(`IBKR.STK.${symbol}`) ?? ibkrMicroChartAsset(`IBKR.FUT.${symbol}`);
  return asset && useIB ? { id: asset.id, provider: 'ibkr' } : undefined;
}

/** Brings the symbol of a card onto the main chart of this window and of the others. */
export function createMiniSelection(context: MiniSelectionContext) {
  const { state } = context;
  let lastMiniSelectionAt = 0;

  const isShown = ({ id, provider }: ChartChoice) =>
    state.market?.feedProvider === provider &&
    [state.market.contract?.id, state.preferredContract].includes(id);

  /** Only the instruments that IBKR alone charts take candles from their card. */
  function selectionOf(id: string, seed?: MiniSeed): MiniSelection | undefined {
    const symbol = ibkrEquityAsset(id)?.name ?? ibkrMicroChartAsset(id)?.microRoot;
    return symbol ? { symbol, seed, readCandles: () => context.readCard(symbol) } : undefined;
  }

  function canShow({ id, provider }: ChartChoice): boolean {
    if (typeof id !== 'string' || !Object.hasOwn(chartFeedNames, provider)) return false;
    if (selectionOf(id)) return provider === 'ibkr';
    const isListed = provider === state.selectedChartFeed && state.contracts.some(one => one.id === id);
    return miniMnqSelection(id) || isListed;
  }

  return {
    /** Gives what the trader must be told. */
    async selectMiniChartSymbol(symbol: string): Promise<string | undefined> {
      const choice = choiceFor(symbol, context);
      if (!choice) return `${symbol} · aucune échéance offerte dans le sélecteur du graphique principal.`;
      if (!isShown(choice) && !(await context.mayLeave())) return undefined;
      const { id, provider } = choice;
      const seed = miniSeed(context.readCard(symbol), symbol, Date.now());
      const selection = selectionOf(id, seed);
      lastMiniSelectionAt = Math.max(Date.now(), lastMiniSelectionAt + 0.001);
      const told: StoredChoice = { at: lastMiniSelectionAt, id, provider, ...(seed && { seed }) };
      const isStored = context.storage
        .set({ symbol: id, chartDataFeed: provider, [miniSelectionKey]: told })
        .then(
          () => true,
          () => false,
        );
      if (!isShown(choice)) await context.selectMainContract(choice, selection);
      else if (selection) {
        state.market!.miniSelection = selection;
        context.requestChart();
      }
      if (await isStored) return undefined;
      return `${symbol} est sélectionné dans cette fenêtre. La synchronisation des autres fenêtres a échoué.`;
    },

    /** Follows a choice that another window has stored, once. */
    async receiveMiniSelection(changes: StorageChanges): Promise<void> {
      const choice = changes[miniSelectionKey]?.newValue as StoredChoice | undefined;
      if (typeof choice?.at !== 'number' || !(choice.at > lastMiniSelectionAt)) return;
      lastMiniSelectionAt = choice.at;
      if (state.replayMarket || !canShow(choice) || isShown(choice)) return;
      if ((await context.mayLeave()) && choice.at === lastMiniSelectionAt)
        await context.selectMainContract(choice, selectionOf(choice.id, choice.seed));
    },
  };
}
