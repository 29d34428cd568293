/*
 * Turns each entry of the dashboard list into a build step of its own, which looks up the parts of
 * its dialog and prepares the loading at the first opening. The lookups go through `needed`, so a
 * missing part ends that one step with a message that names it.
 */
import { $ } from '../../shell/lookup';
import { makeToolDetachable } from '../../shell/windows/floating-tools';
import { type Dashboard, dashboards } from '../../statistics/dashboards';
import { setupDashboardPdf } from '../../statistics/pdf/dashboard-export';
import { openOnDemand } from '../../statistics/selection/on-demand';
import type { Wires } from '../build';
import { needed } from '../needed';
import type { Panel } from '../panel';

function wireDashboard(panel: Panel, { name, source, pdf, load }: Dashboard): void {
  const { android, detached } = panel.mode;
  // A detached window connects its own dashboard only, and of that just the PDF export: the rest
  // is for a window with the opening buttons.
  if (detached && detached !== name) return;
  const elementOf = <Kind extends HTMLElement>(id: string) => needed($<Kind>(id), `#${id}`);
  const dialog = elementOf<HTMLDialogElement>(`${name}-dialog`);
  const partOf = (selector: string) =>
    needed(dialog.querySelector<HTMLElement>(selector), `${selector} in #${dialog.id}`);
  if (pdf)
    setupDashboardPdf(pdf, {
      dialog,
      button: partOf('.dashboard-pdf-export'),
      status: partOf('.dashboard-pdf-status'),
    });
  if (detached) return;

  const opener = elementOf(`chart-open-${name}`);
  const choice = elementOf<HTMLSelectElement>(source.id);
  // The result isn't used. The lookup is there to fail now if the list lacks the option of the
  // archive.
  partOf(`#${source.id} [value="${source.archive}"]`);
  const status = partOf('.stat-status');
  // Comes after the lookups, so a dashboard without a loader has its parts checked too.
  if (!load) return;
  const history = needed(panel.statisticsHistory, 'statistics');
  // The market is asked for at each call, so an opened dashboard sees the one displayed then.
  const context = { history, getState: () => panel.displayMarket() };
  openOnDemand(opener, { dialog, source: choice, status }, history, () => load(context, () => panel.market));
  if (!android) makeToolDetachable(dialog, [opener.id]);
}

/** Connects the dashboards, each by itself: a mistake in one leaves the others alone. */
export const dashboardWires: Wires = Object.fromEntries(
  dashboards.map(dashboard => [
    `dashboard ${dashboard.name}`,
    (panel: Panel) => wireDashboard(panel, dashboard),
  ]),
);
