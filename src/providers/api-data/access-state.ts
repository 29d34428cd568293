import type { Credentials } from './test-requests';

/** How far the access to a provider is known to work. */
export type AccessStatus = 'missing' | 'configured' | 'testing' | 'verified' | 'limited' | 'error';

/** What the dialog says about a provider. */
export interface ProviderAccessState {
  state: AccessStatus;
  message: string;
  /** Text of the card's badge, where another feature keeps the connection. */
  label?: string;
}

/** What this window found out about a provider's credentials. */
export interface TestedState extends ProviderAccessState {
  /** The credentials that the test used, and until when its success counts. */
  signature?: string;
  expiresAt?: number;
}

/** Badge texts. */
export const stateLabels: Record<AccessStatus, string> = {
  missing: 'À configurer',
  configured: 'Configuré · non vérifié',
  testing: 'Test en cours…',
  verified: 'Test validé',
  limited: 'Accès partiel',
  error: 'Échec du test',
};

/** How long a successful test counts, in ms. */
export const zurAzirVerificationTtlMs = 300_000;

/** Whether there is anything in these credentials. */
export const isConfigured = (credentials: Credentials): boolean => Object.keys(credentials).length > 0;

/** The same text for the same credentials. It holds their values: it must stay in memory. */
const signatureOf = (credentials: Credentials): string =>
  JSON.stringify(Object.entries(credentials).sort(([a], [b]) => (a < b ? -1 : 1)));

/** A state that follows from whether credentials are saved. */
export const storedState = (saved: Credentials, message: string): TestedState => ({
  state: isConfigured(saved) ? 'configured' : 'missing',
  message,
});

/**
 * What holds now: a successful test counts for a while, and only for the credentials that it used. `current` are the
 * saved ones with what the trader typed over them.
 */
export function currentState(
  tested: TestedState | undefined,
  saved: Credentials,
  current: Credentials,
  now: number,
): TestedState {
  if (!tested)
    return storedState(
      saved,
      isConfigured(saved)
        ? 'Clé mémorisée ; aucun test récent dans cette fenêtre.'
        : 'Renseigne les accès de ce fournisseur.',
    );
  const holds = now < (tested.expiresAt ?? 0) && tested.signature === signatureOf(current);
  if (tested.state !== 'verified' || holds) return tested;
  return storedState(saved, 'Vérification expirée ou clé modifiée. Relance un test pour vérifier cet accès.');
}

/** The outcome of a test as the dialog shows it. No secret value may stand in its message. */
export function testedState(
  { status, message }: { status: 'verified' | 'limited' | 'error'; message: string },
  values: Credentials,
  secrets: readonly string[],
  now: number,
): TestedState {
  const signature = signatureOf(values);
  const masked = secrets.reduce((text, secret) => text.replaceAll(secret, '••••'), message);
  if (status !== 'verified') return { state: status, message: masked, signature };
  return {
    state: 'verified',
    message: `${masked} Vérification limitée à ce test ; aucun flux temps réel confirmé.`,
    signature,
    expiresAt: now + zurAzirVerificationTtlMs,
  };
}
