import { asFailure } from '../failures';
import type { FxLoadOptions } from './load-run';
import type { FxMacroSource } from './macro-source';

/** What the trader wants analysed. */
export type MacroSettings = Required<Pick<FxLoadOptions, 'horizon' | 'countries' | 'fullCatalogue'>>;

/** What is analysed until the trader chooses. */
export const defaultMacroSettings: MacroSettings = {
  horizon: 'short',
  countries: ['US'],
  fullCatalogue: true,
};

/** How one load is asked for. */
export interface MacroLoadRequest extends Pick<FxLoadOptions, 'force' | 'manualFull' | 'changedIndicators'> {
  /** For a click of the trader: takes the key that he typed, after the permission was asked for. */
  takeKey?(): Promise<void>;
  /** The answer to the question for the permission, which only a click may ask. */
  permission?: Promise<boolean>;
  /** Goes on when the trader leaves the Macro tab. */
  background?: boolean;
}

/** How a load ended. */
export interface MacroLoadOutcome {
  skipped?: boolean;
  missingCredential?: boolean;
  failed?: boolean;
  message?: string;
}

/** What the loads need. */
export interface MacroLoadParts {
  source: FxMacroSource;
  /** Gives the trader's key; empty when there is none. */
  credential(): Promise<string>;
  settings(): MacroSettings;
  isReplay(): boolean;
  onStatus(message: string): void;
  /** A load has begun or ended. */
  onBusy(busy: boolean): void;
  onLoaded(): void;
}

/** The loads of the macro series: one at a time, a click of the trader before all others. */
export interface MacroLoads {
  load(request?: MacroLoadRequest): Promise<MacroLoadOutcome>;
  /** Ends the load that runs, and says so; what it has received stays. */
  stop(message?: string): void;
  /** The trader no longer looks: only a load in the background goes on. */
  leave(): void;
}

interface Run {
  abort: AbortController;
  background?: boolean;
  result: Promise<MacroLoadOutcome>;
}

/** Makes the loads of one window. */
export function createMacroLoads(parts: MacroLoadParts): MacroLoads {
  const { source, onStatus, onBusy } = parts;
  let running: Run | undefined;
  /** Series with new releases that came while a load ran. */
  const changed = new Set<string>();

  function drop(): void {
    running?.abort.abort();
    running = undefined;
    changed.clear();
    onBusy(false);
  }

  function stop(message = 'Chargement FXMacroData arrêté.'): void {
    if (!running) return;
    drop();
    onStatus(message);
    parts.onLoaded();
  }

  async function run(
    { takeKey, permission, background: _, ...request }: MacroLoadRequest,
    { signal }: AbortController,
  ): Promise<MacroLoadOutcome> {
    try {
      if (!((await permission) ?? true)) throw new Error('Accès FXMacroData refusé.');
      signal.throwIfAborted();
      await takeKey?.();
      const credential = await parts.credential();
      signal.throwIfAborted();
      if (!credential && !takeKey) {
        onStatus(
          'FXMacroData prioritaire : ajoute ta clé dans API Data pour charger les pays sélectionnés. FRED et Alpha Vantage restent disponibles.',
        );
        return { skipped: true, missingCredential: true };
      }
      const { message } = await source.load({
        ...parts.settings(),
        ...request,
        credential,
        signal,
        displayForecasts: true,
        onStatus: text => signal.aborted || onStatus(text),
      });
      signal.throwIfAborted();
      onStatus(message);
      parts.onLoaded();
      return { message };
    } catch (error) {
      if (signal.aborted) return { skipped: true };
      const message = error instanceof Error ? error.message : asFailure(error).message;
      onStatus(message);
      return { failed: true, message };
    }
  }

  function load(request: MacroLoadRequest = {}): Promise<MacroLoadOutcome> {
    if (parts.isReplay()) return Promise.resolve({ skipped: true });
    if (running && !request.takeKey) {
      if (request.force) for (const indicator of request.changedIndicators ?? []) changed.add(indicator);
      return running.result;
    }
    drop();
    onBusy(true);
    onStatus('FXMacroData · source prioritaire · chargement…');
    const abort = new AbortController();
    const own: Run = { abort, background: request.background, result: run(request, abort) };
    running = own;
    void own.result.then(() => {
      if (running !== own) return;
      running = undefined;
      onBusy(false);
      const changedIndicators = [...changed];
      changed.clear();
      if (changedIndicators.length) void load({ force: true, changedIndicators, background: true });
    });
    return own.result;
  }

  return { load, stop, leave: () => void (running?.background || stop()) };
}
