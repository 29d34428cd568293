import { errorStatus } from '../feeds/history-request';
import { failureOf, isRefusedCode } from '../feeds/relays/relay-error';
import { $ } from '../shell/lookup';
import { messageOf } from '../shell/net/failures';
import { paintAttribute } from '../shell/paint';

/** The providers whose connection the trader has to trust. */
export type HealthProvider = 'zirivez' | 'ibkr' | 'rithmic' | 'alpha';

/** How well a provider answers. */
export type HealthState = 'stable' | 'unstable' | 'disconnected';

/** The last known health of one provider. */
export interface ProviderHealthState {
  state: HealthState;
  /** French text on what was observed. */
  detail: string;
  /** Time of the observation; absent while the provider never reported. */
  at?: number;
  /** It has worked since it was last disconnected. */
  verified: boolean;
}

const buttons: Readonly<Record<HealthProvider, string>> = {
  zirivez: 'open-zirivez-accounts',
  ibkr: 'open-ibkr-ticket',
  rithmic: 'open-rithmic',
  alpha: 'open-alpha-vantage',
};

const labels: Readonly<Record<HealthState, string>> = {
  stable: 'Connecté · dernière vérification réussie',
  unstable: 'Connexion en vérification ou instable',
  disconnected: 'Non connecté',
};

const unreported: ProviderHealthState = {
  state: 'disconnected',
  detail: 'Connexion non établie.',
  verified: false,
};
const freshFor = 90_000;
const alphaFreshFor = 12 * 3_600_000;

/** Keeps how well each provider answers and shows it at the button that opens the provider. */
export function createProviderHealth() {
  const known = new Map<HealthProvider, ProviderHealthState>();

  /** A success that is not renewed in time reads as unstable. */
  function read(provider: HealthProvider, now = Date.now()): ProviderHealthState {
    const health = known.get(provider) ?? unreported;
    const limit = provider === 'alpha' ? alphaFreshFor : freshFor;
    if (health.state !== 'stable' || now - health.at! <= limit) return health;
    return { ...health, state: 'unstable', detail: 'La connexion doit être vérifiée à nouveau.' };
  }

  function render(now?: number): void {
    for (const provider of Object.keys(buttons) as HealthProvider[]) {
      const button = $(buttons[provider]);
      if (!button) continue;
      const { state, detail } = read(provider, now);
      // To add a class that is there counts as a change of the page.
      if (!button.dataset.health) button.classList.add('provider-connection');
      paintAttribute(button, 'data-health', state);
      paintAttribute(button, 'title', `${labels[state]} · ${detail}`);
    }
  }

  function set(provider: HealthProvider, state: HealthState, detail = '', at = Date.now()): void {
    const wasVerified = known.get(provider)?.verified ?? false;
    const verified = state === 'stable' || (state === 'unstable' && wasVerified);
    known.set(provider, { state, detail, at, verified });
    render();
  }

  return {
    set,
    read,
    render,
    /** Notes a failure: a provider that has worked is unstable, unless it now refuses access. */
    failed(provider: HealthProvider, error: unknown): void {
      const refused = isRefusedCode(errorStatus(error) ?? failureOf(error).status);
      const state = refused || !known.get(provider)?.verified ? 'disconnected' : 'unstable';
      set(provider, state, messageOf(error, 'Connexion indisponible.'));
    },
  };
}

export type ProviderHealth = ReturnType<typeof createProviderHealth>;
