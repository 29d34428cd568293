/** What only some alerts tell. */
export interface AlertDetails {
  direction?: 'bull' | 'bear' | 'neutral' | '';
  /** Address of a news article. */
  link?: string;
  /** A composite rule that matched on volatility or range. */
  kind?: 'volatility';
  /** The composite rule that raised the alert. */
  ruleId?: string;
  /** Labels of the units that a composite rule reads. */
  frames?: string[];
  /** Indicator families that a composite rule reads. */
  indicators?: string[];
  /** Indicator family of a unit's signal. */
  indicator?: string;
}

/**
 * One logged alert. The log, the pinned history and the rule that raised it hold the same record, so that its end, the
 * only thing that ever changes, shows everywhere.
 */
export interface AlertEntry extends AlertDetails {
  time: number;
  contract: string;
  /** A unit, a session, or a family of its own such as "TP/SL". */
  scope: string;
  name: string;
  value: string;
  /** The trader's choice that the alert belongs to, when not its name. */
  type?: string;
  /** When the condition that raised the alert stopped holding. */
  endTime?: number;
}

/** The latest alerts of each composite rule of a market. */
export interface PinnedAlertHistory {
  /** Keeps the alert of a composite rule; ignores any other. */
  add(entry: AlertEntry): void;
  /** The newest alerts over all these rules, by the order in which they were added. */
  read(ruleIds: Iterable<string>): AlertEntry[];
  /** Forgets every other rule. */
  retain(ruleIds: ReadonlySet<string>): void;
}

/** The alert log that a replay's market carries; it goes away with the replay. */
export interface ReplayAlertLog {
  /** Most recently recorded first. */
  alerts: AlertEntry[];
  /** Every alert recorded, also those that the log no longer holds. */
  alertTotal: number;
  /** The view must draw the log again. */
  alertDirty: boolean;
  conditionalAlerts: PinnedAlertHistory;
  /** The replay re-runs its past: alerts are logged but not delivered. */
  rebuildingAlerts?: boolean;
}
