import type { Contract, MarketState } from '../../../feeds/types';
import type { ChartLevel } from '../../../market-time/types';
import type { JournalChoices } from '../../panel/choices';
import type { JournalPass } from '../../pass/record';
import { journalChartEntryMarker } from '../entry-marker-layer';
import type { EntryBlock, JournalTargets, TrackedJournalEntry } from '../types';
import { journalEntryGuard } from './entry-guards';
import { trackJournalChartEntry } from './tracked-entry';

/** Longest age in ms of the quote behind a marker. */
const quoteLife = 90_000;

/** Guards that hide the marker of an entry without ending it. */
const hiding: readonly EntryBlock['code'][] = [
  'timeframe-confluence',
  'fast-average-extension',
  'daily-fibonacci-reaction',
];

/** The entry that the chart follows from one pass to the next. */
export interface ChartEntry {
  /** Takes what the finished pass proposes, or ends the entry. */
  follow(pass: JournalPass): void;
  /** The entry on the price axis now, made with the choices that the trader has now. */
  marker(market: MarketState | undefined, now: number, choices: JournalChoices): ChartLevel | undefined;
  /** Another market, or a replay that went back. */
  forget(): void;
}

/** Follows the entries of one journal; `targets` are those that the trader chose for a contract. */
export function createChartEntry(targets: (contract: Contract | undefined) => JournalTargets): ChartEntry {
  let entry: TrackedJournalEntry | undefined;
  let isAllowed = false;

  const scopeOf = (contract: Contract | undefined, choices: JournalChoices) =>
    JSON.stringify([
      contract?.id,
      contract?.name,
      choices.horizon,
      choices.tradeMinutes,
      choices.rewardRisk,
      targets(contract),
    ]);
  // A live clock that was set back by a moment ends nothing.
  const readTime = (now: number, replay: boolean) => (replay ? now : Math.max(now, entry?.seenAt ?? now));

  return {
    follow({ market, bias, grades, trade }) {
      const { contract, choices, replay, live, quote } = market;
      const { direction } = bias.plan;
      const now = readTime(market.now, replay);
      const price = quote?.price;
      entry = trackJournalChartEntry(entry, {
        scope: scopeOf(contract, choices),
        now,
        live,
        price,
        direction,
        invalidatedSide: grades?.invalidatedSide,
        candidate: grades?.tracked,
      });
      const guard = journalEntryGuard(trade?.entry ?? {}, entry?.side ?? direction ?? 0, price, now);
      isAllowed = live && grades?.markerAllowed === true && (guard.allowed || !hiding.includes(guard.code));
    },
    marker(market, at, choices) {
      if (!market?.last || entry?.scope !== scopeOf(market.contract, choices)) return undefined;
      const { last, replayTime } = market;
      const replay = replayTime !== undefined;
      const live = isAllowed && (replay || Math.abs(at - last.time) <= quoteLife);
      const moment = { now: readTime(at, replay), price: last.price, live };
      const marker = journalChartEntryMarker(entry, moment);
      // A price that has touched the stop or the target between two passes ends the entry, wherever it goes then.
      if (live && !marker) entry = trackJournalChartEntry(entry, { scope: entry.scope, ...moment }) ?? entry;
      return marker;
    },
    forget() {
      entry = undefined;
      isAllowed = false;
    },
  };
}
