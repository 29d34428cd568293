/** How `/desk` shows a switch. With choices, a list gets a box for each of them and a text a menu. */
export type SwitchLabel = string | { label: string; choices: readonly string[] };

/** Switches that belong together: one part of the faults, and one form at `/desk`. */
export interface SwitchGroup<State, Action extends string = string> {
  title: string;
  /** How they stand while everything works. */
  sound: State;
  /** A switch without a label is for tests only. */
  labels: { [Name in keyof State]?: SwitchLabel };
  /** What can be done once, with the text of its button. */
  actions?: Record<Action, string>;
  /** Pages that tell more, by their address. */
  links?: Record<string, string>;
}

/** Declares a group, so that its state and its actions are known by type. */
export const switchGroup = <State extends object, Action extends string = never>(
  group: SwitchGroup<State, Action>,
): SwitchGroup<State, Action> => group;
