/*
 * Builds the Nasdaq-100 view into a root element and ties its parts together: quote feed, heatmap,
 * rankings, fundamentals, earnings, issuer panel and stock table. The feed reports back through
 * callbacks, and draw then repaints the parts from the feed's present quotes and the values of the
 * form controls, so no second copy of that state is kept here. In a dialog, reading starts with
 * open and stops with the dialog's close event; without one it starts during set-up. On Android
 * the view stops after drawing the built-in weights and asks for no quotes.
 */
import { render } from 'lit-html';
import type { NasdaqRow } from '../market-time/nasdaq-roster';
import { finvizHeatmapSessionDate } from '../providers/finviz/minute-returns/session';
import { promptForFinviz } from '../providers/finviz/permission';
import { finvizAccessKey } from '../providers/finviz/settings';
import { isAndroid } from '../shell/android';
import { host, type StorageChanges } from '../shell/host';
import { focusTitleFirst } from '../shell/layout/dialog-frame';
import { makeElement } from '../shell/make-element';
import { paintText } from '../shell/paint';
import { drawBreadthStrip } from './breadth/strip';
import { setupNasdaqFinvizEarnings } from './earnings/earnings';
import { describeNasdaqFinvizEarning } from './earnings/rows';
import { createNasdaqFeed, rankedRows } from './feed/feed';
import { setupNasdaqFundamentals } from './fundamentals/fundamentals';
import { createIssuerPart } from './issuer';
import { nasdaqLayout } from './layout';
import { describeMapStatus } from './map-status';
import { type PeriodKey, rollingMinutes } from './periods';
import { setupNasdaqRankings } from './rankings/rankings';
import { createStockTable, matchesSearch } from './stock-table';
import { createViewPart } from './view-part';

/** Where the view stands. */
export interface NasdaqViewOptions {
  /** The panel's dialog that holds it; without one the view fills a window of its own. */
  dialog?: HTMLDialogElement;
  /** Opens the form for the trader's Finviz access, where this window has one. */
  openFinviz?(): void;
}

/** The view of the Nasdaq-100. */
export interface NasdaqView {
  /** Shows the view and begins to read quotes. */
  open(): void;
  /** Shows the view with its calendar of earnings. */
  openEarnings(): void;
}

/**
 * The rank is the row's place in rankedRows, counted from 1. A row whose weight isn't a finite
 * number shows a dash but still takes up its place.
 */
const ranks = new Map(
  rankedRows.map(([symbol, , weight], index) => [symbol, Number.isFinite(weight) ? String(index + 1) : '—']),
);

