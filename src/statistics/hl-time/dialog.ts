/*
 * Wires the HL Time dialog: its filters, its file import and the analysis that fills the rankings
 * and the daily distribution. Any change or submit of the form runs the same render, which reads
 * the controls afresh, clears the results, refuses contradictory filters and otherwise starts a
 * run. The run waits for the sessions of the chosen source and computes both results from that one
 * list. Opening the dialog is the same render.
 */
import { whole } from '../../shell/formats';
import { counted } from '../../shell/french';
import { $ } from '../../shell/lookup';
import { createImportForm } from '../history/import-form';
import { importWayOut } from '../minutes/yearly-archive';
import {
  createDashboardRun,
  datesRefusal,
  type MarketDashboard,
  type MarketDashboardContext,
} from '../selection/run';
import { hlTimeDistribution } from './bins';
import { createDailyDistribution } from './distribution';
import { type HlFilters, type HlPeriod, hlTimeStats, type MoveBounds } from './periods';
import { drawRankings } from './rankings';
import { createSessionSource } from './sources';

const part = <Kind extends HTMLElement = HTMLInputElement>(name: string) => $<Kind>(`hl-time-${name}`)!;

function readBounds(name: string): MoveBounds {
  // An empty number field reads as NaN, which becomes undefined and stands for no bound on that
  // side.
  const [min, max] = ['min', 'max']
    .map(end => part(`${name}-${end}`).valueAsNumber)
    .map(value => (Number.isFinite(value) ? value : undefined));
  return { unit: part(`${name}-unit`).value === 'percent' ? 'percent' : 'points', min, max };
}

const readFilters = (): Required<HlFilters> => ({
  period: part('period').value as HlPeriod,
  from: part('from').value,
  to: part('to').value,
  weekday: part('weekday').value,
  change: readBounds('change'),
  range: readBounds('range'),
});

function refusalOf({ from, to, change, range }: Required<HlFilters>): string {
  // Missing bounds count as infinite, so a single bound never crosses. Equal bounds pass: 1 to 1
  // is a valid filter.
  const isCrossed = [change, range].some(({ min = -Infinity, max = Infinity }) => min > max);
  return datesRefusal(from, to) || (isCrossed ? 'Le minimum doit être inférieur ou égal au maximum.' : '');
}

function setupImport({ history }: MarketDashboardContext): void {
  const form = createImportForm(history, {
    file: part('import-file'),
    zone: part<HTMLSelectElement>('import-zone'),
    button: part<HTMLButtonElement>('import-button'),
    status: part('import-status'),
    noFile: '',
    // The import reports 0 before any reading, and that first message leaves the figure out.
    progress: (_, percent) => (percent ? `Lecture du fichier · ${percent} %` : 'Lecture du fichier…'),
    beforeSave() {
      // Selects the imported file as source unless the merged source, which uses it already, is
      // chosen. Setting the value from code fires no change event, so this line starts no analysis
      // itself.
      if (part('source').value !== 'merge') part('source').value = 'file';
    },
    done: ({ name, rows }, kept) =>
      `${name} · ${counted(rows.length, 'séance importée')}${kept ? '' : ' · disponible pour cette session'}`,
  });
  part('import-form').addEventListener('submit', event => {
    // Without this the browser would submit the form itself instead of leaving the file to the
    // import.
    event.preventDefault();
    void form.start();
  });
}

/** Connects "HL Time Stat": when the sessions made their highs and lows. */
export function setupHlTime(context: MarketDashboardContext): MarketDashboard {
  const runs = createDashboardRun(part('dialog'), part('status'), 'Impossible d’analyser cet historique.');
  const sessionsOf = createSessionSource(context);
  const showDistribution = createDailyDistribution();

  function render(): void {
    const filters = readFilters();
    const source = part('source').value;
    // Both calls without results come before the refusal and the run, so that figures of earlier
    // filters don't stand beside a new message.
    drawRankings();
    showDistribution();
    const refusal = refusalOf(filters);
    if (refusal) {
      runs.refuse(refusal);
      return;
    }
    void runs.start(async run => {
      run.say('Analyse des extrêmes…');
      const { sessions, label, symbol } = await run.wait(sessionsOf(source, filters.from, run));
      const stats = hlTimeStats(sessions, filters);
      // The distribution goes by trading day even when the rankings are by week or longer, since
      // it replaces the chosen period with the day.
      showDistribution({ days: hlTimeDistribution(sessions, filters), weekday: filters.weekday, symbol });
      drawRankings(stats);
      // The hint appears only if the archive gave no session at all, not when the filters removed
      // them.
      const wayOut = source === 'nq' && !sessions.length ? ` ${importWayOut}` : '';
      run.say(
        stats.count
          ? `${label} · ${whole(stats.count)} période(s) · heure de New York`
          : `${label} · aucune donnée pour ces filtres.${wayOut}`,
      );
    });
  }

  // Change events bubble, so one listener serves all fields inside the form.
  part('form').addEventListener('change', render);
  part('form').addEventListener('submit', event => {
    event.preventDefault();
    render();
  });
  setupImport(context);
  return { open: render };
}
