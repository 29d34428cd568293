import type { Contract, MarketState } from '../feeds/types';
import type { SessionBand } from '../market-time/levels/session-levels';
import type { VwapPoint } from '../market-time/levels/volume-levels';
import type { Bar, BarSeries, ChartLevel, Frame, PriceMode } from '../market-time/types';
import type { ShownPrice } from './chart-input';
import type { Lane } from './geometry';

/** Overlay kinds chosen for each unit, by unit key. */
export type OverlayChoice = Record<string, string[]>;

/** One unit whose levels stand on the chart. */
export interface LevelSource {
  frame: Frame;
  /** The unit's reference bar: forming, last closed, or the window of a rolling unit. */
  bar: Bar;
  kinds: string[];
  mode?: Pick<PriceMode, 'price' | 'estimated'>;
  poc?: { price: number; estimated?: boolean; sampleUnit?: string };
}

/** The average price line of one unit's current period. */
export interface VwapSource {
  frame: Frame;
  points: readonly VwapPoint[];
}

/** Everything that one drawing of the chart shows, built once a pass and never changed by a layer. */
export interface ChartInput {
  /** The shown market. It is also the scope of the candle selection. */
  readonly market?: MarketState;
  readonly contract?: Contract;
  /** The displayed series of the chart's unit, completed by the chart's sources. */
  readonly source: BarSeries;
  /** The bars on screen. */
  readonly bars: readonly Bar[];
  readonly unitKey: string;
  /** The unit; absent for the replay's calendar units. */
  readonly unit?: Frame;
  /** Time of the pass; the replay's clock during a replay. */
  readonly now: number;
  /** Start of the last bar shown while the chart views history; absent at the live edge. */
  readonly endTime?: number;
  /** End of what the bars on screen may know: no study sees a candle that ends later. */
  readonly cutoff: number;
  readonly live: boolean;
  readonly replay: boolean;
  readonly last?: ShownPrice;
  readonly tickSize?: number;
  /** The contract is a stock with a regular session. */
  readonly equity: boolean;
  /** Orders can't be placed from this plot. */
  readonly readOnly: boolean;
  /** The volume pane is shown. */
  readonly volume?: boolean;
  readonly overlays: OverlayChoice;
  /**
   * Series of all units, derived ones included, as they stood at `cutoff`: scrolled back, none knows what came later,
   * and the forming candle of a longer unit holds only what had been traded.
   */
  readonly series: ReadonlyMap<string, BarSeries>;
  readonly levelSources: readonly LevelSource[];
  readonly vwapSources?: readonly VwapSource[];
  /** Keeps a heavy result until one of its dependencies changes: name list revisions there, not list identities. */
  memo<T>(key: string, deps: readonly unknown[], compute: () => T): T;
}

/** What one layer lets others know. Each fact has one writer, planned before its readers. */
export interface ChartFacts {
  /** What a spoken or chosen focus shows. The layers of the same things leave them out, so that none stands twice. */
  focus?: {
    /** Keys of the averages that it names on the price axis. */
    averages?: ReadonlySet<string>;
    /** Average price lines that stand in place of those chosen for the same units. */
    vwap?: readonly VwapSource[];
    /** Keys of its figures and candlestick patterns, as `layers/figures.ts` makes them. */
    figures?: ReadonlySet<string>;
  };
  /** Sides (1, -1) whose signals the journal's card replaces. */
  blockedSides?: ReadonlySet<number>;
  /** A projection needs room to the right of the candles. */
  projection?: boolean;
  /** Candles that show volume by price inside: they are drawn narrow. */
  footprint?: ReadonlySet<Bar>;
  /** Height of the row above the candles that the position's line has for itself. */
  positionRow?: number;
}

/** Columns of a drawing, known before its height. */
export interface Columns {
  width: number;
  /** Left edge of the candles and of the price-label column. */
  left: number;
  right: number;
  candleWidth: number;
  /** Pixels per bar. */
  spacing: number;
}

/** The prices that a plot spans. */
export interface PriceScale {
  /** Price at the plot's bottom, and the span of prices up to its top. */
  lower: number;
  span: number;
}

/** Mapping between pixels of the canvas box and prices of the last drawing. */
export interface ChartPlot extends PriceScale {
  /** Of the whole canvas. */
  width?: number;
  left: number;
  right: number;
  top: number;
  bottom: number;
  candleWidth: number;
  tickSize?: number;
  readOnly: boolean;
}

/** What the panels and lanes around the canvas need to stand at the right place. */
export interface ChartLayout extends Columns {
  bars: readonly Bar[];
  frame?: Frame;
  top: number;
  bottom: number;
  /** Right edge of the candle area. */
  candleRight: number;
  /** Top of what stands beside the candles: it doesn't move with the labels on them. */
  sideTop: number;
  /** Height of all strips under the time axis. Under the price column they have nothing to show. */
  stripHeight: number;
  /** Top of the strip that a layer reserved under the time axis. */
  laneTop(id: string): number | undefined;
  x(index: number): number;
  y(price: number): number;
}

/** Something under the pointer that a layer drew. */
export interface ChartHit {
  /** Distance in pixels; the nearest hit wins. */
  distance: number;
  bar?: Bar;
  select(): void;
  /** Another thing was selected, or nothing any more. */
  forget?(): void;
}

