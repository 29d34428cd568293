const standIns = new WeakSet<HTMLSelectElement>();

/** Sets a list that asks for the missing NQ archive to the chart, until an archive comes or the trader chooses. */
export function standInForArchive(source: HTMLSelectElement): void {
  source.value = 'chart';
  standIns.add(source);
  source.addEventListener('change', () => standIns.delete(source), { once: true });
}

/** Whether a list asks for the NQ archive, which is named `archive` there, also while the chart stands in for it. */
export const asksForArchive = (source: HTMLSelectElement, archive: string): boolean =>
  source.value === archive || standIns.has(source);

/** Sets a list to a source that has come in place of the one that it asked for. */
export function chooseSource(source: HTMLSelectElement, value: string): void {
  source.value = value;
  standIns.delete(source);
}
