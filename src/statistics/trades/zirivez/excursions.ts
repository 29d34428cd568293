import { minute } from '../../../market-time/time/clock';
import type { Bar } from '../../../market-time/types';
import { type HeldTrade, replayTradeExcursion } from '../replay/excursion';
import type { Excursions } from '../types';
import { blockLength, loadPriceBucket, type PriceBlock, unlessFinal, wholeMinutes } from './price-blocks';
import { readFailure } from './read-failure';
import type { ClosedTrade, ContractLookup } from './types';

/** The token that reads also sends the orders: a run must leave room under the broker's rate limit. */
const readsPerRun = 14;
/** Each answer waits for its turn on a busy page. The browser's other connections stay free for the orders. */
const readsAtOnce = 3;
const keptBlocks = 48;

type Measurable = ClosedTrade & HeldTrade;

interface Run {
  trades: Measurable[];
  token: string;
  abort: AbortController;
}

const keyOf = ({ contractId, entry, exit, direction, quantity }: ClosedTrade) =>
  JSON.stringify([contractId, entry.time, entry.price, exit.time, exit.price, direction, quantity]);

const hasEntry = (trade: ClosedTrade): trade is Measurable => Number.isFinite(trade.entry.time);

/** The blocks in which a trade was held. */
function blocksOf({ contractId, entry, exit }: Measurable) {
  const first = Math.floor(entry.time / blockLength) * blockLength;
  return Array.from({ length: Math.ceil((exit.time - first) / blockLength) }, (_, index) => {
    const start = first + index * blockLength;
    const held = { start: Math.max(entry.time, start), end: Math.min(exit.time, start + blockLength) };
    return { key: `${contractId}:${start}`, contractId, held };
  });
}

type HeldBlock = ReturnType<typeof blocksOf>[number];

/** Measures MAE and MFE of closed trades on the broker's price history, and remembers them. */
export function createExcursions(lookup: ContractLookup, changed: () => void) {
  const measured = new Map<string, Excursions>();
  const blocks = new Map<string, PriceBlock>();
  let current: Run | undefined;
  let status = '';

  function knownBlock({ key, held }: HeldBlock): PriceBlock | undefined {
    const known = blocks.get(key);
    return known && known.start <= held.start && known.end >= held.end ? known : undefined;
  }

  /** Reads the blocks that the trades lack, in their order. False when some are left for another run. */
  async function readBlocks({ trades, token, abort: { signal } }: Run): Promise<boolean> {
    const needed = trades.flatMap(blocksOf);
    const lacking = [...new Map(needed.filter(one => !knownBlock(one)).map(one => [one.key, one])).values()];
    const queue = lacking.slice(0, readsPerRun);
    async function readNext(): Promise<void> {
      const { key, contractId } = queue.shift()!;
      const part = wholeMinutes(needed.filter(one => one.key === key).map(({ held }) => held));
      const block = await loadPriceBucket({ contractId, token, signal }, part).catch(unlessFinal);
      signal.throwIfAborted();
      if (block) blocks.set(key, block);
      if (queue.length) await readNext();
    }
    await Promise.all(queue.slice(0, readsAtOnce).map(readNext));
    return lacking.length <= readsPerRun;
  }

  /** Nothing when a part of the trade's time has not been read; an empty record when no bar lies inside it. */
  function measure(trade: Measurable): Excursions | undefined {
    const { contractId, entry, exit } = trade;
    let bars: Bar[] = [];
    let minuteEstimate = false;
    for (const block of blocksOf(trade).map(knownBlock)) {
      if (!block) return undefined;
      const inside = block.bars.filter(({ time }) => time > entry.time && time + block.step <= exit.time);
      minuteEstimate ||= block.step === minute && inside.length > 0;
      bars = bars.concat(inside);
    }
    const excursion = replayTradeExcursion(bars, trade, lookup(contractId));
    return excursion ? { ...excursion, minuteEstimate } : {};
  }

  async function measureAll(run: Run): Promise<string> {
    let completed = 0;
    const isWhole = await readBlocks(run).finally(() => {
      // After a refusal the other reads end too; what had arrived still counts.
      run.abort.abort();
      for (const trade of run.trades) {
        const excursion = measure(trade);
        if (excursion) measured.set(keyOf(trade), excursion);
        if (excursion?.mae !== undefined) completed++;
      }
    });
    const lacking =
      completed < run.trades.length ? ' Certaines clôtures manquent de bougies exploitables.' : '';
    return `${completed} MAE/MFE calculé(s).${lacking}${isWhole ? '' : ' Relance le calcul pour poursuivre.'}`;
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
      const run = (current = { trades: wanted, token, abort: new AbortController() });
      status = 'Calcul MAE/MFE · chargement des bougies…';
      changed();
      const outcome = await measureAll(run).catch(error => `MAE/MFE · ${readFailure(error)}`);
      if (current === run) [current, status] = [undefined, outcome];
      for (const key of [...blocks.keys()].slice(0, -keptBlocks)) blocks.delete(key);
      changed();
    },
  };
}