/** Builds the view into an element. It works only while the trader sees it. */
export function setupNasdaq100(
  root: HTMLElement,
  { dialog, openFinviz }: NasdaqViewOptions = {},
): NasdaqView {
  // The layout has to stand in the root before the lookups below ask for its parts.
  render(nasdaqLayout(), root);
  const get = createViewPart(root);
  const button = (name: string) => get<HTMLButtonElement>(name);
  const choice = (name: string) => get<HTMLSelectElement | HTMLInputElement>(name);
  const mapPanel = get<HTMLDetailsElement>('heatmap-panel');
  const issuerPanel = get<HTMLDetailsElement>('issuer');
  const issuerSymbol = get<HTMLSelectElement>('issuer-symbol');
  // A view without a dialog counts as shown for as long as its window lives.
  const shown = () => !dialog || dialog.open;
  const say = (text: string) => paintText(get('status'), text);
  const mapPeriod = () => choice('heatmap-period').value as PeriodKey;

  // These callbacks use earnings, a constant that is set further down. That works because they
  // read it when called, so the feed must not report anything before set-up has got past that
  // line.
  const feed = createNasdaqFeed({
    shown,
    // A folded heatmap gives no period, which tells the feed that no map needs data.
    mapPeriod: () => (mapPanel.open ? mapPeriod() : undefined),
    say,
    changed: () => draw(),
    syncActions,
    earnings: events => earnings.setQuoteEvents(events),
  });
  // The parts call this when they have something new. A closed dialog isn't repainted; begin draws
  // it afresh when it opens again.
  const drawIfShown = () => {
    if (shown()) draw();
  };
  // The third argument is asked anew at each call, so closing the dialog or pausing the feed takes
  // effect without telling this part. On Android it gets no way to select an issuer.
  const fundamentals = setupNasdaqFundamentals(
    get,
    drawIfShown,
    () => shown() && !feed.paused && !isAndroid,
    isAndroid ? undefined : selectIssuer,
  );
  const earnings = setupNasdaqFinvizEarnings(get<HTMLDetailsElement>('earnings'), drawIfShown);
  const rankings = setupNasdaqRankings(get<HTMLDetailsElement>('rankings'), drawIfShown);
  const drawStocks = createStockTable(get<HTMLTableSectionElement>('rows'), ranks, selectIssuer);
  const drawIssuerPart = createIssuerPart(get);
  const drawIssuer = () => drawIssuerPart(fundamentals.readFinvizIssuer, feed.hasAccess);

  // Repaints the view from the present state, so it may be called at any time and as often as
  // needed. The search narrows the rows for the map status and the fundamentals, while the breadth
  // strip and the rankings keep to the whole index. The stock table gets all rows and the search
  // itself.
  function draw(): void {
    const { quotes } = feed;
    drawBreadthStrip(get, feed, rankedRows.length);
    drawIssuer();
    rankings.draw(rankedRows, quotes, isAndroid);
    const search = choice('search').value;
    const found = rankedRows.filter(row => matchesSearch(row, search));
    drawMapStatus(found);
    fundamentals.draw(found, quotes, mapPeriod(), rankedRows);
    // The coming earnings are read once per drawing, then looked up for each symbol; a stock
    // without an event yields undefined.
    const next = earnings.next();
    drawStocks(
      rankedRows,
      { all: choice('scope').value === 'all', search, sort: choice('sort').value },
      quotes,
      symbol => {
        const event = next.get(symbol);
        return event && describeNasdaqFinvizEarning(event);
      },
    );
  }

  // The line is for periods that move with the clock: "15" shows it, while "regular", "day" and
  // "week" hide it. With the map folded its text is left as it was.
  function drawMapStatus(rows: readonly NasdaqRow[]): void {
    const period = mapPeriod();
    const line = get('heatmap-price-status');
    line.hidden = rollingMinutes(period) === undefined;
    if (line.hidden || !mapPanel.open) return;
    // The session is judged at the time of the snapshot, so that the sentence fits the quotes on
    // show. Before the first snapshot the present time stands in.
    const trading = finvizHeatmapSessionDate(feed.snapshot?.fetchedAt ?? Date.now()) !== undefined;
    paintText(line, describeMapStatus(feed, rows, period, trading));
  }

  // Brings the buttons in line with the feed. Both the feed and the handlers here call it, so it
  // derives everything from the feed's flags and keeps nothing itself.
  function syncActions(): void {
    button('connect').hidden = feed.ready || isAndroid;
    button('refresh').disabled = !feed.ready || feed.busy;
    button('disconnect').disabled = !feed.ready;
  }

  // Setting the value from code fires no change event, so the issuer is drawn explicitly.
  // Scrolling comes last, once the panel is open and filled.
  function selectIssuer(symbol: string): void {
    issuerSymbol.value = symbol;
    issuerPanel.open = true;
    drawIssuer();
    issuerPanel.scrollIntoView({ block: 'nearest' });
  }

  // Runs at each opening. It draws first so that the weights are there while quotes are still on
  // their way. After a pause the earnings stay closed until the trader connects again.
  function begin(): void {
    draw();
    if (isAndroid) {
      say('Pondérations intégrées. Cotations Finviz indisponibles sur Android.');
      return;
    }
    if (!feed.paused) earnings.open();
    fundamentals.wake();
    void feed.restore();
  }

  // The counterpart of begin, for a closed dialog or a page that goes away. The parts remain
  // usable, as begin may follow.
  function rest(): void {
    feed.stop();
    earnings.close();
  }

  // Without access there is nothing to ask permission for, so the trader is led to the form, or
  // told where it is if this window has none.
  async function connect(): Promise<void> {
    if (!feed.hasAccess) {
      if (openFinviz) openFinviz();
      else say('Dans la fenêtre principale Quorvantelis, ouvre API Data → Finviz et active l’accès Elite.');
      return;
    }
    button('connect').disabled = true;
    try {
      // The trader may close the dialog while the prompt waits, so shown is checked after the
      // answer and not before.
      if (!(await promptForFinviz('finvizElite'))) say('Autorisation Finviz Elite refusée dans Chrome.');
      else if (shown()) {
        // The feed resumes first because the condition given to the fundamentals reads
        // feed.paused.
        feed.resume();
        earnings.open();
        fundamentals.wake();
        await feed.restore();
      }
    } catch {
      say('Impossible de connecter Finviz Elite.');
    }
    // Reached after success, refusal and failure alike, so the button can't stay locked.
    button('connect').disabled = false;
  }

  // Moves the view to a window of its own. The dialog closes only once that window exists; its
  // close event then puts this view to rest. A browser without the windows interface ends in the
  // same message as a refusal.
  async function detach(): Promise<void> {
    button('detach').disabled = true;
    try {
      const { windows, runtime } = host();
      const url = runtime!.getURL('nasdaq100.html');
      const opened = await windows?.create({ url, type: 'popup', width: 1230, height: 780 });
      if (!opened) throw new Error('Fenêtre refusée.');
      dialog?.close();
    } catch {
      say('Impossible d’ouvrir la fenêtre Nasdaq-100.');
    }
    button('detach').disabled = false;
  }

  // Called once during set-up; a second call would double the listeners and the issuer options.
  function wire(): void {
    button('detach').hidden = !dialog || isAndroid;
    if (isAndroid) {
      // The phone only knows the weights: what needs Finviz would stay empty.
      root.dataset.weightsOnly = '';
      choice('heatmap-grouping').value = 'none';
    }
    issuerSymbol.append(
      ...rankedRows.map(([value, company]) =>
        makeElement(document, 'option', { value }, `${value} · ${company}`),
      ),
    );
    button('connect').addEventListener('click', () => void connect());
    button('refresh').addEventListener('click', () => void feed.refresh());
    button('disconnect').addEventListener('click', () => {
      feed.pause();
      earnings.close();
      syncActions();
      say('Cotations Finviz en pause.');
      draw();
    });
    button('detach').addEventListener('click', () => void detach());
    button('close').addEventListener('click', () => (dialog ? dialog.close() : window.close()));
    for (const name of ['scope', 'sort']) choice(name).addEventListener('change', draw);
    choice('search').addEventListener('input', draw);
    issuerSymbol.addEventListener('change', drawIssuer);
    // A new period or a folded or unfolded map changes what the feed has to read, so the feed is
    // told before the view is drawn.
    const followMap = () => {
      if (!shown()) return;
      feed.followMap();
      draw();
    };
    choice('heatmap-period').addEventListener('change', followMap);
    mapPanel.addEventListener('toggle', followMap);
    issuerPanel.addEventListener('toggle', drawIssuer);

    // The close event covers each way of closing: the button, the Escape key and the move to a
    // window.
    dialog?.addEventListener('close', rest);
    // When the page goes, the parts are disposed of as well as stopped.
    addEventListener('pagehide', () => {
      rest();
      fundamentals.dispose();
      earnings.dispose();
    });
    // Session storage is shared by the extension's windows, so access granted in one of them
    // revives the feed in another.
    host().storage.session.onChanged.addListener((changes: StorageChanges) => {
      if (changes[finvizAccessKey] && shown() && !isAndroid) void feed.restore();
    });
  }

  wire();
  syncActions();
  // A dialog waits for open, so that nothing is read before the trader asks for it.
  if (!dialog) begin();

  // The title is prepared before showModal, which settles the focus as it opens. A dialog that is
  // already open is not shown again, but begin still runs.
  const open = () => {
    if (dialog) focusTitleFirst(dialog);
    if (dialog && !dialog.open) dialog.showModal();
    begin();
  };
  return {
    open,
    openEarnings() {
      // The view has to be visible first, since a section in a closed dialog can't be scrolled to.
      open();
      const section = get<HTMLDetailsElement>('earnings');
      section.open = true;
      section.scrollIntoView();
    },
  };
}
