/*
 * Shows a run's statistics, equity curve and trades, page by page, under the filters of a form.
 * `take` only stores an outcome, and `open` shows it. Filters, page buttons and `open` all go
 * through `renderStats`, which filters afresh and leaves the kept trades and the page in the
 * closure, where the chart buttons and the resize redraw find them.
 */
import { html, render } from 'lit-html';
import { $ } from '../../shell/lookup';
import { clamp } from '../../shell/values/clamp';
import { control } from '../form/controls';
import { convertTime, highlighted, num, pnlValue, signedPoints } from '../formats';
import type { BacktestOutcome } from '../launch/types';
import type { ChartSubject } from '../player/subject';
import type { BacktestTrade } from '../run/types';
import { drawEquity } from './equity-curve';
import { type ExitFilter, filterTrades } from './exit-filter';
import { filterSummaries, runSummary } from './summary';

/** The dialog that shows the last successful run. */
export interface ResultsDialog {
  take(outcome: BacktestOutcome): void;
  open(): void;
}

const pageSize = 100;
const weekdays = ['Dimanche', 'Lundi', 'Mardi', 'Mercredi', 'Jeudi', 'Vendredi', 'Samedi'];

const tradeRow = (trade: BacktestTrade, open: () => void) => html`<tr>
  <td><button type="button" aria-haspopup="dialog" @click=${open}>${convertTime(trade.exitTime)}</button></td>
  <td>${trade.side > 0 ? 'Long' : 'Short'}</td>
  <td>${trade.quantity}</td>
  <td>${num(trade.entry)}</td>
  <td>${num(trade.exit)}</td>
  <td>${pnlValue(trade.net)}</td>
  <td>${highlighted(signedPoints(trade.mae), trade.mae)}</td>
  <td>${highlighted(signedPoints(trade.mfe), trade.mfe)}</td>
  <td>${trade.reason}</td>
</tr>`;

/** Builds the dialog; `openChart` shows one of its trades, or all that pass its filters. */
export function createResultsDialog(openChart: (subject: ChartSubject) => void): ResultsDialog {
  const dialog = $<HTMLDialogElement>('backtest-stats-dialog')!;
  const filters = $<HTMLFormElement>('bt-filters')!;
  const canvas = $<HTMLCanvasElement>('bt-equity')!;
  const [chartAll, previous, next] = ['bt-chart-all', 'bt-previous', 'bt-next'].map(
    id => $<HTMLButtonElement>(id)!,
  );
  let outcome: BacktestOutcome | undefined;
  let trades: BacktestTrade[] = [];
  let page = 0;

  // Without a trade the chart covers all the filtered ones; before a first run this does nothing.
  const chart = (trade?: BacktestTrade) =>
    outcome && openChart({ execution: outcome.execution, trades, trade });

  function renderStats(wanted: number): void {
    const filter = Object.fromEntries(new FormData(filters)) as ExitFilter;
    trades = filterTrades(outcome?.result.trades ?? [], filter);
    chartAll.disabled = !trades.length;
    render(
      outcome ? runSummary(outcome, trades) : 'Lance un test pour afficher les statistiques.',
      $('bt-summary')!,
    );
    if (!outcome) return;
    render(
      filterSummaries(outcome).map(line => html`<p>${line}</p>`),
      $('bt-filter-summaries')!,
    );
    drawEquity(canvas, trades);
    // Callers may ask for a page out of range. 250 trades make 3 pages, and the last shows rows
    // 200 to 249; an empty list still has one page.
    const pages = Math.max(1, Math.ceil(trades.length / pageSize));
    page = clamp(wanted, 0, pages - 1);
    $('bt-page')!.textContent = `${page + 1} / ${pages}`;
    previous.disabled = page === 0;
    next.disabled = page === pages - 1;
    render(
      trades.slice(page * pageSize, (page + 1) * pageSize).map(trade => tradeRow(trade, () => chart(trade))),
      $('bt-trades')!,
    );
  }

  // The values have no padding, because they are compared with the text from `dateParts`: nine is
  // shown as `09 h` but its value is `9`.
  control(filters, 'hour').append(
    ...Array.from(
      { length: 24 },
      (_, hour) => new Option(`${String(hour).padStart(2, '0')} h`, String(hour)),
    ),
  );
  // Sunday must stay first: the index is the weekday number that `dateParts` gives.
  control(filters, 'day').append(...weekdays.map((name, day) => new Option(name, String(day))));
  filters.addEventListener('change', () => renderStats(0));
  filters.addEventListener('submit', event => event.preventDefault());
  $('bt-clear-filters')!.addEventListener('click', () => {
    filters.reset();
    // A reset fires no change event, so the listener above would not run.
    renderStats(0);
  });
  previous.addEventListener('click', () => renderStats(page - 1));
  next.addEventListener('click', () => renderStats(page + 1));
  chartAll.addEventListener('click', () => chart());
  // A new size affects the curve alone, so the table is left as it is.
  new ResizeObserver(() => outcome && drawEquity(canvas, trades)).observe(canvas);

  return {
    take(finished) {
      outcome = finished;
      page = 0;
    },
    open() {
      // Comes before the drawing, because the canvas of a closed dialog has no size and
      // `drawEquity` would return at once.
      if (!dialog.open) dialog.showModal();
      renderStats(page);
    },
  };
}
