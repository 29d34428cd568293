import { minute } from '../../../market-time/time/clock';
import { counted } from '../../../shell/french';
import type { PreferredReport, PreferredSource } from '../types';
import { createSharedLoads } from './shared-loads';
import { failureText } from './source-error';

/** What became of a refresh of the preferred source. */
export interface PreferredResult {
  /** There is a source to refresh. */
  enabled?: boolean;
  failed?: boolean;
  message?: string;
  /** The source was replaced meanwhile. */
  stale?: boolean;
}

/** How a refresh is made. */
export interface RefreshOptions {
  signal?: AbortSignal;
  force?: boolean;
}

const mostRecords = 32;

/** Keeps the preferred source of the calendar fresh; `changed` hears when it has been read or replaced. */
export function createPreferredRefresh(changed: () => void) {
  let source: PreferredSource | undefined;
  let message = '';
  let failed = false;
  const loads = createSharedLoads<PreferredResult>();
  /** Windows that were read a moment ago, oldest first. */
  const recent = new Map<string, { until: number; result: PreferredResult }>();

  const isFailure = ({ failed, failures }: PreferredReport) =>
    Boolean(failed || failures?.some(({ kind }) => kind !== 'coverage'));

  function readEvents(): readonly unknown[] {
    try {
      return source?.readEvents() ?? [];
    } catch {
      failed = true;
      message = 'FXMacroData indisponible ; complément Forex Factory conservé.';
      return [];
    }
  }

  async function load(
    from: string,
    to: string,
    force: boolean,
    signal: AbortSignal,
  ): Promise<PreferredResult> {
    const asked = source!;
    try {
      const request = { from, to, signal, force, automatic: true, requestPermission: false } as const;
      const report = (await asked.refresh!(request)) ?? {};
      if (signal.aborted) return { stale: true };
      failed = isFailure(report);
      const count = readEvents().length;
      message =
        report.message ||
        `FXMacroData prioritaire · ${counted(count, 'publication')} · Forex Factory/BLS en complément`;
    } catch (error) {
      if (signal.aborted) return { stale: true };
      failed = true;
      const reason = failureText(error, 'connexion impossible').replace(/\.$/, '');
      message = `FXMacroData indisponible : ${reason}. Forex Factory/BLS restent en complément.`;
    }
    const result = { enabled: true, failed, message };
    const key = `${from}/${to}`;
    recent.delete(key);
    recent.set(key, { until: Date.now() + (failed ? 5 : 1) * minute, result });
    if (recent.size > mostRecords) recent.delete(recent.keys().next().value!);
    changed();
    return result;
  }

  return {
    get source() {
      return source;
    },
    get failed() {
      return failed;
    },
    /** What the status line says of the source. */
    get message() {
      return message || 'FXMacroData prioritaire · Forex Factory/BLS en complément';
    },
    /** The source's events; none while it can't be read. */
    readEvents,
    replace(next: PreferredSource | undefined): void {
      source = next;
      loads.cancelAll();
      recent.clear();
      message = '';
      failed = false;
    },
    /** Asks the source for a window of New York dates. It fails only when the reader gives up. */
    async refresh(
      from: string,
      to: string,
      { signal, force = false }: RefreshOptions = {},
    ): Promise<PreferredResult> {
      if (!source?.refresh) return { enabled: false };
      signal?.throwIfAborted();
      const key = `${from}/${to}`;
      const known = recent.get(key);
      if (!force && known && known.until > Date.now()) return known.result;
      return loads.join(key, cancelled => load(from, to, force, cancelled), signal);
    },
  };
}
