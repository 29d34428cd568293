import type { ChartMoment } from '../../chart/chart-input';
import type { Contract } from '../../feeds/types';
import type { ChartLevel } from '../../market-time/types';
import type { Side } from '../sides';
import type { ReplayCosts } from '../simulated/types';
import type { BracketLevel, TargetTag } from '../targets/types';

/** The order types that the chart offers. */
export type ChartOrderType =
  'market' | 'limit' | 'stop-market' | 'stop-limit' | 'trailing' | 'join-bid' | 'join-ask';

/** An entry of the menu: an order without its size. */
export interface OrderChoice {
  side: Side;
  type: ChartOrderType;
  limit?: number;
  stop?: number;
  /** The trigger price of a trailing stop, never a distance. */
  trail?: number;
}

/** An order chosen on the chart. */
export interface ChartOrder extends OrderChoice {
  quantity: number;
  /** The entry may only leave with both a take-profit and a stop. */
  requireOco?: boolean;
}

/** An order that the trader is about to choose or to confirm; a market order has no price. */
export interface OrderPreview {
  /** Absent while only a size is chosen. */
  side?: Side;
  quantity: number;
  price?: number;
}

/** The levels prepared with a drafted entry. */
export interface EntryBracket {
  order: ChartOrder;
  /** The entry's reference price. */
  price: number;
  levels: readonly BracketLevel[];
  contract: Contract;
  /** The trader asked to place the levels before sending. */
  explicit: boolean;
  /** A level was moved on the chart. */
  changed?: boolean;
  /** What the estimates subtract, where the venue knows it. */
  costs?: ReplayCosts;
}

/** Where the orders of the chart go. */
export type VenueId = 'replay' | 'group' | 'rithmic' | 'ibkr' | 'zirivez';

/** Something that waits on the chart for the trader's confirmation. There is at most one. */
export interface ChartDraft {
  price: number;
  side: Side;
  /** Texts of its line; in the colour of drafts unless it names one. */
  line: { label: string; tag: string; color?: string };
  confirm: { text: string; enabled: boolean };
  bracket?: EntryBracket;
  /** The same draft with a moved level; nothing when the venue refuses it and has said why. */
  withBracket?(bracket: EntryBracket): ChartDraft | undefined;
  /** The entry whose loss levels the chart shows. */
  preview?: OrderPreview;
  /** Id of the line that it moves: the draft goes when that line does. */
  moves?: string;
  /** It stays after the confirmation until its venue clears it. */
  staysUntilCleared?: boolean;
  send(event: Event): void;
}

/** A line in the trader's hand. */
export interface LineDrag {
  /** Where it starts. */
  price: number;
  /** Id of the line that follows the pointer. The drag ends when that line goes. */
  lineId?: string;
  /** It sets a level under the pointer: a click is enough. */
  placing?: boolean;
  /** What follows the pointer where there is no line yet. */
  line?(price: number): OrderLevel;
  /** `moved` is false for a placement by a plain click. */
  drop(price: number, moved: boolean): void;
}

/** The cancel button of a line. */
export interface LineCancel {
  text: string;
  title: string;
  enabled: boolean;
  run(event: Event): void;
}

/** What a line would close, for the estimate of its result. */
export interface LineExit {
  /** Contracts closed at the line's price. */
  quantity: number;
  /** Negative for a short. */
  position: { quantity: number; average: number };
  contract?: Contract;
  costs?: ReplayCosts;
  /** What `position.average` is. */
  since: 'planned' | 'fill' | 'average';
  /** It fills at the market once triggered. */
  stopMarket?: boolean;
}

/** Several orders on one line: the trader picks the one to move or to cancel. */
export interface LineMembers {
  /** Accessible name of the picker, and its first entry. */
  label: string;
  placeholder: string;
  choices: { id: string; text: string; drag?(): LineDrag | undefined; cancel?: LineCancel }[];
}

/** A line of the trader's own on the chart. */
export interface OrderLevel extends ChartLevel {
  /** Stays the same from pass to pass. A line without it has no controls. */
  id?: string;
  /** Its place among labels of one price; at equal distance an order is grabbed before the others. */
  role: 'order' | 'bracket' | 'local' | 'position';
  /** Contracts on the line; `remaining` says that they are what is left of an order. */
  contracts?: { count: number; prefix?: string; remaining?: boolean };
  /** Absent while the line can't move. */
  drag?(): LineDrag | undefined;
  cancel?: LineCancel;
  exit?: LineExit;
  /** As the nearest line it blocks a drag on the canvas; its own `cancel` opens the picker. */
  members?: LineMembers;
  /** A warning in place of the estimate. */
  notice?: { text: string; title: string };
}

