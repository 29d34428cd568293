/*
 * Runs one statistics dialog, from reading its source through `selectTrades` to painting each
 * part. Two variables hold the state: `place` is where the trader has gone, and `shown` is the
 * last reading with its selection. Changed filters and the month, day and page buttons go through
 * `go`, which updates `place` and calls `draw`. The curve and the open positions can also be
 * redrawn alone from `shown`, so `draw` sets it before calling them.
 */
import { watchCanvasSize } from '../../../chart/canvas-size';
import { sessionClock } from '../../../market-time/time/clock';
import { paintAttribute, paintDisabled, paintHidden, paintText } from '../../../shell/paint';
import { shiftMonth } from '../figures/calendar';
import { amount } from '../figures/formats';
import type { OpenTradeJournal } from '../journal/journal-dialog';
import { statsReport } from '../report/content';
import { downloadStatsPdf } from '../report/stats-pdf';
import type { Closing } from '../types';
import { plotPerformance } from './curve';
import { setupFilterFields } from './filter-fields';
import { drawCalendar, drawClosings, drawDays, drawDuration, drawTiles } from './lists';
import { partsOf } from './parts';
import { createResultDistribution } from './result-distribution';
import { type Place, selectTrades, type TradeSelection } from './selection';
import type { TradeReading, TradeSource } from './source';

const start: Place = { month: '', day: '', page: 0 };

