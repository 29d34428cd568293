/*
 * Turns a panel reading and the trader's choices into the `PassMarket` from which the other steps
 * of a pass work. It gathers the units that somebody needs, has their bars read through
 * `readSources`, and derives flags such as `quoted` and `extended` from the reading. It keeps no
 * state between calls.
 */
import type { Contract } from '../../feeds/types';
import type { PanelReading } from '../../tables-alerts/panel-pass';
import type { JournalChoices } from '../panel/choices';
import type { JournalReaders } from '../readers';
import type { JournalSettings } from '../types';
import { supplementalNames } from '../units';
import type { JournalDemand, PassMarket } from './record';
import { readSources } from './sources';

/** What a pass reads beside the shown market. */
export interface MarketNeeds {
  readers: JournalReaders;
  choices: JournalChoices;
  settings: JournalSettings;
  wanted: ReadonlySet<JournalDemand>;
  /** Units of the quote cards on screen. */
  cards: ReadonlySet<string>;
  isNasdaq(contract: Contract | undefined): boolean;
}

/** Reads the shown market, its bars and the trader's choices for one pass. */
export function readMarket(reading: PanelReading, needs: MarketNeeds): PassMarket {
  const { market, now, replay, live, equity, price } = reading;
  const { readers, choices, settings, wanted, cards, isNasdaq } = needs;
  const ideaUnits = readers.ideaUnits?.() ?? [];
  // One reason is enough to read a unit: it is enabled, supplemental, on a quote card or used by
  // an idea. So a card keeps its bars when the trader switches its unit off.
  const sources = readSources(
    reading,
    readers,
    key => choices.enabled(key) || key in supplementalNames || cards.has(key) || ideaUnits.includes(key),
  );
  const { daily } = sources;
  // A quote later than `now` leaves `live` as it is but clears `quoted`, and a replay never counts
  // as `extended`.
  return {
    state: market,
    contract: market?.contract,
    now,
    replay,
    live,
    quoted: live && price !== undefined && price.time <= now,
    equity,
    extended: equity && market?.replayTime === undefined && market?.equityExtendedHours === true,
    nasdaq: isNasdaq(market?.contract),
    tickSize: market?.contract?.tickSize,
    quote: price,
    choices,
    settings,
    wanted,
    sources,
    day: daily?.current ?? daily?.closed.at(-1),
  };
}
