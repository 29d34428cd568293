import { failureOf, isUnknownRoute, RelayError } from '../../feeds/relays/relay-error';
import { ibkrRelayCode, ibkrRelaySessionKey } from '../../feeds/relays/relay-http';
import { ibkrRelayOutdated, relayVersions } from '../../feeds/relays/relay-versions';
import type { StorageArea } from '../../shell/host';
import { messageOf } from '../../shell/net/failures';
import { validateRelaySession } from '../automatic/relay-session';
import type { ConnectorMessage, ConnectorReply } from '../connector';
import { type IbkrRelaySnapshot, pendingIbkrOrder } from './snapshot';

/** Where the update of an old relay stands. */
export interface RelayUpgradePlan {
  state: 'sync' | 'busy' | 'ready' | 'updating' | 'retry';
  title: string;
  message: string;
}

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
export function ibkrRelayUpgradePlan(snapshot: IbkrRelaySnapshot | undefined): RelayUpgradePlan | undefined {
  if (!snapshot?.connected || !ibkrRelayOutdated(snapshot.relayVersion)) return undefined;
  const state = readiness(snapshot);
  const title = `Relais IBKR ${snapshot.relayVersion} · mise à jour ${relayVersions.current}`;
  return { state, title, message: planTexts[state] };
}

/** What an update of the relay needs. */
export interface RelayUpdaterContext {
  session: Pick<StorageArea, 'set'>;
  message(body: ConnectorMessage): Promise<ConnectorReply>;
  /** The trader's accounts, as far as the relay has told them. */
  snapshot(): IbkrRelaySnapshot | undefined;
  /** Reads them now from the relay of a code. */
  read(code: string): Promise<IbkrRelaySnapshot>;
  /** An order operation, a link or a stop runs. */
  isBusy(): boolean;
}

/**
 * Makes the one updater of the IBKR relay that all features share. The relay restarts while it is updated, so no open
 * position and no working order may hang on it.
 */
export function createIbkrRelayUpdater(context: RelayUpdaterContext) {
  const { session, message, snapshot, read, isBusy } = context;
  let running: Promise<void> | undefined;
  let last: { code: string; at: number; error?: RelayError } | undefined;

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

  async function update(code: string): Promise<void> {
    await requireIdle(code);
    let holder = code;
    try {
      const reply = await message({ action: 'update-ibkr', version: relayVersions.current, code });
      const { code: next } = validateRelaySession(reply, 'ibkr');
      // Every window links what is stored there.
      if (next !== code && (await ibkrRelayCode()) === code)
        await session.set({ [ibkrRelaySessionKey]: next });
      holder = next;
      if (reply.deferred)
        throw new RelayError('Le relais IBKR précédent a été rétabli. La mise à jour sera retentée.');
      last = { code: holder, at: Date.now() };
    } catch (error) {
      const failure = failureFor(error);
      last = { code: holder, at: Date.now(), error: failure };
      throw failure;
    }
  }

  /** `patient`: the caller asks again only once the updated relay has had its time to show. */
  return async function updateIbkrRelay(code: string, patient = false): Promise<void> {
    if (running) return running;
    // Whoever asks again just after an update would restart the relay again and again.
    const wait = patient && !last?.error ? checkWait : attemptWait;
    if (last?.code === code && Date.now() - last.at < wait)
      throw last.error ?? new RelayError(checking, { action: 'connect' });
    running = update(code).finally(() => {
      running = undefined;
    });
    return running;
  };
}

/** Starts the update of an old relay as soon as nothing hangs on it, and tells where it stands. */
export function createRelayMaintenance(
  update: (code: string, patient: boolean) => Promise<void>,
  changed: () => void,
) {
  let scope = '';
  let attempt: string | undefined;
  let failure: { until: number; message: string } | undefined;

  async function start(code: string): Promise<void> {
    let wait = checkWait;
    let message = checking;
    try {
      await update(code, true);
    } catch (error) {
      message = messageOf(error, 'Mise à jour du relais IBKR indisponible.');
      if (message !== checking) wait = attemptWait;
    }
    if (scope === code) failure = { until: Date.now() + wait, message };
    if (attempt === code) attempt = undefined;
    changed();
  }

  return function observe(
    snapshot: IbkrRelaySnapshot | undefined,
    code: string,
    mayStart: boolean,
  ): RelayUpgradePlan | undefined {
    const plan = ibkrRelayUpgradePlan(snapshot);
    if (!plan || !code) {
      scope = '';
      failure = undefined;
      return plan;
    }
    if (scope !== code) {
      scope = code;
      failure = undefined;
    }
    if (plan.state !== 'ready') return plan;
    const updating = { ...plan, state: 'updating' as const, message: 'Mise à jour du relais IBKR en cours.' };
    if (attempt === code) return updating;
    if (failure && Date.now() < failure.until) return { ...plan, state: 'retry', message: failure.message };
    if (!mayStart || attempt) return plan;
    attempt = code;
    // After the caller has its answer: the update may report at once.
    queueMicrotask(() => void start(code));
    return updating;
  };
}