/** The statistics of one source's closings. `onPage` is told the closings in sight after each drawing. */
export function setupTradeStats<Row extends Closing>(
  dialog: HTMLDialogElement,
  source: TradeSource<Row>,
  openJournal: OpenTradeJournal,
  onPage?: (closings: readonly Row[], owner: number | undefined) => void,
) {
  const part = partsOf(dialog);
  // A new sort order keeps the month and the day and returns to the first page. Any other filter
  // may remove the closings that the place refers to, so it starts over.
  const fields = setupFilterFields(part, name => go(name === 'sort' ? { page: 0 } : start));
  const distribution = createResultDistribution(part);
  const curve = part<HTMLCanvasElement>('curve');
  const curveSize = watchCanvasSize(curve, drawCurve);
  let place = start;
  let shown: { reading: TradeReading<Row>; selection: TradeSelection<Row> } | undefined;

  function go(change: Partial<Place>): void {
    // Makes a new object instead of changing the old one, since `place` may be `start`, which is
    // shared by all dialogs.
    place = { ...place, ...change };
    draw();
  }

  function read(): TradeReading<Row> {
    const { from, to } = fields.read();
    const reading = source.read(from, to, place.month);
    // Compared with the reading drawn last. A source that gives no owner has undefined on both
    // sides, also at the first reading, and so never counts as another account.
    const another = reading.owner !== shown?.reading.owner;
    if (another) place = start;
    fields.offer(reading.choices, another);
    return reading;
  }

  function draw(): void {
    if (!dialog.open) return;
    const reading = read();
    // The fields are read again because `read` may just have offered other choices and thereby
    // changed the chosen session.
    const selection = selectTrades(reading, fields.read(), place, Date.now());
    const { summary, unit, day } = selection;
    shown = { reading, selection };
    // Takes over the day as `selectTrades` accepted it. A day without closings comes back empty
    // and is forgotten, so later data cannot choose it again by itself.
    place = { ...place, day };
    paintText(part('status'), selection.status);
    paintDisabled(part<HTMLButtonElement>('export-pdf'), !selection.exportable);
    drawTiles(part('metrics'), selection.tiles);
    drawOpenPositions();
    distribution.draw(selection);
    drawDuration(part, selection.bins);
    // Pressing the chosen day once more clears the choice.
    drawCalendar(part, selection, pressed => go({ day: pressed === day ? '' : pressed, page: 0 }));
    drawDays(part('days'), selection);
    drawJournalPage(reading, selection);
    // Has to be settled before `drawCurve`, which skips a hidden canvas. Fewer than two points
    // make no line.
    paintHidden(curve, summary.curve.length < 2);
    paintAttribute(curve, 'aria-label', `Courbe des clôtures cumulées. Total ${amount(summary.net, unit)}.`);
    drawCurve();
  }

  function drawCurve(): void {
    // The size watcher can call this at any moment, so it checks for itself that the dialog is
    // open, that something has been drawn and that the canvas has a width.
    if (!dialog.open || !shown || curve.hidden || !curveSize.read().width) return;
    plotPerformance(curve, shown.selection.summary.curve, shown.selection.unit);
  }

  function drawOpenPositions(): void {
    if (!dialog.open || !shown) return;
    // Asks the last reading again with the present filters, which lets the open position move
    // without computing the closings anew.
    const { scope, tiles } = shown.reading.openPositions(fields.read());
    paintText(part('open-scope'), scope);
    drawTiles(part('open-metrics'), tiles);
  }

  function drawJournalPage(reading: TradeReading<Row>, { journal, unit, day }: TradeSelection<Row>): void {
    // An empty journal still has one page and shows 1 / 1. With 250 closings and a page size of
    // 100 there are 3 pages; a `place.page` of 5 is lowered to index 2, and the slice from 200 to
    // 300 holds the last 50.
    const pages = Math.max(1, Math.ceil(journal.length / source.pageSize));
    const page = Math.min(place.page, pages - 1);
    const closings = journal.slice(page * source.pageSize, (page + 1) * source.pageSize);
    // Stores the page really shown, so that `prev` counts from there and not from a page beyond
    // the end.
    place = { ...place, page };
    paintHidden(part('clear-day'), !day);
    if (day) paintText(part('clear-day'), `${day} · Afficher toutes les clôtures filtrées`);
    paintDisabled(part<HTMLButtonElement>('prev'), page === 0);
    paintDisabled(part<HTMLButtonElement>('next'), page === pages - 1);
    paintText(part('pages'), `${page + 1} / ${pages}`);
    drawClosings(part('orders'), closings, unit, closing =>
      openJournal(closing, {
        ...reading.journal(closing),
        pnl: amount(closing.net, unit),
        windowDocument: dialog.ownerDocument,
      }),
    );
    onPage?.(closings, reading.owner);
  }

  function exportPdf(): void {
    if (!shown?.selection.exportable) return;
    try {
      const filters = fields.read();
      const today = sessionClock(Date.now()).date;
      const report = statsReport(shown.selection, {
        title: source.title,
        today,
        filters,
        label: fields.label,
        open: shown.reading.openPositions(filters),
        distribution: distribution.result(),
        method: [...part('method').querySelectorAll('p')].map(paragraph => paragraph.textContent ?? ''),
      });
      // A text pattern replaces only the first space, which is enough for `Replay Stat`: the file
      // name begins with `Replay-Stat-`.
      downloadStatsPdf(report, `${source.title.replace(' ', '-')}-${today}.pdf`, dialog.ownerDocument);
      // Clears the message of an earlier failure.
      paintText(part('export-status'), '');
    } catch {
      paintText(part('export-status'), 'Impossible de générer le PDF.');
    }
  }

  // Counts from the month on display, because `place.month` is empty while the latest month is
  // shown. Before the first drawing there is no such month, and a press does nothing.
  const turnMonth = (by: number) => shown && go({ month: shiftMonth(shown.selection.month.key, by) });
  const buttons = {
    'export-pdf': exportPdf,
    'month-prev': () => turnMonth(-1),
    'month-next': () => turnMonth(1),
    'month-today': () => go({ month: sessionClock(Date.now()).date.slice(0, 7) }),
    'clear-day': () => go({ day: '', page: 0 }),
    // Needs no lower bound: the button is disabled on the first page, and a disabled button gets
    // no clicks. `next` is held in the same way on the last page.
    prev: () => go({ page: place.page - 1 }),
    next: () => go({ page: place.page + 1 }),
  };
  // Each key must be the end of a button's id in the dialog; for an absent element `part` gives
  // null, and setup would throw here.
  for (const [name, press] of Object.entries(buttons)) part(name).addEventListener('click', press);
  return { draw, drawOpenPositions };
}
