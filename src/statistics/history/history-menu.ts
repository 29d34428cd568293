/*
 * Ties the statistics menu to the kept histories: it words them, takes in a new file and passes
 * changes on to the dashboards' lists. A change event or the opening of the menu leads to one read
 * of both histories, which is compared with the last one shown. Lists that follow the history are
 * then set, and open dialogs whose source changed are told to read again. An import also moves
 * lists from the archive to the file.
 */
import { coverageTime } from '../../shell/formats';
import { counted } from '../../shell/french';
import { $ } from '../../shell/lookup';
import { paintAttribute, paintText } from '../../shell/paint';
import { dashboards } from '../dashboards';
import { followsHistory, readAgain, showHistory } from './followed-history';
import type { StatisticsHistory } from './history';
import { createImportForm } from './import-form';
import type { StatisticsRecord } from './record';

const isOpen = (id: string) => Boolean($<HTMLDialogElement>(id)?.open);

/** The choices of the dialogs that exist in this window. */
const shownSources = () =>
  dashboards.flatMap(({ name, source: { id, archive } }) => {
    // Not every dashboard has its list in this window; the empty array makes `flatMap` drop it.
    const select = $<HTMLSelectElement>(id);
    return select ? { select, archive, open: isOpen(`${name}-dialog`) } : [];
  });

/** A history in words: its name, its reach and its size, and whether it will be lost with this window. */
export function describeStatisticsHistory(record: StatisticsRecord | undefined): string {
  if (!record?.rows.length) return '';
  const { name, rows, valid, start, end, sessionOnly } = record;
  // `start` and `end` are in seconds, hence the factor 1000. A record without them falls back to
  // the dates of its first and last row.
  const reach =
    start !== undefined && end !== undefined
      ? `${coverageTime(start * 1000)} au ${coverageTime(end * 1000)} NY`
      : `${rows[0][0]} au ${rows.at(-1)![0]}`;
  const remark = sessionOnly ? ' · Utilisable pour cette session. Enregistrement local indisponible.' : '';
  return `${name} · du ${reach} · ${counted(valid, 'bougie')} 1 min${remark}`;
}

/** Connects what the statistics menu says of the kept histories and the import of another one. */
export function createHistoryMenu(history: StatisticsHistory) {
  const section = $<HTMLDetailsElement>('replay-stats-history')!;
  const fileInput = $<HTMLInputElement>('replay-stats-history-file')!;
  const zone = $<HTMLSelectElement>('replay-stats-history-zone')!;
  const load = $<HTMLButtonElement>('replay-stats-history-load')!;
  const status = $('replay-stats-history-status')!;
  const archiveStatus = $('stat-menu-history-status')!;
  let shown: { current?: StatisticsRecord; nq?: StatisticsRecord } = {};
  let generation = 0;

  /** Shows the kept histories and lets the open dialogs that read a changed one read it again. */
  async function applyStatisticsHistory(): Promise<void> {
    const sectionShown = section.open && section.closest('dialog')?.open;
    // With nothing open the read is put off. `shown` stays as it was, so the next call still finds
    // the difference.
    if (!sectionShown && !isOpen('stat-menu-dialog') && !shownSources().some(({ open }) => open)) return;
    const own = ++generation;
    const [current, nq] = await Promise.all([
      history.statisticsHistory(),
      history.statisticsHistory({ source: 'nq' }),
    ]);
    // A later call has started meanwhile and will paint; this one could overwrite it with older
    // histories.
    if (own !== generation) return;
    // The import form holds the same status line, so its text is left alone while the file input
    // is disabled.
    if (!fileInput.disabled) paintText(status, describeStatisticsHistory(current));
    // Identity is enough: the history hands out the same object until a change drops its cached
    // sources.
    const currentChanged = current !== shown.current;
    const nqChanged = nq !== shown.nq;
    if (!currentChanged && !nqChanged) return;
    // Must come before the loop: `readAgain` dispatches synchronously, and listeners may call
    // `archive()`, which reads this.
    shown = { current, nq };

    archiveStatus.hidden = !nq;
    const end = nq?.end === undefined ? '' : `NQ 1 min · jusqu’au ${coverageTime(nq.end * 1000)} NY`;
    paintText(archiveStatus, end);
    paintAttribute(archiveStatus, 'title', describeStatisticsHistory(nq));
    for (const { select, archive, open } of shownSources()) {
      const before = select.value;
      if (followsHistory(select)) showHistory(select, archive, current);
      // A list can keep its value and still need a new read: on `file`, a second import changes
      // the record behind it. `merge` depends on both histories.
      const changed =
        select.value !== before ||
        (select.value === archive && nqChanged) ||
        (select.value === 'file' && currentChanged) ||
        (select.value === 'merge' && (currentChanged || nqChanged));
      if (open && changed) readAgain(select);
    }
  }

  const importer = createImportForm(history, {
    file: fileInput,
    zone,
    button: load,
    status,
    noFile: 'Choisis un fichier OHLC 1 minute au format TXT ou CSV.',
    progress: (name, percent) => `Importation de ${name} · ${percent} %`,
    // `savedAt` only completes the record's type; the description doesn't use it.
    done: (record, kept) => describeStatisticsHistory({ ...record, savedAt: 0, sessionOnly: !kept }),
  });

  async function importFile(): Promise<void> {
    if (!(await importer.start())) return;
    for (const { select, archive, open } of shownSources()) {
      // Lists set to the archive go over to the new file, even those that don't follow; a list on
      // the chart stays there.
      if (select.value !== archive) continue;
      select.value = 'file';
      if (open) readAgain(select);
    }
  }

  load.addEventListener('click', () => void importFile());
  // `toggle` doesn't bubble, so the section and its dialog each need a listener.
  for (const element of [section, section.closest('dialog')])
    element?.addEventListener('toggle', () => void applyStatisticsHistory());
  history.statisticsHistoryEvents.addEventListener('change', () => void applyStatisticsHistory());

  return {
    applyStatisticsHistory,
    /** The NQ archive as it was last read. */
    archive: () => shown.nq,
  };
}
