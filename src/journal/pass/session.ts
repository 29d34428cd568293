/*
 * Gathers what the running session says for one pass, in words and in readings. The function that
 * createSessionStep hands back holds one reader of the session windows, which lives on from pass
 * to pass; the rest is worked out again from the market it is given. Futures follow the Globex
 * bounds and a cue, while stocks follow the regular or extended hours of New York and get neither
 * a cue nor a window bias. The trading session found first gives the price impulse its start.
 */
import { type OpeningTest, sessionOpeningTests } from '../../market-time/levels/session-levels';
import { globexBounds, sessionClock } from '../../market-time/time/clock';
import { ibkrEquityBounds, ibkrEquityExtendedBounds } from '../../market-time/time/equity-bounds';
import type { Span } from '../../market-time/types';
import { journalPriceImpulse } from '../arguments/texts';
import { priceImpulse } from '../readings/price-impulse';
import { openingGapCue } from '../session/gap-cue';
import { readJournalOpeningGap } from '../session/opening-gap';
import { sessionCue } from '../session/session-cue';
import type { SessionCue } from '../session/types';
import { readVwapBias } from '../session/vwap';
import { createSessionBiasReader } from '../session/window-bias';
import type { PassMarket, PassSession } from './record';

const day = { key: '1d' };
/**
 * In minutes, 570, to be compared with the `minute` of the session clock.
 */
const cashOpen = 9 * 60 + 30;

/** The session whose trading counts at the time of a pass; nothing while the market is closed. */
function tradingSession({ state, now, equity, extended }: PassMarket, cue?: SessionCue): Span | undefined {
  // For futures, a cue must say that nothing trades to take the session away; without a cue the
  // Globex bounds hold.
  if (!equity) return cue && !cue.context.isTrading ? undefined : globexBounds(now);
  const regularHours = state?.regularHours;
  if (!extended) return ibkrEquityBounds(day, now, regularHours);
  return ibkrEquityExtendedBounds(day, now, { regularHours, extendedHours: extendedHours(state) });
}

/**
 * In a replay the extended hours of the state are withheld, so the bounds are asked without them.
 */
const extendedHours = (state: PassMarket['state']) =>
  state?.replayTime === undefined ? state?.extendedHours : undefined;

/** The session of a stock in words. */
function equityLine({ state, now, extended }: PassMarket): string {
  const regularHours = state?.regularHours;
  // The regular session is ruled out first, so the last line sees times outside it and the opening
  // minute alone tells its two sides apart: minute 500 is before 570 and gives the pre-market,
  // minute 1000 the after-market.
  if (ibkrEquityBounds(day, now, regularHours)) return 'Séance régulière de New York ouverte.';
  if (!extended) return 'Séance régulière de New York fermée.';
  if (!ibkrEquityExtendedBounds(day, now, { regularHours, extendedHours: extendedHours(state) }))
    return 'Séance étendue de New York fermée.';
  return `${sessionClock(now).minute < cashOpen ? 'Pré-marché' : 'Après-marché'} · New York`;
}

/** What the last hour did with the opening prices of the day. */
function openingTests({
  sources: { minutes },
  now,
  tickSize = 0,
  quote,
}: PassMarket): readonly OpeningTest[] {
  return minutes ? sessionOpeningTests(minutes, now, tickSize, quote?.price) : [];
}

/** Reads what the running session says. The step remembers the reading of the session windows. */
export function createSessionStep(): (market: PassMarket) => PassSession {
  const readSessionBias = createSessionBiasReader();
  return market => {
    const { state, now, live, quoted, quote, equity, extended, nasdaq, tickSize, settings, sources } = market;
    const { minutes, repairedMinutes } = sources;
    const regularHours = state?.regularHours;
    const cue = equity ? undefined : sessionCue(now);

    // A pass that isn't live has no session here, and therefore no impulse either.
    const session = live ? tradingSession(market, cue) : undefined;
    const impulse =
      session &&
      priceImpulse(minutes, { now, quote, tickSize, sessionStart: session.start, repairedMinutes });
    // The gap is read even when the pass isn't live, but then without the quote.
    const gap = readJournalOpeningGap(minutes, now, {
      tickSize,
      quote: live ? quote : undefined,
      equity,
      regularHours,
    });

    // A VWAP setting of 0 turns the reading off, even when there is a quote.
    const vwapActive = quoted && settings.technical.vwap > 0;
    const hours = { equity, regularHours, extended, extendedHours: extendedHours(state), repairedMinutes };
    return {
      cue,
      line: equity ? equityLine(market) : (cue?.text ?? ''),
      bias:
        live && !equity
          ? readSessionBias(minutes, now, {
              tickSize,
              settings: settings.sessions,
              nq: nasdaq,
              context: cue?.context,
            })
          : undefined,
      gap,
      gapCue: openingGapCue(gap),
      openingTests: openingTests(market),
      vwapActive,
      vwap: vwapActive ? readVwapBias(minutes, now, quote?.price, tickSize, hours) : undefined,
      impulse: journalPriceImpulse(impulse),
    };
  };
}
