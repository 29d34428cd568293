import type { Question } from '../desk/question';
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

/** The register of what this page guards, and the question before anything ends that watch. */
export function createDepartures(ask: (question: Question) => Promise<boolean>) {
  const readers: GuardedReader[] = [];
  const unwatched = (departure: Departure) => [...new Set(readers.flatMap(read => read(departure)))];

  return {
    unwatched,
    addGuarded: (read: GuardedReader) => void readers.push(read),
    depart(departure: Departure, go: () => void, stay?: () => void): void {
      // An update ends the page as closing its window does.
      const lines = unwatched(departure === 'update' ? 'window' : departure);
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
      }).then(agreed => (agreed ? go() : stay?.()));
    },
  };
}
