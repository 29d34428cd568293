/** How a level's value is meant: a distance from the entry, or the price itself. */
export type LevelUnit = 'points' | 'ticks' | 'percent' | 'usd' | 'price';

/** The two levels that can be placed by hand on the chart. */
export type TargetTag = 'TP1' | 'SL1';

/** One take-profit or stop-loss level. It is known by its `key`, else by its `tag`. */
export interface BracketLevel {
  /** TP1 to TP3, SL1 to SL3. */
  tag: string;
  value: number;
  unit: LevelUnit;
  /** Entry order id, colon and tag, where each entry has levels of its own. */
  key?: string;
  entryPrice?: number;
  entryOrderId?: number;
}

/** A slice of the position that one take-profit and one stop protect together. */
export interface BracketGroup {
  quantity: number;
  /** Key or tag of the level. */
  tp?: string;
  sl?: string;
  entryOrderId?: number;
}

/** Levels around one entry. */
export interface TargetPlan {
  contractId?: string;
  side: 'long' | 'short';
  /** Not a finite number while no entry is frozen. */
  entry: number;
  contracts: number;
  levels: BracketLevel[];
  /** Only on plans that execute. */
  groups?: BracketGroup[];
  /** The levels cover the whole position around its average price. */
  average?: boolean;
}

/** Where the chart's reference trade is kept: the stored live plan, or a replay's own history. */
export interface TargetPlanStore {
  /** The plan in force for the shown contract. */
  plan(): TargetPlan | undefined;
  alerts(): boolean;
  /** Side and size of a first plan. */
  defaults(): Pick<TargetPlan, 'side' | 'contracts'>;
  /** `from` tells the dialog's "Enregistrer" from "Geler" and from "Réinit. entrée". */
  save(plan: TargetPlan, alerts: boolean, from: 'dialog' | 'freeze' | 'reset'): void;
  /** The box "Cible / Stop". */
  visible(): boolean;
  setVisible(visible: boolean): void;
}
