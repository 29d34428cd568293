/*
 * Fills two lists with checkboxes, one for units and one for sessions, and returns the means to
 * read, restore and label them. The checkboxes themselves hold the choice; a change by the trader
 * is passed on through `changed`.
 */
import { frames } from '../../market-time/time/frames';
import { sessions } from '../../market-time/time/named-sessions';
import { $ } from '../../shell/lookup';
import { paintAttribute, paintText } from '../../shell/paint';
import { appendElement } from './cells';
import { sessionKey, sessionScope } from './session-table';

/** The units and sessions whose bias the trader follows. */
export interface BiasOptions {
  /**
   * A key without a checkbox counts as not followed.
   */
  followed(key: string): boolean;
  /** The keys of all that can be followed, units first. */
  keys: readonly string[];
  /**
   * Sets every box, so those not listed are cleared. Setting `checked` from code fires no change
   * event, so `changed` isn't called.
   */
  restore(keys: readonly unknown[]): void;
  /** Writes the current bias beside its checkbox; `tone` colours it. */
  paint(key: string, text: string, tone?: string): void;
}

/** Fills the dialog in which the trader chooses them. */
export function createBiasOptions(changed: (key: string, followed: boolean) => void): BiasOptions {
  // A map keeps insertion order, so `keys` lists units first because they are added first.
  const boxes = new Map<string, { input: HTMLInputElement; text: HTMLElement }>();
  const addOption = (list: string, key: string, label: string) => {
    const row = appendElement($(list)!, 'label');
    const input = appendElement(row, 'input');
    const text = appendElement(row, 'span');
    input.type = 'checkbox';
    input.setAttribute('aria-label', `Afficher le biais ${label} sous les indicateurs par unité`);
    text.id = `quick-bias-${key}`;
    text.textContent = label;
    input.addEventListener('change', () => changed(key, input.checked));
    boxes.set(key, { input, text });
  };
  for (const { key, label } of frames) addOption('technical-log-options', key, label);
  for (const [index, session] of sessions.entries())
    addOption('technical-session-options', sessionKey(index), sessionScope(session));

  return {
    followed: key => boxes.get(key)?.input.checked ?? false,
    keys: [...boxes.keys()],
    restore(keys) {
      for (const [key, { input }] of boxes) input.checked = keys.includes(key);
    },
    // The text replaces the plain label and is repeated as the title. Without a tone the earlier
    // one stays, and an unknown key is ignored.
    paint(key, text, tone) {
      const node = boxes.get(key)?.text;
      if (!node) return;
      paintText(node, text);
      paintAttribute(node, 'title', text);
      if (tone !== undefined) paintAttribute(node, 'data-text-tone', tone);
    },
  };
}
