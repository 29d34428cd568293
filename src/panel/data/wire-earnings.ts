import { setupEarnings } from '../../providers/earnings/alpha-vantage-forms';
import { createEarnings, type Earnings } from '../../providers/earnings/earnings';
import type { EarningsEvent } from '../../providers/earnings/earnings-event';
import { createIndexWeights } from '../../providers/earnings/index-weights';
import { chartEarningLabel, upcomingChartEarnings } from '../../providers/earnings/upcoming-earnings';
import { createUpcomingStrip } from '../../providers/earnings/upcoming-strip';
import { $ } from '../../shell/lookup';
import { paintHidden } from '../../shell/paint';
import type { Panel } from '../panel';

declare module '../panel' {
  interface Panel {
    /** The earnings calendar and the trader's Alpha Vantage key. */
    earnings?: Earnings;
    /** Opens the list of all announcements. */
    openEarningsCalendar?(): void;
  }
}

/** Seconds without a market until the forms for the other providers show: opening takes less. */
const emptyFor = 3;

/** Connects the earnings calendar to the chart and the reminders, and its key forms to the trader. */
export function wireEarnings(panel: Panel): void {
  const earnings = createEarnings();
  panel.earnings = earnings;
  panel.earningsPublications = { read: earnings.getEarnings, load: earnings.loadEarnings };
  // The panel pass asks for the chart's.
  earnings.earningsChanges.addEventListener('change', panel.scheduleRender);
  wireUpcomingDays(panel, earnings);
  if (!panel.mode.detached) wireKeyForms(panel, earnings);
  if (panel.mode.showProviderLogins) wireKeyButtons(panel);
}

function wireUpcomingDays(panel: Panel, { getEarnings, loadEarnings }: Earnings): void {
  const { chart } = panel;
  if (!chart) return;
  void loadEarnings();
  panel.earningsDays = {
    upcoming: (now, today) => upcomingChartEarnings(getEarnings(), now, today),
    get open() {
      // Without that list an empty calendar needs a key first.
      return panel.openEarningsCalendar ?? panel.providerConnections?.get('alphaVantage')?.open;
    },
  };

  const strip = $('chart-upcoming-earnings')!;
  const plot = strip.parentElement!;
  const details = $('chart-earnings-detail')!;
  const weightOf = createIndexWeights(panel.local, panel.scheduleChartRender);
  const draw = createUpcomingStrip($('chart-upcoming-earnings-dates')!, details, (event, label) =>
    panel.publicationAlerts?.openEarnings(event, label),
  );
  chart.hook('readings', ({ future }) => {
    if (strip.hidden !== Boolean(future)) return;
    details.hidePopover();
    strip.hidden = !future;
    plot.toggleAttribute('data-future', Boolean(future));
  });
  chart.scene(({ future, now }) => {
    if (!future) return false;
    const { dates, events } = future;
    const days = { dates, events: events as EarningsEvent[], selected: chart.navigation.chartFutureDate };
    draw(days, event => chartEarningLabel(event, weightOf(event.symbol), now));
    return true;
  });
}

/** The calendar opens the dialog with the key's form in every window but a table's. */
function wireKeyForms(panel: Panel, earnings: Earnings): void {
  const health = {
    set: (state: 'stable' | 'unstable' | 'disconnected', detail: string, at?: number) =>
      panel.providerHealth?.set('alpha', state, detail, at),
    failed: (error: unknown) => panel.providerHealth?.failed('alpha', error),
  };
  const forms = ['alpha-vantage-login', ...(panel.mode.showProviderLogins ? ['offline-alpha-login'] : [])];
  setupEarnings(
    earnings,
    health,
    forms.map(id => $<HTMLFormElement>(id)!),
  );
}

function wireKeyButtons(panel: Panel): void {
  const dialog = $<HTMLDialogElement>('alpha-vantage-dialog')!;
  const opener = $('open-alpha-vantage')!;
  const open = () => {
    if (!dialog.open) dialog.showModal();
  };
  opener.hidden = false;
  opener.addEventListener('click', open);
  panel.providerConnections?.set('alphaVantage', { open });

  const offline = $('offline-provider-logins')!;
  let emptySeconds = 0;
  panel.ticks.add(1000, 60, 'provider logins', () => {
    const isEmpty = !panel.displayMarket()?.contract;
    emptySeconds = isEmpty ? emptySeconds + 1 : 0;
    paintHidden(offline, emptySeconds < emptyFor);
  });
}
