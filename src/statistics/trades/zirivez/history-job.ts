import { calendarDay, dateText, globexBounds, hour } from '../../../market-time/time/clock';
import { calendarDate } from '../../../market-time/time/wall-time';
import type { ZirivezTrade } from '../../../trading/types';
import { dayKey } from '../figures/periods';
import { zirivezClosedTrades } from './closed-trades';
import { readExecutions } from './read-executions';
import { readFailure } from './read-failure';
import type { ClosedTrade, ContractLookup } from './types';

/** Read before the first date, to find the entries of its closings. */
const lead = 14 * calendarDay;
const overlap = 2 * calendarDay;
const refreshDelay = 30_000;
/** A date field passes through the years 0002, 0020 and 0202 while it is typed: each would be thousands of requests. */
const earliest = Date.UTC(2000, 0, 1);

/** The first and the last trading date that are shown. */
export interface ShownDates {
  from: string;
  to: string;
}

/** The reading of one account's dates under one session. */
export interface HistoryJob extends ShownDates {
  account: { id: number };
  token: string;
  abort: AbortController;
  /** No load starts before this time. */
  next: number;
  loading?: boolean;
  status?: string;
  read?: { rows: ZirivezTrade[]; end: number; trades: ClosedTrade[] };
}

/** The dates that the filters ask for: 31 days unless they say more. Empty texts are filters that aren't set. */
export function shownDates(from: string, to: string, month: string, now: number): ShownDates {
  const last = to || dayKey(now);
  const usual = dateText((calendarDate(last) ?? 0) - 30 * calendarDay);
  return { from: from || (month && `${month}-01` < usual ? `${month}-01` : usual), to: last };
}

const sessionOf = (date: number) => globexBounds(date + 17 * hour);

async function load(job: HistoryJob, start: number, end: number, lookup: ContractLookup): Promise<void> {
  const { read, from, to } = job;
  job.loading = true;
  job.status = read ? 'Actualisation des exécutions…' : 'Chargement des exécutions VevozudU…';
  try {
    const since = read ? Math.max(start, read.end - overlap) : start;
    const all = [...(read?.rows ?? []), ...(await readExecutions(job, since, end, job.abort.signal))];
    const rows = [...new Map(all.map(row => [row.id, row])).values()];
    const trades = zirivezClosedTrades(rows, lookup).filter(({ day }) => day >= from && day <= to);
    job.read = { rows, end, trades };
    job.status = `Séances du ${from} au ${to}`;
  } catch (error) {
    job.status = `Historique VevozudU · ${readFailure(error)}`;
  }
  job.loading = false;
  job.next = Date.now() + refreshDelay;
}

/** Starts the job's next load when one is due, and tells `changed` of its end unless the job was given up. */
export function loadWhenDue(job: HistoryJob, lookup: ContractLookup, changed: () => void): void {
  const now = Date.now();
  if (job.loading || now < job.next || job.from > job.to) return;
  const [first = 0, last = 0] = [job.from, job.to].map(calendarDate);
  if (Math.min(first, last) < earliest) {
    job.status = 'Choisis des dates à partir de l’an 2000.';
    return;
  }
  void load(job, sessionOf(first).start - lead, Math.min(now, sessionOf(last).end), lookup).then(() => {
    if (!job.abort.signal.aborted) changed();
  });
}
