import { coverageTime } from '../../../shell/formats';
import { counted } from '../../../shell/french';
import { $ } from '../../../shell/lookup';
import { paintDisabled, paintText } from '../../../shell/paint';
import type { MacroLoadRequest, MacroLoads } from '../series/macro-loads';
import type { FxMacroSource, FxStorageStatus } from '../series/macro-source';
import type { FxCollectionStatus } from '../series/macro-store';

/** What the controls of the catalogue need. */
export interface CatalogueParts {
  source: FxMacroSource;
  loads: MacroLoads;
  /** Loads as a click does: with the question for the permission and the key that was typed. */
  loadByClick(request: MacroLoadRequest): void;
  /** Makes the whole US catalogue part of what is analysed. */
  chooseCatalogue(): void;
  isReplay(): boolean;
}

/** The buttons that load and pause the whole US catalogue, with the lines that tell how far it is. */
export interface CatalogueControls {
  showLoad(message: string): void;
  showBusy(busy: boolean): void;
  /** Follows the replay, in which nothing is loaded. */
  showButtons(): void;
  showSaved(): void;
}

function receipt({ state, done, total, rows, from, to, failures }: FxCollectionStatus): string {
  const reach =
    state === 'complete'
      ? 'complet sur cette fenêtre'
      : state === 'paused'
        ? 'en pause'
        : 'réception partielle';
  const failed = failures.length ? ` · ${failures.length} accès ou chargement(s) incomplet(s)` : '';
  return `Catalogue USD · ${done}/${total} séries traitées · ${counted(rows, 'observation')} · ${from} → ${to} · ${reach}${failed}.`;
}

function saved({ message, series, rawRows, lastSavedAt }: FxStorageStatus): string {
  const last = lastSavedAt > 0 ? ` · dernière sauvegarde ${coverageTime(lastSavedAt)} NY` : '';
  return (
    message ||
    `${series} série(s) · ${rawRows} ligne(s) conservée(s) sur cet appareil${last}. Restauration automatique à l’ouverture.`
  );
}

/** Connects the controls, in the Macro tab and in the dialog of the key. */
export function connectCatalogueControls(parts: CatalogueParts): CatalogueControls {
  const { source, loads } = parts;
  const [connect, upload, reload, pause] = ['load', 'upload', 'reload', 'pause'].map(
    name => $<HTMLButtonElement>(`market-fxmacro-${name}`)!,
  );
  const progress = $('market-fxmacro-progress')!;
  const cache = $('market-fxmacro-cache-status')!;
  let isBusy = false;
  let message = '';

  function showButtons(): void {
    for (const button of [connect, upload, reload]) paintDisabled(button, isBusy || parts.isReplay());
    paintDisabled(pause, !isBusy);
  }

  function showSaved(): void {
    const collection = source.collectionStatus();
    const hasReceipt = !isBusy && collection.total > 0 && collection.state !== 'loading';
    paintText(progress, hasReceipt ? receipt(collection) : message);
    paintText(cache, saved(source.storageStatus()));
  }

  function loadCatalogue(request: MacroLoadRequest): void {
    parts.chooseCatalogue();
    parts.loadByClick({ ...request, background: true });
  }
  upload.addEventListener('click', () => loadCatalogue({}));
  reload.addEventListener('click', () => loadCatalogue({ force: true, manualFull: true }));
  pause.addEventListener('click', () => loads.stop('Chargement en pause ; données reçues conservées.'));

  return {
    showButtons,
    showSaved,
    showLoad(text) {
      message = text;
      showSaved();
    },
    showBusy(busy) {
      isBusy = busy;
      showButtons();
      showSaved();
    },
  };
}
