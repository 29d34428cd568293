import type { SizingSettings } from '../../../journal/sizing/types';
import type { HeldPosition, TradeIdeaScope } from '../../accounts/types';
import { type AutomationSettings, automationSettings } from './settings';

/** An account, or a typed capital, under the figures that the trader typed. */
export interface ProposalScope extends Omit<TradeIdeaScope, 'state'> {
  manualAvailableDrawdown?: number;
  /** The typed drawdown is the tighter one. */
  manualDrawdownUsed?: boolean;
  /** As typed: no account tells it. */
  availableMargin?: number;
}

/** For whom proposals are sized. With a `reason` (French) nothing is. */
export interface AutomationScope {
  scope?: ProposalScope;
  /** Those in force for this scope. */
  settings: AutomationSettings;
  simulated: boolean;
  reason?: string;
}

/** Why nothing is sized without an account or a capital. */
export const noCapital = 'Saisis un capital dans Taille de position ou choisis un compte.';

const typedAmount = (value: number | undefined) => (value! >= 0 && value! <= 1e12 ? value : undefined);

/** Why an account can't be used. That it holds the position itself is no reason: that may still be managed. */
export function accountEligibilityReason(
  { error, errorKind }: ProposalScope,
  position: HeldPosition,
): string | undefined {
  return error && !(errorKind === 'occupied' && position.quantity) ? error : undefined;
}

/** Typed figures can only tighten those of an account. */
function tightened(account: ProposalScope, policy: SizingSettings | undefined): ProposalScope {
  const drawdown = typedAmount(policy?.manualAvailableDrawdown);
  const availableMargin = account.propFirm ? undefined : typedAmount(policy?.manualAvailableMargin);
  if (drawdown === undefined) return { ...account, availableMargin };
  const told = Number.isFinite(account.cushion) ? account.cushion! : Infinity;
  return {
    ...account,
    availableMargin,
    cushion: Math.min(told, drawdown),
    manualAvailableDrawdown: drawdown,
    manualDrawdownUsed: told > drawdown,
    drawdownConditional: told === Infinity,
  };
}

function accountReason(scope: ProposalScope, position: HeldPosition): string | undefined {
  if (!(Number.isFinite(scope.equity) && scope.equity! > 0))
    return 'Compte sélectionné : équité indisponible ou non positive ; le capital manuel ne remplace pas ses données.';
  if (!Number.isFinite(scope.cushion))
    return 'Compte sélectionné : drawdown disponible inconnu ; renseigne ce drawdown dans Taille de position pour une analyse conditionnelle, ou attends les données du compte.';
  return accountEligibilityReason(scope, position);
}

function simulation(policy: SizingSettings, own: AutomationSettings): AutomationScope {
  const { accountSize, riskPercent, maxContracts, commission, cushionPercent, slippageTicks } = policy;
  const overlay = { riskPercent, maxContracts, commission, cushionPercent, slippage: slippageTicks };
  const settings = automationSettings({ ...own, ...overlay });
  const drawdown = typedAmount(policy.manualAvailableDrawdown);
  const margin = typedAmount(policy.manualAvailableMargin);
  const propFirm = policy.accountType === 'prop-firm';
  const figures = [accountSize, settings.riskPercent, margin ?? 'unknown', propFirm, drawdown ?? 'unknown'];
  return {
    settings,
    simulated: true,
    scope: {
      key: `simulation:${figures.join(':')}`,
      label: 'Simulation · capital manuel',
      simulated: true,
      propFirm,
      equity: accountSize,
      availableMargin: margin,
      cushion: drawdown,
      manualAvailableDrawdown: drawdown,
      manualDrawdownUsed: drawdown !== undefined,
      contracts: settings.maxContracts,
    },
    reason:
      propFirm && drawdown === undefined
        ? 'Simulation prop firm : saisis le drawdown disponible dans Taille de position ; le capital nominal ne remplace pas cette limite.'
        : undefined,
  };
}

/** The selected account, else a simulation on the capital typed in the position sizing. */
export function resolveAutomationScope(
  account: ProposalScope | undefined,
  policy: SizingSettings | undefined,
  settings: AutomationSettings,
  position: HeldPosition = {},
): AutomationScope {
  if (account) {
    const scope = tightened(account, policy);
    return { scope, settings, simulated: false, reason: accountReason(scope, position) };
  }
  if (policy?.mode === 'custom' && typedAmount(policy.accountSize)) return simulation(policy, settings);
  return { settings, simulated: false, reason: noCapital };
}
