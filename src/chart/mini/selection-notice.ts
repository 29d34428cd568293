import { messageOf } from '../../shell/net/failures';

/** What the dock says of the last click on a card. The answer to an older click is dropped. */
export function createSelectionNotice(changed: () => void) {
  let selectionMessage: string | undefined;
  let selectionRevision = 0;

  return {
    text: () => selectionMessage,
    /** The main chart has moved on by other means. */
    clear(): void {
      selectionMessage = undefined;
      selectionRevision++;
    },
    /** Tells how the change to a symbol goes. */
    async follow(symbol: string, select: () => Promise<string | undefined>): Promise<void> {
      const revision = ++selectionRevision;
      selectionMessage = `${symbol} · chargement du graphique principal…`;
      changed();
      const answer = await select().catch(error =>
        `${symbol} · changement du graphique principal impossible. ${messageOf(error)}`.trimEnd(),
      );
      if (revision !== selectionRevision) return;
      selectionMessage = answer;
      changed();
    },
  };
}
