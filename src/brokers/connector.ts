import { RelayError } from '../feeds/relays/relay-error';
import { untilAborted } from '../shell/abortable';
import { host } from '../shell/host';
import { messageOf } from '../shell/net/failures';

/** A request to the desktop connector; what stands beside the action depends on it. */
export type ConnectorMessage = { action: string } & Record<string, unknown>;

/** What the connector answers; what stands beside `ok` depends on the action. */
export type ConnectorReply = Record<string, unknown>;

/** The name under which the connector is registered with the browser. */
export const connectorName = 'com.quorvantelis.relays';
const rithmicLimits: Readonly<Record<string, number>> = {
  connect: 80_000,
  'relay-session': 15_000,
  status: 55_000,
};
const ctraderLimits: Readonly<Record<string, number>> = {
  'connect-ctrader': 15_000,
  'ctrader-session': 12_000,
};

/** How long the connector may take for an action and what the trader reads when it takes longer. */
function limitOf({ action, mode, provider }: ConnectorMessage): { ms: number; late: string } | undefined {
  if (action === 'auto-extension-update' && mode === 'check')
    return {
      ms: 20_000,
      late: 'Le connecteur Windows n’a pas répondu à la vérification. Réessaie la mise à jour.',
    };
  if (ctraderLimits[action])
    return {
      ms: ctraderLimits[action],
      late: 'Le connecteur Windows tarde à répondre pour cTrader. Réessaie la connexion automatique.',
    };
  const ms = provider === 'rithmic' || action === 'status' ? rithmicLimits[action] : undefined;
  const late =
    'Délai du connecteur Windows dépassé pour Rithmic. Rouvre Comptes Rithmic pour vérifier le relais local.';
  return ms ? { ms, late } : undefined;
}

/** Explains why the browser could not reach the connector. */
function platformFailure(error: unknown): RelayError {
  const detail = (typeof error === 'string' ? error : messageOf(error)).slice(0, 300);
  if (/forbidden|access.*denied|interdit/i.test(detail))
    return new RelayError(
      'Chrome refuse l’accès au connecteur de cette copie Quorvantelis. Lance Reparer-Connexion-Chrome.cmd depuis le ZIP complet extrait, puis rouvre Quorvantelis.',
      { setupRequired: true },
    );
  if (/not found|not registered|introuvable|non enregistré/i.test(detail))
    return new RelayError(
      'Le connecteur Windows est introuvable pour cette copie Quorvantelis. Lance Installer-Connexion-Auto.cmd depuis le ZIP complet extrait.',
      { setupRequired: true },
    );
  return new RelayError(
    `Le composant Windows a interrompu la connexion. ${detail} Une nouvelle tentative automatique suivra si la reconnexion est activée. Relance Installer-Connexion-Auto.cmd si le problème persiste.`,
  );
}

/**
 * Sends one request to the desktop connector, the program that starts the relays. It fails with a French message unless
 * the connector confirmed the request.
 */
export async function nativeRelayMessage(message: ConnectorMessage): Promise<ConnectorReply> {
  const { runtime } = host();
  if (!runtime?.sendNativeMessage)
    throw new RelayError('Le composant de connexion Quorvantelis doit être installé sous Windows.', {
      setupRequired: true,
    });
  const limit = limitOf(message);
  let reply: unknown;
  try {
    const sent = runtime.sendNativeMessage(connectorName, message);
    reply = await (limit ? untilAborted(sent, AbortSignal.timeout(limit.ms)) : sent);
  } catch (error) {
    if (limit && error instanceof DOMException && error.name === 'TimeoutError')
      throw new DOMException(limit.late, 'TimeoutError');
    throw platformFailure(error);
  }
  const { ok, error } = (reply ?? {}) as ConnectorReply;
  if (ok !== true)
    throw new RelayError(
      (typeof error === 'string' && error) || 'Le composant local n’a pas confirmé la connexion.',
    );
  return reply as ConnectorReply;
}
