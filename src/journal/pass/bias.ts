/*
 * Builds the technical plan for the trader's horizon from the rows of its units, lays the session
 * over it and sends the result through the chain of adjustments. The general horizon weighs its
 * own list of units, while the others go through unitPlan, which keeps each plan it makes. The
 * returned functions hold on to the units, session and settings of this call, so they answer for
 * this pass alone.
 */
import type { MarketIndexReading, NewsBias } from '../adjustments/types';
import { generalBiasFrames } from '../analysis/bias-weights';
import { commentaryBiasFrames } from '../outlook/bias-frames';
import { commentaryGeneralOutlook, commentaryOutlook } from '../outlook/horizon-outlook';
import type { JournalReaders } from '../readers';
import { applySessionOutlook } from '../session/session-outlook';
import type { JournalPlan } from '../types';
import { frameDuration } from '../unit-window';
import { outlookHorizons } from '../units';
import type { BiasChain, BiasMoment } from './bias-chain';
import type { PassBias, PassMarket, PassSession, PassUnits } from './record';

/** What counts as the length of a horizon whose main unit has none. */
const usualLength = 30 * 60_000;

/** What the bias is made from beside the groups before it. */
export interface BiasNeeds {
  chain: BiasChain;
  readers: JournalReaders;
  news?: NewsBias;
  indices?: MarketIndexReading;
}

/** The unit that leads a horizon. */
export const leadUnit = (horizon: string): string =>
  Object.keys(outlookHorizons[horizon] ?? outlookHorizons['15m'])[0];

/** Reads the bias of the trader's horizon and adjusts it. */
export function readBias(
  market: PassMarket,
  session: PassSession,
  units: PassUnits,
  { chain, readers, news, indices }: BiasNeeds,
): PassBias {
  const { choices, settings, tickSize, live, quote } = market;
  const { horizon } = choices;
  const general = horizon === 'general';
  const side = readers.position?.()?.side ?? 0;
  const price = quote?.price;

  // Plans live as long as the pass. The active and the plain plan of one unit have separate names,
  // such as "15m/true" and "15m/false", because their inputs differ.
  const plans = new Map<string, JournalPlan>();
  // Unless active, a plan is made without day levels, live price or the side of the open position,
  // so it speaks for the unit alone.
  function unitPlan(key: string, active = false): JournalPlan {
    const name = `${key}/${active}`;
    let plan = plans.get(name);
    if (!plan) {
      const rows = commentaryBiasFrames(key, settings).filter(choices.enabled).map(units.row);
      const outlook = commentaryOutlook(rows, active ? units.dayLevels : [], {
        horizon: key,
        settings,
        price: active && live ? price : undefined,
        tickSize,
        positionSide: active ? side : 0,
      });
      plan = applySessionOutlook(outlook, session.bias, { horizon: key });
      plans.set(name, plan);
    }
    return plan;
  }

  function generalPlan() {
    // A unit needs both its switch and a weight above zero; one without a weight fails the
    // comparison and drops out.
    const rows = generalBiasFrames
      .filter(key => choices.enabled(key) && settings.horizons.general?.[key] > 0)
      .map(units.row);
    const { dayLevels, confluence } = units;
    const outlook = commentaryGeneralOutlook(rows, { price, tickSize, dayLevels, confluence }, settings);
    return { rows, technical: applySessionOutlook(outlook, session.bias, { horizon }) };
  }

  // The general horizon has no leading unit, so mainKey and main stay undefined and readers must
  // fall back on something else.
  const mainKey = general ? undefined : leadUnit(horizon);
  const main = mainKey === undefined ? undefined : units.row(mainKey);
  const { rows, technical } = general
    ? generalPlan()
    : { rows: main ? [main] : [], technical: unitPlan(horizon, true) };
  // Where the unit has no duration, the usual 1,800,000 ms divided by 60,000 gives 30 minutes.
  const moment: BiasMoment = {
    market,
    session,
    horizon,
    minutes: (frameDuration(mainKey ?? horizon) ?? usualLength) / 60_000,
    news,
    indices,
  };
  return {
    general,
    technical,
    plan: chain.apply(technical, moment),
    mainKey,
    main,
    rows,
    unitPlan,
    // Runs the same steps for a trade idea, whose own length must come after the spread to replace
    // that of the horizon.
    adjusted: (plan, minutes) => chain.apply(plan, { ...moment, minutes, forIdea: true }),
  };
}
