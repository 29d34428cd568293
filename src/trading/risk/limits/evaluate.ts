/*
 * Judges one account by its limits and gives a state that tells why entries are refused and which
 * exit is due. Readings first become figures; the rules on the whole account are then applied to
 * the locks, and after them the limit on a single position. The locks are the memory between calls
 * and are changed in place, so a caller must pass them again for a reached limit to hold. A pause
 * is laid over the finished state and touches no lock.
 */
import type {
  AccountRuleKey,
  RiskConfig,
  RiskGuards,
  RiskLimit,
  RiskLiquidation,
  RiskLocks,
  RiskReadings,
  RiskState,
} from '../types';
import { exceedsAccountLimit, isPositive, needsReference, noLimit, riskLiquidationAction } from './limits';

/**
 * In USD. Lets a sum that misses its limit by a rounding error still count as reached.
 */
const tolerance = 1e-8;
const dailyLabel = 'Limite de perte quotidienne atteinte';
const tradeLabel = 'Limite de perte par trade atteinte';
const tradeLockLabel = 'Limite de perte par trade atteinte · Compte bloqué pour la séance';

/** Why entries are refused during a pause. */
export const pauseReason = 'Pause de trading active.';

/** The readings with every missing figure as NaN, which reaches no limit, and the limits that apply. */
function figuresOf(config: RiskConfig, readings: RiskReadings) {
  const { available, automatic = false } = readings;
  const { daily, gain = noLimit, trade = noLimit } = config;
  // The automatic limit replaces the trader's own maximum, so the two are never judged together.
  const maximum = automatic ? noLimit : config.maximum;
  const figure = (value: number | undefined) => (Number.isFinite(value) ? value! : Number.NaN);
  const reference = figure(readings.reference);
  const equity = figure(readings.equity);
  const session = figure(readings.session);
  // 2 per cent of 50,000 is 1,000. The test of `value` keeps a limit of 0 at 0 when the reference
  // is missing, where 0 times NaN would give NaN.
  const usd = ({ value, unit }: RiskLimit) =>
    unit === 'percent' && value ? (value * reference) / 100 : value;
  const mll = automatic && Number.isFinite(readings.zirivez?.mll) ? readings.zirivez!.mll : undefined;
  const validDay = available && Number.isFinite(session);
  return {
    limits: { daily, gain, trade, maximum },
    /** In USD. */
    amounts: { daily: usd(daily), gain: usd(gain), trade: usd(trade), maximum: usd(maximum) },
    automatic,
    equity,
    session,
    mll,
    validDay,
    dailyPnl: figure(readings.dailyPnl),
    totalPnl: equity - reference,
    mllUnavailable: automatic && (!available || mll === undefined || Number.isNaN(equity)),
    validReference: validDay && isPositive(reference),
  };
}

type Figures = ReturnType<typeof figuresOf>;

