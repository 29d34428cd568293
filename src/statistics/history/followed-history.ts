import type { StatisticsRecord } from './record';

/** The lists that show whatever history is current. */
const following = new WeakSet<HTMLSelectElement>();

/** Lets a dashboard's list go over to each new history, until the trader sets it. */
export function followHistory(source: HTMLSelectElement): void {
  following.add(source);
  source.addEventListener('change', event => {
    if (!(event instanceof CustomEvent)) following.delete(source);
  });
}

/** The trader hasn't set this list himself. */
export const followsHistory = (source: HTMLSelectElement): boolean => following.has(source);

/** Sets a list to the current history or, while there is none, to the shown bars. `archive` is the NQ archive's value. */
export function showHistory(
  source: HTMLSelectElement,
  archive: string,
  current: StatisticsRecord | undefined,
): void {
  const bars = source.querySelector<HTMLOptionElement>('[value="chart"], [value="live"]')!.value;
  source.value = !current ? bars : current.source === 'nq' ? archive : 'file';
}

/** Has a dashboard read its history again. */
export function readAgain(source: HTMLSelectElement): void {
  source.dispatchEvent(new CustomEvent('change', { bubbles: true }));
}
