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

const tolerance = 1e-8;
const dailyLabel = 'Limite de perte quotidienne atteinte';
const tradeLabel = 'Limite de perte par trade atteinte';
const tradeLockLabel = 'Limite de perte par trade atteinte · Compte bloqué pour la séance';

/** Why entries are refused during a pause. */
export const pauseReason = 'Pause de trading active.';

/** A limit on the whole account, with where the account stands. */
interface AccountRule {
  key: AccountRuleKey;
  label: string;
  storedAction: string | undefined;
  limit: number;
  delta: number;
  /** 1 is reached from below, -1 from above. */
  direction: 1 | -1;
  /** Its readings can be trusted. */
  armed: boolean;
}

/** The limits that apply, each in the trader's unit. */
function limitsOf(config: RiskConfig, automatic: boolean | undefined) {
  const { daily, gain = noLimit, trade = noLimit } = config;
  return { daily, gain, trade, maximum: automatic ? noLimit : config.maximum };
}

/** The readings with every missing figure as NaN, which reaches no limit, and the limits in USD. */
function figuresOf(config: RiskConfig, readings: RiskReadings) {
  const { available, automatic = false } = readings;
  const figure = (value: number | undefined) => (Number.isFinite(value) ? value! : Number.NaN);
  const reference = figure(readings.reference);
  const equity = figure(readings.equity);
  const session = figure(readings.session);
  const usd = ({ value, unit }: RiskLimit) =>
    unit === 'percent' && value ? (value * reference) / 100 : value;
  const { daily, gain, trade, maximum } = limitsOf(config, automatic);
  const mll = automatic && Number.isFinite(readings.zirivez?.mll) ? readings.zirivez!.mll : undefined;
  const validDay = available && Number.isFinite(session);
  return {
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

/** The account's rules, in the order in which they ask for a liquidation. */
function accountRules(config: RiskConfig, figures: Figures): AccountRule[] {
  const { amounts, dailyPnl, validDay, validReference, mll = Number.NaN } = figures;
  const rules: AccountRule[] = [
    {
      key: 'daily',
      label: dailyLabel,
      storedAction: config.dailyAction,
      limit: amounts.daily,
      delta: dailyPnl + amounts.daily,
      direction: -1,
      armed: validReference && amounts.daily > 0,
    },
    {
      key: 'gain',
      label: 'Limite de gain quotidienne atteinte',
      storedAction: config.gainAction,
      limit: amounts.gain,
      delta: dailyPnl - amounts.gain,
      direction: 1,
      armed: (config.gain?.unit === 'percent' ? validReference : validDay) && amounts.gain > 0,
    },
  ];
  if (figures.automatic)
    rules.push({
      key: 'maximum',
      label: 'MLL VevozudU atteint',
      storedAction: config.zirivezMllAction,
      limit: mll,
      delta: figures.equity - mll,
      direction: -1,
      armed: validDay && !figures.mllUnavailable,
    });
  else if (config.maximum.value)
    rules.push({
      key: 'maximum',
      label: 'Perte totale maximale atteinte',
      storedAction: config.maximumAction,
      limit: amounts.maximum,
      delta: figures.totalPnl + amounts.maximum,
      direction: -1,
      armed: validReference && amounts.maximum > 0,
    });
  return rules;
}

/** Locks the rules that are reached; gives the labels of those that block and the first exit that is due. */
function applyAccountRules(rules: readonly AccountRule[], locks: RiskLocks, session: number) {
  const blocking: Partial<Record<AccountRuleKey, string>> = {};
  let liquidation: RiskLiquidation | undefined;
  for (const { key, label, storedAction, limit, delta, direction, armed } of rules) {
    const dayBlock = key === 'maximum' ? undefined : (`${key}Block` as const);
    const hasBlocked = dayBlock && locks[dayBlock] === session;
    const action = hasBlocked ? 'liquidate-block' : riskLiquidationAction(storedAction);
    const blocked = action !== 'liquidate';
    const lock = key === 'maximum' && blocked ? true : session;
    if (armed && delta * direction >= -tolerance) locks[key] = lock;
    if (locks[key] !== lock) continue;
    if (blocked) blocking[key] = label;
    if (blocked && dayBlock) locks[dayBlock] = session;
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
  const marked = () => positions?.find(({ positionKey }) => positionKey === locks.tradeExit?.positionKey);
  if (positions && !marked()) delete locks.tradeExit;
  if (!locks.tradeExit && Number.isFinite(session) && limit > 0) {
    const hit = positions?.find(({ pnl }) => Number.isFinite(pnl) && pnl! <= tolerance - limit);
    const blocked = config.tradeAction === 'liquidate-block';
    if (hit)
      locks.tradeExit = { contractId: hit.contractId, positionKey: hit.positionKey, session, blocked, limit };
    if (hit && blocked) locks.trade = session;
  }
  const exit = locks.tradeExit;
  return (
    exit && { key: 'trade', ...exit, delta: (marked()?.pnl ?? Number.NaN) + exit.limit, label: tradeLabel }
  );
}

function hasReadings(limits: ReturnType<typeof limitsOf>, figures: Figures): boolean {
  const { daily, gain, maximum } = limits;
  const valid = needsReference(limits)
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
  const limits = limitsOf(config, readings.automatic);
  const figures = figuresOf(config, readings);
  const { session, mll, mllUnavailable, totalPnl } = figures;
  const isLocked = (key: 'daily' | 'gain' | 'trade') => locks[key] === session;
  const hasLock = locks.tradeExit || isLocked('daily') || isLocked('gain') || isLocked('trade');
  if (!hasLock && !figures.automatic && Object.values(limits).every(({ value }) => !value))
    return { active: false };

  if (
    [limits.daily, limits.maximum, limits.trade].some(one => exceedsAccountLimit(one, readings.reference))
  ) {
    const dailyLocked = isLocked('daily');
    const reason = dailyLocked
      ? 'Limite de perte quotidienne atteinte.'
      : 'Une limite de perte dépasse 100 % du solde de référence.';
    return { active: true, unenforced: true, mll, mllUnavailable, dailyLocked, reason };
  }

  const ready = hasReadings(limits, figures);
  const account = applyAccountRules(accountRules(config, figures), locks, session);
  const tradeExit = applyTradeLimit(config, locks, figures, readings.tradePositions);
  const liquidation = account.liquidation ?? tradeExit;
  const { maximum, daily, gain } = account.blocking;
  const tradeLocked = isLocked('trade');
  const block = maximum ?? daily ?? gain ?? (tradeLocked ? tradeLockLabel : undefined);
  let reason = ready ? '' : 'Données de risque indisponibles.';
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
  return pauseUntil! > now ? { ...state, active: true, reason: pauseReason, pauseUntil } : state;
}