/** The position that the chart shows. */
export interface ChartPosition {
  source: 'replay' | 'zirivez' | 'ibkr' | 'rithmic';
  /** Negative for a short; 0 only with `group`. */
  quantity: number;
  /** It may have ended since: the account can't be read. */
  isOld?: boolean;
  average?: number;
  /** IBKR's verified price, which stands in for the last one. */
  mark?: number;
  /** In dollars; absent when the contract's value isn't known. */
  openNet?: number;
  closing?: boolean;
  canClose: boolean;
  /** The close control reaches so many linked accounts; the position and its result are those of `shown` alone. */
  group?: { accounts: number; shown: string };
}

/** What the menu offers at a price. */
export interface MenuOffer {
  /** Decides the order types and whether a price can be typed. */
  family: 'replay' | 'zirivez' | 'relay';
  last?: number;
  /** Shows "Placer TP/SL sur le graphique". */
  visualBracket: boolean;
  /** Shows "OCO TP + SL". */
  oco: boolean;
  /** Entries above the order types; each reads its label and the price. */
  extras?: { label: string; disabled?: boolean; run(): void }[];
}

/** A button that waits for a price on the chart. */
export interface Placement {
  /** "entry" is the pair of a drafted entry and of a VevozudU position. */
  for: 'entry' | 'replay' | 'ibkr';
  tag: TargetTag;
}

/** A press on the plot. */
export interface PricePoint {
  price: number;
  /** Pixels of the screen between the pointer and the line of a price. */
  distanceFrom(price: number): number;
}

/** How a button that places a level looks. */
export interface TargetButton {
  text: string;
  hint: string;
  enabled: boolean;
}

/** The buttons "Placer TP" and "Placer SL" while no entry is drafted. */
export interface PositionTargets {
  button(tag: TargetTag): TargetButton;
  press(tag: TargetTag): void;
}

/**
 * One destination of the chart's orders. The chart knows none by name. What belongs to one account (`grab`,
 * `positionTargets`, `lossLevels`) is never asked of a group, but of the venue behind it.
 */
export interface ChartVenue {
  readonly id: VenueId;
  /** The first active one in the order of `VenueId` has the chart. During a replay only "replay" is asked. */
  active(): boolean;
  /** Account and contract, or the replay's record: when it changes, drafts, placements and drags are dropped. */
  scope(): unknown;
  /** Nothing leaves the browser its own menu. */
  menu(price: number): MenuOffer | undefined;
  /** Later steps ask `still` again before anything leaves. */
  route(order: ChartOrder, still: () => boolean): void;
  /** Working orders, brackets and local targets at their stored prices. With a "position" line none is added. */
  levels(): OrderLevel[];
  /** A press while a placement is armed: its drag, "none" to stop there, or nothing to look for a line. */
  grab?(at: PricePoint, placement: Placement): LineDrag | 'none' | undefined;
  positionTargets?(): PositionTargets | undefined;
  position(lastPrice: number | undefined): ChartPosition | undefined;
  /** The account has a position that this chart can't show, on another contract. */
  holdsElsewhere?(): boolean;
  /** The close control. What really sends runs as the page's one close. */
  close(event: Event): void;
  /** The pointer or the focus has reached the close control. */
  primeClose?(): void;
  /** Prices at which a limit is reached; asked only while the trader wants them. */
  lossLevels?(moment: ChartMoment, preview: OrderPreview | undefined): ChartLevel[];
  /** Writes its own buttons. Called in every pass, also while it isn't active. */
  paint?(moment: ChartMoment, active: boolean): void;
}

/** What the venues and the other features may do to the chart's orders. */
export interface OrderBoard {
  draft(): ChartDraft | undefined;
  /** Puts a draft on the chart in place of any other, and hides the confirmation bar. */
  stage(draft: ChartDraft): void;
  placement(): Placement | undefined;
  /** Arms a placement, or disarms without one. */
  arm(placement?: Placement): void;
  /**
   * Drops the draft, the placement, the drag, the menu, the confirmation bar and the status text: those of live orders,
   * too, despite the name.
   */
  clearReplayChartOrder(): void;
  /** Lets go of the line in the trader's hand: a live order's, too, despite the name. */
  endReplayOrderDrag(): void;
  /** Writes the chart's order status. */
  say(text: string): void;
  /** "Placer TP/SL sur le graphique" is ticked. */
  visualBracket(): boolean;
}
