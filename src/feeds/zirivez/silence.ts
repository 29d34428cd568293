/** A market that trades tells something several times a second: after so many ms without a word the hub is asked. */
const quietTime = 1500;
const answerTime = 1900;
/** To be called this often, in ms. */
export const lookInterval = 500;

/**
 * Notices a hub that has died without a word. Its socket looks alive for half a minute, and whoever watches prices is
 * blind meanwhile. A living hub answers each question, also when nobody trades.
 */
export function createSilenceWatch(
  ask: () => void,
  /** Since when, on the monotonic clock, the hub is dead; nothing once it speaks again. */
  tell: (since: number | undefined) => void,
) {
  let heardAt = performance.now();
  let lookedAt = heardAt;
  let askedAt: number | undefined;
  let isDead = false;
  return {
    /** Anything has come from the hub. */
    hear(): void {
      heardAt = performance.now();
      askedAt = undefined;
      if (isDead) tell(undefined);
      isDead = false;
    },
    /** The connection has ended. If it owed an answer, it was dead before. */
    end(): void {
      if (askedAt !== undefined && !isDead) tell(heardAt);
    },
    look(): void {
      const now = performance.now();
      // A page that was busy has yet to read what has come meanwhile.
      if (now - lookedAt > 2 * lookInterval) askedAt = undefined;
      lookedAt = now;
      if (isDead || now - heardAt < quietTime) return;
      if (askedAt === undefined) {
        askedAt = now;
        ask();
      } else if (now - askedAt >= answerTime) {
        isDead = true;
        tell(heardAt);
      }
    },
  };
}
