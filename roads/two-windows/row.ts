import type { Page } from 'playwright-core';
import type { Road } from '../open';

/**
 * How controls stand, by selector: whether a box is ticked or a switch pressed, else the value of a field or of a list.
 * Of anything else it is a part of the text, and `false` when it isn't on the page.
 */
export type Choices = Readonly<Record<string, string | number | boolean>>;

/** What a trader does: he sets controls, clicks the one with this selector, or takes a way of his own. */
export type Step = Choices | string | ((window: Road) => Promise<unknown>);

/**
 * A stored record that two windows change at the same time. For a list, a second row of the same record takes out in one
 * window what the first has added.
 */
export interface Row {
  /** Its key in the storage. */
  record: string;
  /** What a window needs before it can show the controls, also after a reload. */
  first?: Step;
  /** What opens the dialog with the controls, one after the other; absent where they are always on the page. */
  open?: string | readonly string[];
  a: Step | readonly Step[];
  /** Changes another part of it a moment later. Where the record is one value, only this window changes it. */
  b: Step | readonly Step[];
  /** What must then be stored. Of a record, the fields that matter; lists are whole. */
  stored: unknown;
  /** What both windows must then show, and one after a reload. By default the controls as either window has set them. */
  shows?: Choices;
}

const stepsOf = (steps: Row['a']): readonly Step[] => [steps as Step | Step[]].flat();

/** Opens the dialog of a row anew, as it stands now. */
export async function open(page: Page, row: Row): Promise<void> {
  await page.evaluate(() => {
    for (const dialog of document.querySelectorAll('dialog')) if (dialog.open) dialog.close();
  });
  for (const [place, opener] of [row.open ?? []].flat().entries()) {
    await page.locator(opener).first().dispatchEvent('click');
    await page.waitForFunction(before => document.querySelectorAll('dialog[open]').length > before, place);
  }
}

/** Takes the steps of one window, without a pause between them. */
export async function take(window: Road, steps: Row['a']): Promise<void> {
  for (const step of stepsOf(steps))
    if (typeof step === 'function') await step(window);
    else
      await window.page.evaluate(step => {
        const find = (selector: string) => {
          const found = document.querySelector<HTMLInputElement>(selector);
          if (!found) throw new Error(`Nothing on the page is ${selector}`);
          return found;
        };
        if (typeof step === 'string') return find(step).click();
        for (const [selector, value] of Object.entries(step)) {
          const control = find(selector);
          if (typeof value === 'boolean') {
            if ((control.checked ?? control.ariaPressed === 'true') !== value) control.click();
            continue;
          }
          control.value = String(value);
          for (const type of ['input', 'change']) control.dispatchEvent(new Event(type, { bubbles: true }));
        }
      }, step);
}

/** What both windows must show after the changes of a row. */
export const shownBy = ({ a, b, shows }: Row): Choices =>
  shows ?? Object.assign({}, ...[...stepsOf(a), ...stepsOf(b)].filter(step => typeof step === 'object'));

/** How the things that a row names stand in a window, in the words of `expected` where they stand so. */
export async function look(page: Page, row: Row, expected: Choices): Promise<Choices> {
  await open(page, row);
  return page.evaluate(
    expected =>
      Object.fromEntries(
        Object.entries(expected).map(([selector, value]) => {
          const found = document.querySelector<HTMLInputElement>(selector);
          if (!found) return [selector, false];
          if (typeof value === 'boolean') return [selector, found.checked ?? found.ariaPressed !== 'false'];
          const isField = found.matches('input, select, textarea');
          const text = isField ? found.value : found.textContent;
          const isSo = isField ? text === String(value) : text.includes(String(value));
          return [selector, isSo ? value : text];
        }),
      ),
    expected,
  );
}
