import { watchCanvasSize } from '../../../chart/canvas-size';
import { drawSessionChart } from '../../../chart/quick-views/session-chart';
import { ZirivezError } from '../../../feeds/zirivez/zirivez-rest';
import type { StorageArea } from '../../../shell/host';
import { moveAside } from '../../../shell/windows/move-aside';
import { failureText } from '../../failure-text';
import type { Closing, TradeChart } from '../types';
import { partsOf } from '../view/parts';
import { type JournalSource, tradeJournalKey } from './journal-key';
import { setupNotes } from './notes';
import { chartStatus, executionText, isKnown } from './texts';

/** Where a trade comes from, and how to get the market around it. */
export interface JournalOrigin {
  source: JournalSource;
  /** The account or the replay. */
  scope: string | number;
  loadChart(signal: AbortSignal): Promise<TradeChart | undefined>;
}

/** Opens a trade's journal in the window whose page is given; `pnl` is its result as the caller writes it. */
export type OpenTradeJournal = (
  trade: Closing,
  options: JournalOrigin & { pnl: string; windowDocument: Document },
) => void;

interface Visit {
  trade: Closing;
  chart: TradeChart;
  ending: AbortController;
  /** Set while the dialog stands in another window. */
  bringBack?: () => void;
}

const noCandles: TradeChart = { bars: [], step: 1000 };

/** The journal of one trade at a time: its chart and the trader's notes. */
export function setupTradeJournal(
  dialog: HTMLDialogElement,
  storage: Pick<StorageArea, 'get' | 'set'>,
): OpenTradeJournal {
  const part = partsOf(dialog);
  const notes = setupNotes(part, storage);
  const canvas = part<HTMLCanvasElement>('chart');
  const size = watchCanvasSize(canvas, draw);
  let visit: Visit | undefined;

  function draw(): void {
    if (!visit || !dialog.open) return;
    const { trade, chart } = visit;
    const executions = [
      { fill: trade.entry, label: 'Entrée', color: '#83cfff' },
      { fill: trade.exit, label: 'Sortie', color: '#ffd681' },
    ].flatMap(({ fill, ...look }) => (isKnown(fill) ? { time: fill.time, price: fill.price, ...look } : []));
    size.read();
    drawSessionChart(canvas, chart.bars, chart.tickSize, { executions, interval: chart.step });
  }

  async function showChart(opened: Visit, { source, loadChart }: JournalOrigin): Promise<void> {
    let failure = '';
    try {
      opened.chart = (await loadChart(opened.ending.signal)) ?? noCandles;
    } catch (error) {
      failure = error instanceof ZirivezError ? error.message : failureText(error, 'Lecture impossible.');
    }
    if (visit !== opened) return;
    draw();
    part('chart-status').textContent = chartStatus(opened.chart, opened.trade, source, failure);
  }

  function close(): void {
    const ended = visit;
    visit = undefined;
    ended?.ending.abort();
    dialog.close();
    ended?.bringBack?.();
  }

  function askToClose(event: Event): void {
    event.preventDefault();
    if (notes.saving()) return;
    const question = 'Fermer sans enregistrer les modifications du journal?';
    if (!notes.unsaved() || dialog.ownerDocument.defaultView?.confirm(question)) close();
  }

  /** A window that goes away can't ask: what was typed comes back to the main page. */
  function leaveWindow(): void {
    if (!visit || !notes.unsaved()) {
      close();
      return;
    }
    visit.bringBack?.();
    visit.bringBack = undefined;
    dialog.removeAttribute('open');
    dialog.showModal();
    draw();
  }

  part('close').addEventListener('click', askToClose);
  dialog.addEventListener('cancel', event => {
    if (event.cancelable) askToClose(event);
  });
  // The browser lets no page refuse Escape twice in a row: it closes the dialog, and the question comes then.
  dialog.addEventListener('close', event => {
    if (!visit || dialog.open) return;
    dialog.showModal();
    askToClose(event);
  });

  return (trade, options) => {
    if (dialog.open) return;
    const { source, scope, pnl, windowDocument } = options;
    visit = { trade, chart: noCandles, ending: new AbortController() };
    const { signal } = visit.ending;
    const side = trade.direction > 0 ? 'Long' : 'Short';
    part('title').textContent = `${trade.contract} · ${side} · Clôture #${trade.id}`;
    part('summary').textContent = `${source} · ${trade.quantity} ct · PnL ${pnl}`;
    part('entry').textContent = executionText(trade.entry);
    part('exit').textContent = executionText(trade.exit);
    part('chart-status').textContent = 'Chargement des bougies…';
    void notes.load(tradeJournalKey(source, scope, trade), signal);
    if (dialog.ownerDocument !== windowDocument) {
      visit.bringBack = moveAside(dialog, moved => windowDocument.body.append(moved));
      windowDocument.defaultView?.addEventListener('pagehide', leaveWindow, { once: true, signal });
    }
    dialog.showModal();
    draw();
    void showChart(visit, options);
  };
}
