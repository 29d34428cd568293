import { minute } from '../../../market-time/time/clock';
import type { Bar } from '../../../market-time/types';
import { type HeldTrade, replayTradeExcursion } from '../replay/excursion';
import type { Excursions } from '../types';
import { blockLength, loadPriceBucket, type PriceBlock, partOfBlock, unlessFinal } from './price-blocks';
import { readFailure } from './read-failure';
import type { ClosedTrade, ContractLookup } from './types';

/** The token that reads also sends the orders: a run must leave room under the broker's rate limit. */
const readsPerRun = 14;
const keptBlocks = 48;

type Measurable = ClosedTrade & HeldTrade;

interface Run {
  trades: Measurable[];
  token: string;
  abort: AbortController;
  reads: number;
}

const keyOf = ({ contractId, entry, exit, direction, quantity }: ClosedTrade) =>
  JSON.stringify([contractId, entry.time, entry.price, exit.time, exit.price, direction, quantity]);

const hasEntry = (trade: ClosedTrade): trade is Measurable => Number.isFinite(trade.entry.time);

/** Measures MAE and MFE of closed trades on the broker's price history, and remembers them. */
export function createExcursions(lookup: ContractLookup, changed: () => void) {
  const measured = new Map<string, Excursions>();
  const blocks = new Map<string, PriceBlock>();
  let current: Run | undefined;
  let status = '';

  async function blockAt(run: Run, { contractId, entry, exit }: Measurable, start: number) {
    const key = `${contractId}:${start}`;
    const known = blocks.get(key);
    const [from, to] = [Math.max(entry.time, start), Math.min(exit.time, start + blockLength)];
    if (known && known.start <= from && known.end >= to) return known;
    if (++run.reads > readsPerRun) return undefined;
    const { signal } = run.abort;
    const held = run.trades
      .filter(trade => trade.contractId === contractId)
      .map(trade => ({ start: trade.entry.time, end: trade.exit.time }));
    const part = partOfBlock(start, held);
    const block = await loadPriceBucket({ contractId, token: run.token, signal }, part).catch(unlessFinal);
    signal.throwIfAborted();
    if (block) blocks.set(key, block);
    return block;
  }

  /** Nothing when a part of the trade's time could not be read; an empty record when no bar lies inside it. */
  async function measure(run: Run, trade: Measurable): Promise<Excursions | undefined> {
    const { contractId, entry, exit } = trade;
    let bars: Bar[] = [];
    let minuteEstimate = false;
    const first = Math.floor(entry.time / blockLength) * blockLength;
    for (let start = first; start < exit.time; start += blockLength) {
      const block = await blockAt(run, trade, start);
      if (!block) return undefined;
      const inside = block.bars.filter(({ time }) => time > entry.time && time + block.step <= exit.time);
      minuteEstimate ||= block.step === minute && inside.length > 0;
      bars = bars.concat(inside);
    }
    const excursion = replayTradeExcursion(bars, trade, lookup(contractId));
    return excursion ? { ...excursion, minuteEstimate } : {};
  }

  async function measureAll(run: Run): Promise<string> {
    const { trades } = run;
    let completed = 0;
    for (const trade of trades) {
      const excursion = await measure(run, trade);
      if (run.reads > readsPerRun) break;
      if (excursion) measured.set(keyOf(trade), excursion);
      if (excursion?.mae !== undefined) completed++;
    }
    const lacking = completed < trades.length ? ' Certaines clôtures manquent de bougies exploitables.' : '';
    const more = run.reads > readsPerRun ? ' Relance le calcul pour poursuivre.' : '';
    return `${completed} MAE/MFE calculé(s).${lacking}${more}`;
  }

  return {
    status: () => status,
    isLoading: () => current !== undefined,
    /** The trade with what has been measured of it. */
    complete: (trade: ClosedTrade): ClosedTrade => ({ ...trade, ...measured.get(keyOf(trade)) }),
    cancel(): void {
      current?.abort.abort();
      current = undefined;
      status = '';
    },
    /** Measures the trades that have an entry and no result yet. Never fails. */
    async load(trades: readonly ClosedTrade[], token: string): Promise<void> {
      const wanted = trades.filter(hasEntry).filter(trade => !measured.has(keyOf(trade)));
      if (current || !wanted.length) return;
      const run = (current = { trades: wanted, token, abort: new AbortController(), reads: 0 });
      status = 'Calcul MAE/MFE · chargement des bougies…';
      changed();
      const outcome = await measureAll(run).catch(error => `MAE/MFE · ${readFailure(error)}`);
      if (current === run) [current, status] = [undefined, outcome];
      for (const key of [...blocks.keys()].slice(0, -keptBlocks)) blocks.delete(key);
      changed();
    },
  };
}
