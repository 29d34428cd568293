import { failureOf, isUnknownRoute, RelayError } from '../../feeds/relays/relay-error';
import { ibkrRelayCode, ibkrRelaySessionKey } from '../../feeds/relays/relay-http';
import { ibkrRelayOutdated, relayVersions } from '../../feeds/relays/relay-versions';
import type { StorageArea } from '../../shell/host';
import { messageOf } from '../../shell/net/failures';
import { validateRelaySession } from '../automatic/relay-session';
import type { ConnectorMessage, ConnectorReply } from '../connector';
import type { IbkrAccounts } from './accounts';
import { type IbkrRelaySnapshot, pendingIbkrOrder } from './snapshot';

const planTexts = {
  sync: 'En attente de la synchronisation des positions et des ordres avec TWS.',
  busy: 'La mise à jour reprendra automatiquement quand les positions seront à plat et les ordres terminés.',
  ready: 'Le relais est prêt pour la mise à jour.',
} as const;
const checking = 'Vérification de la version après reconnexion au relais.';
const attemptWait = 45_000;
const checkWait = 8000;

function readiness(snapshot: IbkrRelaySnapshot): keyof typeof planTexts {
  if (!snapshot.ordersEnabled) return 'ready';
  const { positionsReady, ordersReady, positions, orders } = snapshot;
  const isKnown =
    positionsReady &&
    ordersReady &&
    Array.isArray(positions) &&
    Array.isArray(orders) &&
    positions.every(row => Number.isFinite(row?.quantity)) &&
    orders.every(row => typeof row?.status === 'string');
  if (!isKnown) return 'sync';
  return positions.some(({ quantity }) => quantity !== 0) || orders.some(pendingIbkrOrder) ? 'busy' : 'ready';
}

/** What has to happen before an old relay can be updated; nothing when it is current. */
export function ibkrRelayUpgradePlan(snapshot: IbkrRelaySnapshot | undefined) {
  if (!snapshot?.connected || !ibkrRelayOutdated(snapshot.relayVersion)) return undefined;
  const state = readiness(snapshot);
  const title = `Relais IBKR ${snapshot.relayVersion} · mise à jour ${relayVersions.current}`;
  return { state, title, message: planTexts[state] };
}

/** What an update of the relay needs. */
export interface RelayUpdaterContext extends Pick<IbkrAccounts, 'snapshot' | 'isBusy'> {
  session: Pick<StorageArea, 'set'>;
  message(body: ConnectorMessage): Promise<ConnectorReply>;
  /** Reads the accounts now from the relay of a code. */
  read(code: string): Promise<IbkrRelaySnapshot>;
  /** An update that began by itself has ended. */
  changed(): void;
}

/**
 * Makes the one updater of the IBKR relay that all features share. The relay restarts while it is updated, so no open
 * position and no working order may hang on it.
 */
export function createIbkrRelayUpdater(context: RelayUpdaterContext) {
  const { session, message, snapshot, read, isBusy, changed } = context;
  let running: { code: string; end: Promise<void> } | undefined;
  /**
   * How the last attempt ended; one that was held back never reached the relay. An updated relay has a new code, but the
   * windows hold the old one until they have linked it.
   */
  let last: { codes: readonly string[]; at: number; error?: RelayError; isHeldBack?: boolean } | undefined;
  const isSince = (code: string, wait: number) => last?.codes.includes(code) && Date.now() - last.at < wait;

  function failureFor(error: unknown): RelayError {
    const text = messageOf(error, 'Mise à jour du relais IBKR indisponible.');
    const isForeign = /action native non autorisée|extension non autorisée/i.test(text);
    return new RelayError(
      isForeign
        ? 'Le connecteur Windows refuse la mise à jour pour cette extension. Ouvre Mettre-a-jour-Quorvantelis.cmd dans le ZIP extrait pour l’associer au dossier chargé.'
        : text,
      { ...failureOf(error), action: 'connect' },
    );
  }

  /** Fails unless nothing hangs on the relay at this very moment. */
  async function requireIdle(code: string): Promise<void> {
    const state = await read(code).then(readiness, error =>
      // A relay that knows no accounts, or takes no orders, holds nothing.
      isUnknownRoute(failureOf(error).status) || snapshot()?.ordersEnabled === false ? 'ready' : 'sync',
    );
    const obstacle = state === 'ready' && isBusy() ? 'busy' : state;
    if (obstacle !== 'ready') throw new RelayError(planTexts[obstacle], { action: 'connect' });
  }

  async function attempt(code: string): Promise<void> {
    await requireIdle(code);
    const codes = [code];
    try {
      const reply = await message({ action: 'update-ibkr', version: relayVersions.current, code });
      const { code: next } = validateRelaySession(reply, 'ibkr');
      // Every window links what is stored there.
      if (next !== code && (await ibkrRelayCode()) === code)
        await session.set({ [ibkrRelaySessionKey]: next });
      codes.push(next);
      if (reply.deferred)
        throw new RelayError('Le relais IBKR précédent a été rétabli. La mise à jour sera retentée.');
      last = { codes, at: Date.now() };
    } catch (error) {
      const failure = failureFor(error);
      last = { codes, at: Date.now(), error: failure };
      throw failure;
    }
  }

  function begin(code: string): Promise<void> {
    const end = attempt(code).finally(() => {
      running = undefined;
    });
    running = { code, end };
    return end;
  }

  return {
    /** Updates the relay for a feature that it is too old for. */
    async update(code: string): Promise<void> {
      if (running) return running.end;
      // Whoever asks again just after an update would restart the relay again and again.
      if (isSince(code, attemptWait) && !last?.isHeldBack)
        throw last?.error ?? new RelayError(checking, { action: 'connect' });
      return begin(code);
    },
    /** Starts the update of an old relay as soon as nothing hangs on it, and tells where it stands. */
    observe(told: IbkrRelaySnapshot | undefined, code: string, mayStart: boolean) {
      const plan = ibkrRelayUpgradePlan(told);
      if (!code || plan?.state !== 'ready') return plan;
      const message = 'Mise à jour du relais IBKR en cours.';
      const updating = { ...plan, state: 'updating', message } as const;
      if (running?.code === code) return updating;
      if (isSince(code, last?.error ? attemptWait : checkWait))
        return { ...plan, state: 'retry', message: last?.error?.message ?? checking } as const;
      if (!mayStart || running) return plan;
      begin(code)
        .catch(error => {
          if (last?.error !== error) last = { codes: [code], at: Date.now(), error, isHeldBack: true };
        })
        .finally(changed);
      return updating;
    },
  };
}
