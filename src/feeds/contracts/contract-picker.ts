import { $ } from '../../shell/lookup';
import { makeElement } from '../../shell/make-element';
import { paint, paintAttribute } from '../../shell/paint';
import type { MarketStore } from '../live-market';
import type { Contract } from '../types';
import {
  availableContracts,
  contractDisplayName,
  contractFavoriteKey,
  nasdaqIndexChoices,
} from './contract-choice';

/** Instruments of another feed, under their own heading. */
export interface AssetGroup {
  label: string;
  assets: readonly Contract[];
}

/** What the picker needs of the panel. */
export interface ContractPickerContext {
  state: MarketStore & { favoriteContracts: Set<string> };
  /** Instruments that other feeds than the chart's can show. */
  otherAssets(): readonly AssetGroup[];
  selectMainContract(id: string): void;
  saveFavorite(key: string, isFavorite: boolean): void;
}

/** The list of instruments above the chart and the star beside it. */
export interface ContractPicker {
  /** Redraws the list with this instrument chosen: by default the live one, else the preferred one. */
  renderContractPicker(selectedId?: string): void;
  /** No favourite can be marked while the contract is unknown. */
  disableFavorite(): void;
}

/** Connects the picker and the star in the page. */
export function createContractPicker(context: ContractPickerContext): ContractPicker {
  const { state } = context;
  const picker = $<HTMLSelectElement>('symbol')!;
  const star = $<HTMLButtonElement>('contract-favorite')!;
  const isFavorite = (asset: Contract) => state.favoriteContracts.has(contractFavoriteKey(asset));

  /** The instrument of an id, whatever feed it comes from. */
  function assetById(id: string): Contract | undefined {
    const others = context.otherAssets().flatMap(({ assets }) => assets);
    return [...nasdaqIndexChoices, ...others, ...state.contracts].find(asset => asset.id === id);
  }

  /** An index choice stands for the contract that is active for it. */
  function selectedAsset(id: string): Contract | undefined {
    const live = state.market?.contract;
    // A relay feed knows the contract of an index choice without a catalogue.
    const asset = assetById(id) ?? (live?.id === id ? live : undefined);
    const index = nasdaqIndexChoices.find(choice => choice.id === state.preferredContract);
    const isIndex =
      !state.replayMarket && asset?.symbolId !== undefined && asset.symbolId === index?.symbolId;
    return isIndex ? index : asset;
  }

  function option(asset: Contract): HTMLOptionElement {
    const inactive = asset.activeContract === false ? ' (inactif)' : '';
    const choice = new Option(`${isFavorite(asset) ? '★ ' : ''}${asset.name}${inactive}`, asset.id);
    choice.title = asset.description || contractDisplayName(asset) || asset.name;
    return choice;
  }

  function renderContractPicker(selectedId = state.market?.contract?.id ?? state.preferredContract): void {
    const asset = selectedAsset(selectedId);
    const contracts = availableContracts(state.contracts, state.favoriteContracts);
    const choices: HTMLElement[] = [...nasdaqIndexChoices, ...contracts].map(option);
    if (!asset) {
      const empty = new Option('Choisir un actif', '');
      empty.disabled = true;
      choices.unshift(empty);
    }
    for (const { label, assets } of context.otherAssets())
      choices.push(makeElement(document, 'optgroup', { label }, ...assets.map(option)));
    picker.replaceChildren(...choices);
    picker.value = asset?.id ?? '';
    picker.disabled = Boolean(state.replayMarket);
    star.disabled = !asset;
    const isMarked = Boolean(asset && isFavorite(asset));
    paint(star, isMarked ? '★' : '☆', star.className);
    paintAttribute(star, 'aria-pressed', String(isMarked));
  }

  picker.addEventListener('change', () => {
    if (!state.replayMarket && assetById(picker.value)) context.selectMainContract(picker.value);
  });
  star.addEventListener('click', () => {
    const asset = assetById(picker.value);
    if (!asset) return;
    const key = contractFavoriteKey(asset);
    const isMarked = !state.favoriteContracts.delete(key);
    if (isMarked) state.favoriteContracts.add(key);
    renderContractPicker(asset.id);
    context.saveFavorite(key, isMarked);
  });

  return {
    renderContractPicker,
    disableFavorite() {
      star.disabled = true;
    },
  };
}
