import type { Question } from '../desk/question';
import type { AccountKey } from './account-key';
import type { Departure, GuardedReader } from './types';

const wording: Record<Departure, [title: string, yes: string]> = {
  account: ['Changer de compte ?', 'Changer de compte'],
  contract: ['Changer de contrat ?', 'Changer de contrat'],
  feed: ['Changer de flux ?', 'Changer de flux'],
  replay: ['Lancer le Replay ?', 'Lancer le Replay'],
  window: ['Fermer cette fenêtre ?', 'Fermer la fenêtre'],
  disconnect: ['Déconnecter VevozudU ?', 'Déconnecter'],
  group: ['Quitter ce groupe ?', 'Quitter le groupe'],
  relay: ['Quitter ce relais ?', 'Quitter le relais'],
  update: ['Mettre à jour et recharger Quorvantelis ?', 'Mettre à jour'],
};

/**
 * The register of what this page guards, and the question before anything ends that watch. `keeps` names the accounts that
 * it goes on trading on after a departure.
 */
export function createDepartures(
  ask: (question: Question) => Promise<boolean>,
  keeps: (departure: Departure) => readonly AccountKey[],
) {
  const guards = new Map<GuardedReader, (departure: Departure) => void>();
  function unwatched(departure: Departure, group: readonly AccountKey[] = []): string[] {
    const kept = [...keeps(departure), ...group];
    return [...new Set([...guards.keys()].flatMap(read => read(departure, kept)))];
  }

  return {
    unwatched,
    /** `agreed` hears of a departure after the trader's yes, right before it begins. */
    addGuarded: (read: GuardedReader, agreed: (departure: Departure) => void = () => {}) =>
      void guards.set(read, agreed),
    /** `group` are the accounts that will be linked from then on. */
    depart(departure: Departure, go: () => void, stay?: () => void, group?: readonly AccountKey[]): void {
      // An update ends the page as closing its window does.
      const lines = unwatched(departure === 'update' ? 'window' : departure, group);
      if (!lines.length) {
        go();
        return;
      }
      const [title, yes] = wording[departure];
      void ask({
        title,
        lines,
        yes,
        no: 'Rester',
      }).then(agreed => {
        if (!agreed) return stay?.();
        for (const leave of guards.values()) leave(departure);
        go();
      });
    },
  };
}
