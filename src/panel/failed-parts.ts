import type { StayingWarning } from '../trading/dangers/dangers';
import { renderStayingWarnings } from '../trading/desk/staying-warnings';
import type { Panel } from './panel';

const relayText = (broker: string) =>
  `Les ordres et les limites ${broker} n’ont pas démarré : rien n’y est envoyé ni surveillé.`;

/** What the trader is left without when a feature area that guards his money fails, by its name. */
const losses: Record<string, string | undefined> = {
  session: 'La connexion VevozudU n’a pas démarré : aucun compte n’y est surveillé.',
  alerts: 'Les alertes n’ont pas démarré : rien ne sonne, et tes règles ne sont pas surveillées.',
  conditions: 'Tes règles d’alerte n’ont pas démarré : aucune n’est surveillée.',
  market: 'Le marché n’a pas démarré : aucun prix n’arrive, et aucun stop local n’est surveillé.',
  trading:
    'Les ordres et les limites n’ont pas démarré : rien n’est envoyé, et aucune position n’est surveillée.',
  restart: 'Les protections de la dernière page sont inconnues : vérifie les stops de tes positions.',
  'relay venues': relayText('IBKR et Rithmic'),
  'IBKR trading': relayText('IBKR'),
  'Rithmic trading': relayText('Rithmic'),
  ideas: 'La stratégie et les idées de trade n’ont pas démarré : aucun de leurs signaux n’agit.',
};

/** The same for one of the statistics: its absence endangers nothing. */
function dashboardLoss(name: string): string | undefined {
  const [, dashboard] = /^dashboard (.+)/.exec(name) ?? [];
  return dashboard && `Les statistiques « ${dashboard} » n’ont pas démarré.`;
}

/** Tells, and rings, what the trader is left without. Gives what takes the name of each part that has failed. */
export function createFailedParts(panel: Panel): (name: string) => void {
  const lines: StayingWarning[] = [];

  return name => {
    const guarding = losses[name];
    const loss = guarding ?? dashboardLoss(name);
    // What hangs on trading fails with it, and has been told.
    if (!loss || lines.some(({ key }) => key === 'failed trading')) return;
    const text = `${loss} Recharge la page.`;
    const actions = [{ label: 'Recharger', run: () => location.reload() }];
    lines.push({ key: `failed ${name}`, accountId: '', text, urgent: guarding !== undefined, actions });
    if (!panel.trading) renderStayingWarnings(lines);
    else if (lines.length === 1) panel.trading.desk.addWarnings(() => lines);
    if (guarding) panel.alertLog?.recordDanger('Quorvantelis', text);
  };
}
