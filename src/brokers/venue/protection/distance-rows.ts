/*
 * Builds the distance rows in a container and returns the calls that show, later complete and read
 * them. The calls share the same inputs, so a row that `show` disables is left out by `read`. A
 * caller takes the function from `fillLater` before it starts to wait, and calls it with the
 * levels once they are there.
 */
import { buildTargetRows, fillTargetRows, readTargetRows } from '../../../trading/targets/target-rows';
import type { BracketLevel } from '../../../trading/targets/types';
import { checkDistances } from './distances';
import { type BracketPlan, isLocked } from './position-brackets';

/** The six rows of the protection dialog. With a plan they stand for an open position. */
export function createDistanceRows(container: HTMLElement) {
  const rows = buildTargetRows(container);
  const contents = () =>
    rows.map(({ input, select }) => `${input.value} ${select.value} ${input.validity.badInput}`);

  return {
    show(levels: readonly BracketLevel[], plan?: BracketPlan): void {
      for (const { tag, input, select } of rows) {
        input.disabled = select.disabled = plan !== undefined && isLocked(plan, tag);
        // Lifts the lower bound for a level that is already open; other rows refuse a negative
        // distance.
        input.min = plan?.existing.has(tag) ? '' : '0';
        const percent = select.querySelector<HTMLOptionElement>('[value="percent"]')!;
        percent.hidden = percent.disabled = plan !== undefined;
      }
      fillTargetRows(rows, levels, 'ticks');
    },
    /** The returned call fills the rows that the trader has not touched since. */
    fillLater(): (levels: readonly BracketLevel[]) => void {
      // The state that later rows are compared with, so it must be read now and not inside the
      // returned function.
      const before = contents();
      return levels => {
        const now = contents();
        // A row whose tag is not among the levels keeps its contents.
        const isKnown = (tag: string) => levels.some(level => level.tag === tag);
        fillTargetRows(
          rows.filter(({ tag }, index) => isKnown(tag) && now[index] === before[index]),
          levels,
        );
      };
    },
    read: (plan?: BracketPlan) =>
      checkDistances(readTargetRows(rows.filter(({ input }) => !input.disabled)), plan?.existing),
  };
}
