import { buildTargetRows, readTargetRows } from '../../../trading/targets/target-rows';
import type { BracketLevel } from '../../../trading/targets/types';
import { checkDistances } from './distances';
import { type BracketPlan, isLocked } from './position-brackets';

/** The six rows of the protection dialog. With a plan they stand for an open position. */
export function createDistanceRows(container: HTMLElement) {
  const rows = buildTargetRows(container);
  const contents = () =>
    rows.map(({ input, select }) => `${input.value} ${select.value} ${input.validity.badInput}`);

  function fill(levels: readonly BracketLevel[], isFree = (_index: number) => true): void {
    for (const [index, { tag, input, select }] of rows.entries()) {
      const level = levels.find(level => level.tag === tag);
      if (!level || !isFree(index)) continue;
      input.value = String(level.value);
      select.value = level.unit;
    }
  }

  return {
    show(levels: readonly BracketLevel[], plan?: BracketPlan): void {
      for (const { tag, input, select } of rows) {
        input.disabled = select.disabled = plan !== undefined && isLocked(plan, tag);
        input.value = '';
        input.min = plan?.existing.has(tag) ? '' : '0';
        select.value = 'ticks';
        const percent = select.querySelector<HTMLOptionElement>('[value="percent"]')!;
        percent.hidden = percent.disabled = plan !== undefined;
      }
      fill(levels);
    },
    /** The returned call fills the rows that the trader has not touched since. */
    fillLater(): (levels: readonly BracketLevel[]) => void {
      const before = contents();
      return levels => {
        const now = contents();
        fill(levels, index => now[index] === before[index]);
      };
    },
    read: (plan?: BracketPlan) =>
      checkDistances(readTargetRows(rows.filter(({ input }) => !input.disabled)), plan?.existing),
  };
}
