import type { Frame } from '../../market-time/types';
import { $ } from '../../shell/lookup';
import { followsHistory } from './followed-history';
import type { StatisticsRecord } from './record';

/** Where a dashboard takes its bars from: the NQ archive, the shown market or the current history. */
export type HistorySource = 'nq' | 'live' | 'file';

const yearsOf = (rows: StatisticsRecord['rows']) =>
  [rows[0], rows.at(-1)!].map(([date]) => Number(date.slice(0, 4))) as [first: number, last: number];

/** The choices "Données" and "Période" of a dashboard. `archive` is the NQ archive as far as it is known. */
export function createHistoryChoices(prefix: string, archive: () => StatisticsRecord | undefined) {
  const source = $<HTMLSelectElement>(`${prefix}-source`)!;
  const period = $<HTMLSelectElement>(`${prefix}-period`)!;
  const nqOption = source.querySelector<HTMLOptionElement>('[value="nq"]')!;
  /** The history that can't serve the shown unit and has left its place to the live bars. */
  let waiting: string | undefined;
  let range = '';
  source.addEventListener('change', () => {
    waiting = undefined;
  });

  return {
    /** The source in force for a unit: units without minutes and a missing archive leave the live bars. */
    historicalSource(frame: Frame): HistorySource {
      const record = archive();
      const serves = (history: string) => hasMinutes(frame) && (history !== 'nq' || record !== undefined);
      if (record) nqOption.textContent = `NQ ${yearsOf(record.rows).join('–')}`;
      nqOption.disabled = !serves('nq');
      const { value } = source;
      if (value === 'live' && waiting && serves(waiting)) {
        source.value = waiting;
        waiting = undefined;
      } else if (!serves(value) && (value === 'nq' || (value === 'file' && followsHistory(source)))) {
        waiting = value;
        source.value = 'live';
      }
      period.disabled = source.value === 'live';
      return source.value as HistorySource;
    },

    /** Offers the years of a history and gives the chosen period. */
    updateHistoryPeriods(rows: StatisticsRecord['rows']): string {
      const [first, last] = yearsOf(rows);
      if (range !== `${first}–${last}`) {
        range = `${first}–${last}`;
        const recent = [3, 5, 10].map(years => {
          const since = last - years + 1;
          return [
            `${years}y`,
            since < first ? `${years} dernières années` : `${since}–${last} (${years} ans)`,
          ];
        });
        const single = Array.from({ length: last - first + 1 }, (_, back) => String(last - back));
        const options = [['all', `Tout · ${range}`], ...recent, ...single.map(year => [year, year])];
        const chosen = options.some(([value]) => value === period.value) ? period.value : 'all';
        period.replaceChildren(...options.map(([value, label]) => new Option(label, value)));
        period.value = chosen;
      }
      return period.value;
    },
  };
}

/** Whether the bars of a unit can be built from minutes. */
export const hasMinutes = ({ minutes = 0 }: Frame): boolean => minutes >= 1;