/** The limits on the whole account and where it stands, in the order in which they ask for a liquidation. */
function accountRules(config: RiskConfig, figures: Figures) {
  // Each difference below is the distance to a limit. A loss rule is reached when it falls to 0: a
  // daily limit of 500 at -450 leaves 50. The gain rule is reached when it rises to 0: a limit of
  // 300 at 250 gives -50.
  const { amounts, limits, dailyPnl, validDay, validReference, mll = Number.NaN } = figures;
  // A gain limit in USD can be judged without a reference balance; the daily and the maximum loss
  // can't, even in USD.
  const isGainReadable = limits.gain.unit === 'percent' ? validReference : validDay;
  const toLoss = dailyPnl + amounts.daily;
  const toGain = dailyPnl - amounts.gain;
  const toMll = figures.equity - mll;
  const toMaximum = figures.totalPnl + amounts.maximum;
  // The test for an amount above 0 keeps a limit that is off from being reached by the first loss.
  const daily = {
    key: 'daily' as const,
    label: dailyLabel,
    storedAction: config.dailyAction,
    limit: amounts.daily,
    delta: toLoss,
    isReached: validReference && amounts.daily > 0 && toLoss <= tolerance,
  };
  const gain = {
    key: 'gain' as const,
    label: 'Limite de gain quotidienne atteinte',
    storedAction: config.gainAction,
    limit: amounts.gain,
    delta: toGain,
    isReached: isGainReadable && amounts.gain > 0 && toGain >= -tolerance,
  };
  const ofVevozudU = {
    key: 'maximum' as const,
    label: 'MLL VevozudU atteint',
    storedAction: config.zirivezMllAction,
    limit: mll,
    delta: toMll,
    isReached: validDay && !figures.mllUnavailable && toMll <= tolerance,
  };
  const maximum = {
    key: 'maximum' as const,
    label: 'Perte totale maximale atteinte',
    storedAction: config.maximumAction,
    limit: amounts.maximum,
    delta: toMaximum,
    isReached: validReference && amounts.maximum > 0 && toMaximum <= tolerance,
  };
  // The order matters: the first rule that is due supplies the exit. Without a maximum in the
  // settings its rule is left out, so an old lock of it has no effect here.
  if (figures.automatic) return [daily, gain, ofVevozudU];
  return config.maximum.value ? [daily, gain, maximum] : [daily, gain];
}

/** Locks the rules that are reached; gives the labels of those that block and the first exit that is due. */
function applyAccountRules(rules: ReturnType<typeof accountRules>, locks: RiskLocks, session: number) {
  const blocking: Partial<Record<AccountRuleKey, string>> = {};
  let liquidation: RiskLiquidation | undefined;
  for (const { key, label, storedAction, limit, delta, isReached } of rules) {
    const dayBlock = key === 'maximum' ? undefined : (`${key}Block` as const);
    // A rule that has blocked today goes on blocking, even if its action has since been changed to
    // liquidate only.
    const hasBlocked = dayBlock && locks[dayBlock] === session;
    const action = hasBlocked ? 'liquidate-block' : riskLiquidationAction(storedAction);
    const blocked = action !== 'liquidate';
    // A blocking maximum is locked with `true`, which fits every session; the other locks hold the
    // session number and lapse when it changes.
    const lock = key === 'maximum' && blocked ? true : session;
    if (isReached) locks[key] = lock;
    // From here on the lock decides, not the reading, so a recovery doesn't lift the rule. A
    // missing session is NaN, which equals no stored lock.
    if (locks[key] !== lock) continue;
    if (blocked) blocking[key] = label;
    if (blocked && dayBlock) locks[dayBlock] = session;
    // A blocking rule asks at each call, a liquidating one until its liquidation is recorded for
    // this session. `??=` keeps the first exit found.
    if (blocked || locks.liquidated?.[key] !== session)
      liquidation ??= { key, action, limit, delta, label, session, blocked };
  }
  return { blocking, liquidation };
}

/** Keeps the one position that has reached its own limit in the locks until it is gone, and gives its exit. */
function applyTradeLimit(
  config: RiskConfig,
  locks: RiskLocks,
  { session, amounts: { trade: limit } }: Figures,
  positions: RiskReadings['tradePositions'],
): RiskLiquidation | undefined {
  // A function because `tradeExit` may be deleted or set between its two uses.
  const marked = () => positions?.find(({ positionKey }) => positionKey === locks.tradeExit?.positionKey);
  // Missing positions mean that nothing was read, so the exit stays; an empty list means that the
  // position is gone.
  if (positions && !marked()) delete locks.tradeExit;
  // While one exit is pending no other position is marked; a second one over its limit waits its
  // turn.
  if (!locks.tradeExit && Number.isFinite(session) && limit > 0) {
    const hit = positions?.find(({ pnl }) => Number.isFinite(pnl) && pnl! <= tolerance - limit);
    // Blocks on the explicit action only, unlike the account rules, where a missing action blocks.
    const blocked = config.tradeAction === 'liquidate-block';
    if (hit)
      locks.tradeExit = { contractId: hit.contractId, positionKey: hit.positionKey, session, blocked, limit };
    if (hit && blocked) locks.trade = session;
  }
  const exit = locks.tradeExit;
  // Measures by the limit stored with the exit, so a later change of the settings doesn't move it:
  // -120 against 100 gives -20. NaN when the position can't be read.
  return (
    exit && { key: 'trade', ...exit, delta: (marked()?.pnl ?? Number.NaN) + exit.limit, label: tradeLabel }
  );
}

