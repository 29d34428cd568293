import type { Frame } from '../../market-time/types';
import { $ } from '../../shell/lookup';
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
  /** The trader chose the archive, which can't serve the shown unit. */
  let restoreNq = false;
  let range = '';
  source.addEventListener('change', () => {
    restoreNq = false;
  });

  return {
    /** The source in force for a unit: units without minutes and a missing archive leave the live bars. */
    historicalSource(frame: Frame): HistorySource {
      const record = archive();
      const available = record !== undefined && hasMinutes(frame);
      if (record) nqOption.textContent = `NQ ${yearsOf(record.rows).join('–')}`;
      nqOption.disabled = !available;
      if (!available && source.value === 'nq') {
        restoreNq = true;
        source.value = 'live';
      } else if (available && restoreNq) {
        restoreNq = false;
        source.value = 'nq';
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
