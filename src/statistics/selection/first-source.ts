import { followHistory, followsHistory, showHistory } from '../history/followed-history';
import type { StatisticsHistory } from '../history/history';

/** Opens a dashboard on the trader's current history. The choice names the years of an NQ archive that exists. */
export async function chooseFirstSource(
  source: HTMLSelectElement,
  history: StatisticsHistory,
): Promise<void> {
  const option = source.querySelector<HTMLOptionElement>('[value="nq"]')!;
  const name = option.text;
  async function nameYears(): Promise<void> {
    const rows = (await history.statisticsHistory({ source: 'nq' }))?.rows;
    const years = new Set(rows && [rows[0], rows.at(-1)!].map(([date]) => date.slice(0, 4)));
    option.text = rows ? `${name} (${[...years].join('–')})` : name;
  }
  history.statisticsHistoryEvents.addEventListener('change', () => void nameYears());
  followHistory(source);
  const [current] = await Promise.all([history.statisticsHistory(), nameYears()]);
  if (followsHistory(source)) showHistory(source, option.value, current);
}