/** A text on the candles, at a place of its own. */
export interface PlotText {
  left: number;
  right: number;
  top: number;
  bottom: number;
  text: string;
  write(): void;
}

/** The canvas as a layer sees it: layout pixels, the drawing's geometry and two primitives. */
export interface Surface extends ChartLayout {
  readonly context: CanvasRenderingContext2D;
  readonly height: number;
  readonly volumeBottom: number;
  readonly bodyWidth: number;
  text(
    text: string,
    x: number,
    y: number,
    style?: { color?: string; align?: CanvasTextAlign; font?: string },
  ): void;
  line(
    x1: number,
    y1: number,
    x2: number,
    y2: number,
    color: string,
    dash?: readonly number[],
    width?: number,
  ): void;
  /** Width of a text, its digits all taken as wide as a zero: else the chart would tremble with the prices. */
  measure(text: string, font: string): number;
  /** A filled rectangle with sharp edges. */
  box(left: number, top: number, width: number, height: number, color: string): void;
  /** Nothing between two heights has pixels: a high chart is drawn only where its box shows it. */
  isOutside(top: number, bottom: number): boolean;
  /**
   * The texts on the candles: who has one looks here for a free place and adds it. They are written together once all
   * lines and candles stand, which would else strike them through.
   */
  readonly taken: PlotText[];
  /** The named sessions under the candles; none on stocks and on units of a day or more. */
  readonly bands: readonly SessionBand[];
}

/** A price of the label column. Its rank decides which of two labels at one price stands higher. */
export interface LevelMark {
  rank: number;
  /** A line under the candles, over everything with its label, or none. */
  line: 'under' | 'over' | 'none';
  level: ChartLevel;
}

/** What a layer asks for in one drawing: made afresh each time and dropped after it. */
export interface LayerPlan {
  marks?: LevelMark[];
  /** Height kept free above the plot. */
  top?: number;
  /** Left edge of the candles when something stands beside them. */
  left?(columns: Columns): number;
  /** Strips under the time axis. */
  lanes?(columns: Columns): Lane[];
  /** Least height of the price plot. */
  priceHeight?(columns: Columns): number;
  /** Least height of the canvas below the room kept free by `top`, for a card beside the candles. */
  sideHeight?(columns: Columns): number;
  /** Room above and below the plot for labels at the extremes. */
  pivotPadding?: boolean;
  /** Prices that the scale must hold. */
  prices?: Iterable<number>;
  /** The scale in place of the one that the prices would give. */
  scale?: PriceScale;
  paint?: [slot: number, draw: (surface: Surface) => void][];
  hit?(x: number, y: number): ChartHit | undefined;
  /** Sentence for the accessible label. */
  label?: string;
  /** A sentence of the accessible label that the pointer shows too. */
  title?: string;
}

/** Something drawn on the chart or laid over it. The chart's core knows none of them by name. */
export interface ChartLayer {
  id: string;
  /** Planning order: a layer that writes a fact stands below 50, before those that read it; all others from 50. */
  order: number;
  /** The facts that it writes. */
  writes?: readonly (keyof ChartFacts)[];
  /** Runs at every drawing, also without canvas or bars, so that status lines stay current. */
  plan(input: ChartInput, facts: ChartFacts): LayerPlan | undefined;
  /** HTML lanes and panels; without a layout they hide. */
  after?(layout: ChartLayout | undefined, input: ChartInput): void;
}

/** Back-to-front places of a drawing, ten apart so that a newcomer can stand between two. */
export const slots = {
  card: 10,
  backdrop: 20,
  grid: 30,
  zones: 40,
  separators: 50,
  footprint: 60,
  levels: 70,
  candles: 80,
  bubbles: 90,
  curves: 100,
  comparisons: 110,
  levelTexts: 120,
  regressions: 130,
  guides: 140,
  trends: 150,
  structure: 160,
  signals: 170,
  focus: 180,
  figures: 190,
  candlesticks: 200,
  pot: 210,
  recognition: 220,
  texts: 225,
  consensus: 230,
  captions: 240,
  cursor: 250,
  labels: 260,
  volume: 270,
  axis: 280,
  sessions: 290,
  badge: 300,
} as const;

/** Ranks of the label column, from the highest label at one price to the lowest. */
export const ranks = {
  openings: 10,
  day: 20,
  units: 30,
  entry: 40,
  orders: 50,
  drafts: 51,
  brackets: 52,
  localTargets: 53,
  targetPlan: 54,
  pot: 55,
  loss: 56,
  position: 57,
  spokenTargets: 60,
  lastPrice: 70,
  poc: 80,
  averages: 100,
  vwap: 110,
  spokenAverages: 120,
  journalLimit: 130,
  journalCard: 140,
  forecast: 150,
  potPaths: 160,
  cursor: 170,
} as const;

/** Stages of one chart pass, in order. */
const passStages = [
  'time',
  'source',
  'notice',
  'price',
  'trading',
  'focus',
  'navigate',
  'readings',
  'studies',
  'lines',
  'journal',
  'compare',
  'news',
  'draw',
  'after',
] as const;

/** One stage of the chart pass. */
export type PassStage = (typeof passStages)[number];
