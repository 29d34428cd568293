/*
 * Builds a replay source around the contract and token of the live side. `connection` is asked
 * again at each call, so a changed contract or login counts from the next one. A load hands back
 * bars, or a French text for a missing connection, an empty range or a 429; other errors go to the
 * caller.
 */
import { errorStatus } from '../../feeds/history-request';
import { loadHistoricalReplay } from '../data/load-zirivez';
import { replayContractChoices } from '../data/replay-contract';
import { hasBars } from '../data/types';
import type { Retry } from '../data/zirivez-history';
import type { LiveConnection, ReplaySource } from './types';

/**
 * Without a block the contract is still being looked up. Block 3 of 12 with retry 'quota' gives
 * "Reprise automatique au bloc 3/12", any other retry "Reconnexion · Bloc 3/12".
 */
function progressText(block?: number, total?: number, retry?: Retry): string {
  if (!block) return 'Recherche de l’échéance historique…';
  if (retry === 'quota') return `Limite API · Reprise automatique au bloc ${block}/${total}…`;
  return `${retry ? 'Reconnexion' : 'Données de 1 s'} · Bloc ${block}/${total}…`;
}

/** VevozudU's seconds of the contract on the live chart. */
export function zirivezSource(connection: () => LiveConnection): ReplaySource {
  return {
    id: 'zirivez',
    describe() {
      const { contract } = connection();
      return contract ? `${contract.name} · Choisis la plage du replay.` : '';
    },
    expiries: (_, start) => replayContractChoices(connection().contract, start),
    refusal() {
      const { contract, token } = connection();
      return contract && token ? undefined : 'Connecte-toi à VevozudU ou choisis Ticks locaux.';
    },
    async load(request, signal, say) {
      const { contract, token } = connection();
      // `refusal` tests the same two values, so it has a text here. It is reached through `this`:
      // call `load` on the source, not detached.
      if (!contract || !token) return this.refusal!()!;
      say(`${contract.name} · Chargement VevozudU…`);
      try {
        const loaded = await loadHistoricalReplay({
          ...request,
          contract,
          token,
          signal,
          progress: (name, ...step) => say(`${name} · ${progressText(...step)}`),
        });
        if (hasBars(loaded)) return loaded;
        // `||` rather than `??`: an empty `tried` joins to an empty string, which must also fall
        // back to the contract's name.
        const names = loaded.tried?.join(' / ') || contract.name;
        return `${names} · Aucune bougie de 1 s disponible sur cette plage. Essaie une autre échéance ou importe les ticks locaux.`;
      } catch (error) {
        if (errorStatus(error) !== 429) throw error;
        return 'La limite de requêtes VevozudU est atteinte. Réessaie dans quelques secondes.';
      }
    },
  };
}
