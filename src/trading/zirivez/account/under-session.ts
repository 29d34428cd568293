import { ZirivezError } from '../../../feeds/zirivez/zirivez-rest';
import { after } from '../../../shell/worker-clock';
import type { ControllerServices } from './state';

/** VevozudU has refused a call since its session is over. Nothing of the call was carried out. */
export function isSessionEnd(error: unknown): boolean {
  for (let cause = error; cause instanceof Error; cause = cause.cause)
    if (cause instanceof ZirivezError) return cause.status === 401;
  return false;
}

/** What the trader reads of a write that has met it: only an exit starts anew by itself. */
export const signedOut =
  'La session VevozudU a pris fin : demande non exécutée. Relance-la une fois reconnecté.';

/** Gives the reply of a call that was made with a token. Where VevozudU no longer takes that, a new session is asked for. */
export async function underSession<Reply>(
  { services }: { services: Pick<ControllerServices, 'rejectSession'> },
  token: string,
  reply: Promise<Reply>,
): Promise<Reply> {
  try {
    return await reply;
  } catch (error) {
    // Whoever made the call hears of its end first: what the panel then takes away would hide the reason.
    if (isSessionEnd(error)) after(0, () => services.rejectSession(token));
    throw error;
  }
}
