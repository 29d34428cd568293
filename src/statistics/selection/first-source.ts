import { standInForArchive } from '../history/archive-choice';
import type { StatisticsHistory } from '../history/history';

/**
 * No history comes with the program: a dashboard that still asks for the NQ archive opens on the chart when there is
 * none. The choice names the years of an archive that exists.
 */
export async function chooseFirstSource(
  source: HTMLSelectElement,
  history: StatisticsHistory,
): Promise<void> {
  const option = source.querySelector<HTMLOptionElement>('[value="nq"]')!;
  const name = option.text;
  async function nameYears(): Promise<boolean> {
    const rows = (await history.statisticsHistory({ source: 'nq' }))?.rows;
    const years = new Set(rows && [rows[0], rows.at(-1)!].map(([date]) => date.slice(0, 4)));
    option.text = rows ? `${name} (${[...years].join('–')})` : name;
    return Boolean(rows);
  }
  history.statisticsHistoryEvents.addEventListener('change', () => void nameYears());
  if (!(await nameYears()) && source.value === 'nq') standInForArchive(source);
}
