import { switchGroup } from './group';

/** What the IBKR relay says that it can do with orders. */
export const ibkrCapabilities = [
  'entryBrackets',
  'multiEntryBrackets',
  'ideaBrackets',
  'positionBrackets',
  'protectionUpdates',
  'orderChanges',
  'protectedAdd',
  'protectedAddRebase',
  'protectedAddSingleLeg',
  'protectedLimitAdd',
] as const;

export type IbkrCapability = (typeof ibkrCapabilities)[number];

/** Lasting faults of orders at IBKR and Rithmic. Times are ms of the played time. */
export interface RelayOrderFaults {
  cancelDelay: number;
  /** An order fills instead of being cancelled. */
  fillOnCancel: boolean;
  /** How long TWS takes for a move, and for the margin of a preview. */
  amendDelay: number;
  previewDelay: number;
  noMargin: boolean;
  /** TWS holds working orders back. */
  held: boolean;
  /** TWS lets stops trigger in the regular session only. */
  regularHoursOnly: boolean;
  /** The exits can't be shifted after a protected add. */
  addNeedsReview: boolean;
  twsReadOnly: boolean;
  /** TWS takes no exit while other orders of its contract are open. */
  loneExits: boolean;
  lacks: IbkrCapability[];
  /** The Rithmic relay knows neither tiers nor the close of a protected position. */
  oldRithmic: boolean;
  /** The Rithmic relay reads the position and sends its close only so much later. */
  slowFlat: number;
  /** The Rithmic relay speaks an order schema that the panel doesn't. */
  oldSchema: boolean;
}

const sound: RelayOrderFaults = {
  cancelDelay: 0,
  fillOnCancel: false,
  amendDelay: 0,
  previewDelay: 120,
  noMargin: false,
  held: false,
  regularHoursOnly: false,
  addNeedsReview: false,
  twsReadOnly: false,
  loneExits: false,
  lacks: [],
  oldRithmic: false,
  slowFlat: 0,
  oldSchema: false,
};

/** The switches of orders through the relays. */
export const relayOrderSwitches = switchGroup({
  title: 'Orders at IBKR and Rithmic',
  sound,
  labels: {
    cancelDelay: 'A cancel takes ms',
    fillOnCancel: 'orders fill during their cancel',
    amendDelay: 'A move in TWS takes ms',
    previewDelay: 'A margin preview takes ms',
    noMargin: 'TWS gives no margin',
    held: 'TWS holds orders',
    regularHoursOnly: 'stops in regular hours only',
    addNeedsReview: 'a protected add needs a review',
    twsReadOnly: 'TWS API read-only',
    loneExits: 'TWS takes no exit beside open orders',
    lacks: { label: 'The IBKR relay lacks', choices: ibkrCapabilities },
    oldRithmic: 'Rithmic relay without tiers',
    slowFlat: 'The Rithmic relay closes after ms',
    oldSchema: 'Rithmic relay of an old schema',
  },
  actions: { foreignOrder: 'Place an order in TWS', switchMode: 'Switch Paper and live' },
});
