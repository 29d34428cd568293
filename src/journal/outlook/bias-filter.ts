import { guard } from '../../shell/guard';
import type { BiasStrength } from '../types';
import { horizonLabels } from '../units';
import type {
  BiasDecision,
  BiasFilterSettings,
  BiasReader,
  BiasRestriction,
  BiasRule,
  RuledHorizon,
} from './types';

type OrderSide = 'buy' | 'sell';

const allStrengths: readonly BiasStrength[] = ['weak', 'normal', 'strong'];
const actions: Readonly<Record<OrderSide, string>> = { buy: 'Achat bloqué', sell: 'Vente bloquée' };

/** The rules that an account's settings hold, also while the filter is off. */
export function configuredCommentaryRiskRules(config: BiasFilterSettings | undefined): readonly BiasRule[] {
  const { biasStrengths, biasHorizon } = config ?? {};
  if (biasStrengths)
    return Object.keys(horizonLabels).flatMap(horizon => {
      const stored = biasStrengths[horizon];
      const strengths = Array.isArray(stored) ? allStrengths.filter(name => stored.includes(name)) : [];
      return strengths.length ? [{ horizon, strengths }] : [];
    });
  return biasHorizon !== undefined && Object.hasOwn(horizonLabels, biasHorizon)
    ? [{ horizon: biasHorizon, strengths: allStrengths }]
    : [];
}

/** The rules that orders must keep. */
export function commentaryRiskRules(config: BiasFilterSettings | undefined): readonly BiasRule[] {
  return config?.biasProtectionEnabled === false ? [] : configuredCommentaryRiskRules(config);
}

/** Whether an order goes against the bias of a ruled horizon, or one of them can't be read. */
export function commentaryBiasRestriction(
  rules: readonly BiasRule[],
  side: OrderSide,
  biasFor: BiasReader | undefined,
): BiasRestriction | undefined {
  const opposite = side === 'buy' ? -1 : 1;
  const horizons = rules.map(({ horizon, strengths }): RuledHorizon => {
    // A bias that can't be read is missing: no order passes because of an error.
    const bias = guard('journal bias of an order', () => biasFor?.(horizon));
    return {
      horizon,
      label: horizonLabels[horizon] ?? horizon,
      bias,
      missing: !Number.isFinite(bias?.direction),
      conflict: bias?.direction === opposite && strengths.some(strength => strength === bias.strength),
    };
  });
  const conflicts = horizons.filter(({ conflict }) => conflict);
  const unread = horizons.find(({ missing }) => missing);
  const reported = conflicts[0] ?? unread;
  if (!reported) return undefined;

  const { bias, label, conflict } = reported;
  const reason = conflict
    ? `Biais ${bias?.label?.toLowerCase()}. L’entrée irait à contre-biais.`
    : `${bias?.label ?? 'Cotation récente indisponible'}.`;
  return {
    code: conflict ? 'opposite' : 'unavailable',
    message: `${actions[side]} · filtre de biais du compte · horizon ${label}. ${reason}`,
    horizons,
    unavailable: unread !== undefined,
    signature: conflicts
      .map(({ horizon, bias }) => `${horizon}:${bias?.direction}:${bias?.strength}`)
      .join('|'),
  };
}

/** What an account's settings say to an order: nothing, a question or a refusal. */
export function commentaryBiasDecision(
  config: BiasFilterSettings | undefined,
  side: OrderSide,
  biasFor: BiasReader | undefined,
): BiasDecision | undefined {
  const restriction = commentaryBiasRestriction(commentaryRiskRules(config), side, biasFor);
  if (!restriction) return undefined;
  const { code, unavailable, message } = restriction;
  if (code === 'unavailable') return { ...restriction, mode: 'block' };
  // A bias that isn't known can't be confirmed away.
  if (unavailable)
    return {
      ...restriction,
      mode: 'block',
      message: `${message} Au moins un horizon sélectionné est indisponible.`,
    };
  if (config?.biasProtectionAction !== 'warn') return { ...restriction, mode: 'block' };
  return { ...restriction, mode: 'warn', message: message.slice(`${actions[side]} · `.length) };
}
