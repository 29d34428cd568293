import type { StatisticsHistory } from '../history/history';
import { chooseFirstSource } from './first-source';
import type { MarketDashboard } from './run';

/** What every dashboard has. */
interface DashboardParts {
  dialog: HTMLDialogElement;
  /** Its choice of a history. */
  source: HTMLSelectElement;
  status: HTMLElement;
}

/** Opens a dashboard's dialog at once; its code is loaded and its first source chosen at the first opening. */
export function openOnDemand(
  opener: HTMLElement,
  { dialog, source, status }: DashboardParts,
  history: StatisticsHistory,
  load: () => Promise<MarketDashboard>,
): void {
  let chosen: Promise<void> | undefined;
  let loaded: Promise<MarketDashboard> | undefined;
  opener.addEventListener('click', async () => {
    if (!dialog.open) dialog.showModal();
    if (!loaded) status.textContent = 'Chargement de l’historique…';
    chosen ??= chooseFirstSource(source, history);
    loaded ??= load();
    const dashboard = await loaded.catch(() => {
      loaded = undefined;
      status.textContent = 'Impossible de charger ces statistiques. Recharge le panneau.';
    });
    await chosen;
    if (dialog.open) dashboard?.open();
  });
  // Until its code is there, a form would leave the page.
  dialog.addEventListener('submit', event => {
    if ((event.target as HTMLFormElement).method !== 'dialog') event.preventDefault();
  });
}
