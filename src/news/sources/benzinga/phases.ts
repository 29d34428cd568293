import type { NewsSourceState } from '../relay/connection';

/** Each way in which the stream can stand, with what the trader reads of it. */
export const phases = {
  idle: ['missing', 'Clé requise', 'API directe Benzinga : saisis la clé dans cette fenêtre.'],
  checking: ['testing', 'Vérification…', 'Vérification de l’autorisation Benzinga et préparation du flux…'],
  notAllowed: [
    'error',
    'Autorisation requise',
    'Autorise Benzinga depuis le bouton Connecter dans API Data.',
  ],
  opening: ['testing', 'Connexion…', 'Ouverture du flux WebSocket Benzinga…'],
  open: [
    'testing',
    'Flux ouvert',
    'Flux Benzinga ouvert ; vérification de la réponse et lecture des manchettes récentes.',
  ],
  active: ['verified', 'Flux actif', 'Flux WebSocket Benzinga authentifié et actif'],
  unstable: [
    'limited',
    'Connexion instable',
    'Connexion WebSocket Benzinga indisponible. Vérification des droits et reconnexion en cours.',
  ],
  retrying: [
    'limited',
    'Reconnexion…',
    'Flux direct Benzinga interrompu ; reconnexion automatique et titres récents conservés.',
  ],
  givenUp: [
    'error',
    'À reconnecter',
    'Flux Benzinga indisponible après plusieurs tentatives. Vérifie les droits de cette clé puis reconnecte.',
  ],
  oversized: ['error', 'Réponse invalide', 'Message Benzinga trop volumineux pour ce flux de manchettes.'],
  keyRefused: [
    'error',
    'Accès refusé',
    'Benzinga refuse la clé ou les droits au flux News. Vérifie le produit activé dans ton compte Benzinga.',
  ],
  refused: [
    'error',
    'Accès refusé',
    'Benzinga refuse cette connexion. Vérifie la clé et les droits au flux News.',
  ],
  stopped: [
    'missing',
    'Déconnecté',
    'API directe Benzinga déconnectée. Le raccord via IBKR reste indépendant.',
  ],
} satisfies Record<string, [state: NewsSourceState, label: string, message: string]>;

/** The name of one of them. */
export type Phase = keyof typeof phases;