function hasReadings(figures: Figures): boolean {
  const { daily, gain, maximum } = figures.limits;
  // With the automatic limit and neither a daily, a gain nor a per cent trade limit, an unreadable
  // day still counts as ready; `mllUnavailable` reports that case separately.
  const valid = needsReference(figures.limits)
    ? figures.validReference
    : figures.validDay || (figures.automatic && !gain.value);
  return (
    valid &&
    (!(daily.value || gain.value) || Number.isFinite(figures.dailyPnl)) &&
    (!maximum.value || Number.isFinite(figures.equity))
  );
}

/** Judges an account's readings by its limits. A limit that is reached is written into `locks`. */
export function evaluateRisk(config: RiskConfig, locks: RiskLocks, readings: RiskReadings): RiskState {
  const figures = figuresOf(config, readings);
  const { limits, session, mll, mllUnavailable, totalPnl } = figures;
  const isLocked = (key: 'daily' | 'gain' | 'trade') => locks[key] === session;
  // Keeps the state active after a limit was removed, so that removing it doesn't lift today's
  // lock.
  const hasLock = locks.tradeExit || isLocked('daily') || isLocked('gain') || isLocked('trade');
  if (!hasLock && !figures.automatic && Object.values(limits).every(({ value }) => !value))
    return { active: false };

  // Returns before any rule is applied: no lock is written and no exit is given, though a daily
  // lock of today still shows in the reason.
  if (
    [limits.daily, limits.maximum, limits.trade].some(one => exceedsAccountLimit(one, readings.reference))
  ) {
    const dailyLocked = isLocked('daily');
    const reason = dailyLocked
      ? 'Limite de perte quotidienne atteinte.'
      : 'Une limite de perte dépasse 100 % du solde de référence.';
    return { active: true, unenforced: true, mll, mllUnavailable, dailyLocked, reason };
  }

  const ready = hasReadings(figures);
  const account = applyAccountRules(accountRules(config, figures), locks, session);
  // Must run before `isLocked('trade')` is asked below, since it may write that lock in this very
  // call.
  const tradeExit = applyTradeLimit(config, locks, figures, readings.tradePositions);
  const liquidation = account.liquidation ?? tradeExit;
  const { maximum, daily, gain } = account.blocking;
  const tradeLocked = isLocked('trade');
  // The maximum comes first here, but the daily rule comes first for the exit, so the reason and
  // the exit can name different rules.
  const block = maximum ?? daily ?? gain ?? (tradeLocked ? tradeLockLabel : undefined);
  let reason = ready ? '' : 'Données de risque indisponibles.';
  // A block hides the message about missing data, and so does an exit that is due.
  if (block) reason = `${block}.`;
  else if (liquidation) reason = `${liquidation.label} · Liquidation en cours.`;
  return {
    active: true,
    ...figures.amounts,
    dailyPnl: readings.dailyPnl,
    totalPnl,
    reason,
    ready,
    tradeLocked,
    mll,
    mllUnavailable,
    liquidation,
    dailyLocked: daily !== undefined,
    gainLocked: gain !== undefined,
    maximumLocked: maximum !== undefined,
  };
}

/** Adds a pause that is in force to a state. An exit that is due stays due. */
export function withPause(state: RiskState, { pauseUntil }: RiskGuards, now: number): RiskState {
  // Without a pause the comparison with undefined is false. At `pauseUntil` itself the pause is
  // already over.
  return pauseUntil! > now ? { ...state, active: true, reason: pauseReason, pauseUntil } : state;
}
