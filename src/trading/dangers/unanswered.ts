/** For how long in ms a request that ended without an answer may still take effect at the broker. */
export const afterEffect = 30_000;

/** What the trader must know of an order that has left and has no answer; `about` names the account and the contract. */
export const unansweredText = (about: string, order: string): string =>
  `${about}${order && ` · ${order}`} · Sans réponse : cet ordre peut s’exécuter même après une fermeture. Vérifie les ordres et la position.`;
