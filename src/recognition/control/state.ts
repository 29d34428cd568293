import type { MarketState } from '../../feeds/types';
import { minute } from '../../market-time/time/clock';
import type { RecognitionFileReference } from '../file/reference';
import type { RecognitionResult } from '../search/types';
import { defaultSettings, type RecognitionSettings } from './settings';
import type { RecognitionView } from './snapshot';

/** A result with what it was computed for. */
export interface Found {
  result: RecognitionResult;
  subject: MarketState | RecognitionFileReference | undefined;
  frame: string;
  /** The closing words of its search. */
  status: string;
  /** It began by itself without the running candle, and is made again once the minutes are complete. */
  isProvisional: boolean;
}

/** All that the chart recognition knows. The page only paints it. */
export interface RecognitionState {
  /** What was stored has been read, or could not be. */
  ready: boolean;
  enabled: boolean;
  sidebarVisible: boolean;
  settingsOpen: boolean;
  settings: RecognitionSettings;
  source: 'chart' | 'file';
  view?: RecognitionView;
  /** The trend of the view's shape. */
  direction?: number;
  /** The result of the chosen source. */
  current?: Found;
  /** The last result of the chart: it survives a look at a file. */
  live?: Found;
  /** A search was started for this view and these settings. */
  attempted: boolean;
  /** The shape for which a search last started by itself. */
  lastAuto?: string;
  /** The last search began by itself without the running candle. */
  isProvisional: boolean;
  /** A search will begin by itself once the running candle is known. */
  isAwaited: boolean;
  /** Since when the first search of this market waits for its minutes, on the steady clock. */
  awaitedSince?: number;
  search?: AbortController;
  status: string;
  imported?: RecognitionFileReference;
  fileRead?: AbortController;
  fileStatus: string;
}

/** The state before anything is read. */
export const initialState = (): RecognitionState => ({
  ready: false,
  enabled: true,
  sidebarVisible: true,
  settingsOpen: false,
  settings: defaultSettings,
  source: 'chart',
  attempted: false,
  isProvisional: false,
  isAwaited: false,
  status: '',
  fileStatus: '',
});

/** A chart and the time at which it is read. */
export interface Asked {
  market: MarketState | undefined;
  frame: string;
  now: number;
}

/** Whether a time lies between a shape's end and its horizon. */
const isWithinHorizon = ({ asOf, horizon }: { asOf: number; horizon: number }, now: number): boolean =>
  asOf <= now && now <= asOf + horizon * minute;

/** The result while it holds: that of a file as long as the file, that of a chart for its unit, time and trend. */
export function stillValid(
  state: RecognitionState,
  found: Found | undefined,
  asked: Asked,
): Found | undefined {
  if (found?.result.horizon !== state.settings.horizon) return undefined;
  const { result, subject, frame } = found;
  if (subject === state.imported) return found;
  const isSameChart = subject === asked.market && frame === asked.frame;
  const isSameTrend = (state.direction ?? result.direction) === result.direction;
  return isSameChart && isSameTrend && isWithinHorizon(result, asked.now) ? found : undefined;
}

/** Calls the running search off: its answer will find no taker. */
export function stopSearch(state: RecognitionState): void {
  state.search?.abort();
  state.search = undefined;
}

/** Drops the result of the chosen source, and the one to come. */
export function dropResult(state: RecognitionState): void {
  stopSearch(state);
  state.current = undefined;
}

/** Drops the result and lets the next view start a search by itself. */
export function startOver(state: RecognitionState): void {
  dropResult(state);
  state.attempted = false;
  state.lastAuto = undefined;
}
