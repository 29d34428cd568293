import type { FxGet } from '../datasets';
import type { FxLoadFailure } from '../failures';
import type { FxCoverageItem, MacroStore } from './macro-store';

/** How far back the trader analyses. */
export type MacroHorizon = 'short' | 'medium' | 'long';

/** What a load of the macro series is to bring. */
export interface FxLoadOptions {
  countries?: readonly string[];
  horizon?: MacroHorizon;
  /** The trader's key, or what gives it; without one only public US series are read. */
  credential?: string | (() => string | Promise<string>);
  signal?: AbortSignal;
  onStatus?(message: string): void;
  /** Asks again for what stands on the device already. */
  force?: boolean;
  /** With `force`: the only series to ask for again. */
  changedIndicators?: readonly string[];
  /** Downloads the whole history again. */
  manualFull?: boolean;
  /** Also reads what models expected. */
  displayForecasts?: boolean;
  /** Reads every US series of the service. */
  fullCatalogue?: boolean;
}

/** What a load brought. */
export interface FxLoadResult {
  /** Series downloaded, and series that the device had already. */
  loaded: number;
  cached: number;
  requests: number;
  failures: FxLoadFailure[];
  coverage: FxCoverageItem[];
  partial: boolean;
  publicMode: boolean;
  message: string;
}

/** One load while it runs. */
export interface LoadRun
  extends Pick<FxLoadResult, 'loaded' | 'cached' | 'requests' | 'failures' | 'coverage'> {
  readonly store: MacroStore;
  readonly options: FxLoadOptions;
  readonly token: string;
  readonly signal?: AbortSignal;
  /** Makes one request and counts it. */
  readonly get: FxGet;
  say(message: string): void;
  fail(failure: FxLoadFailure): void;
}
