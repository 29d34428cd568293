/*
 * Polls the relay for the minutes of the compared contracts and hands out the last reply while it
 * is young enough. Each read also steers the poll: it asks or drops it, then returns the reply or
 * an empty, disconnected result with the problem's text. On the way in, parse checks an answer and
 * stamps it with the time from which its age is counted. The flag awaitsOil carries what the last
 * read wanted over to the poll's update.
 */
import { isUnknownRoute, RelayError } from '../../feeds/relays/relay-error';
import { readRecord } from '../../feeds/relays/relay-http';
import { closedMinutes } from '../../market-time/candles/relay-minutes';
import { createRelayPoll } from '../relay-poll';
import type { ReadFallback, RelayComparisonRow } from './sources';

const roots = ['MES', 'MYM', 'MGC', 'MCL'];
const replyLife = 90_000;
/** TWS needs a while to find the leading delivery of crude oil. */
const oilPause = 2_000;

interface Row extends RelayComparisonRow {
  /** The relay is still fetching it. */
  loading: boolean;
}

interface Reply {
  connected: boolean;
  rows: readonly Row[];
  receivedAt: number;
}

const textOf = (value: unknown) => (typeof value === 'string' ? value.slice(0, 350) : undefined);

function parseRow(row: Record<string, unknown> | null, now: number): Row[] {
  const { symbol, contractName, bars, error, loading } = row ?? {};
  // An empty list vanishes in flatMap, so an unknown symbol or a row without a list of bars costs
  // only itself and not the whole reply.
  if (!roots.includes(symbol as string) || !Array.isArray(bars)) return [];
  return [
    {
      symbol: symbol as string,
      contractName: textOf(contractName),
      bars: closedMinutes(bars, now),
      error: textOf(error),
      loading: loading === true,
    },
  ];
}

async function parse(answer: Response): Promise<Reply> {
  // Tested before the general failure, whose plain HTTP text would otherwise hide this advice.
  if (isUnknownRoute(answer.status))
    throw new RelayError(
      'Relais IBKR à mettre à jour : lance Installer-Connexion-Auto.cmd puis redémarre le relais.',
    );
  if (!answer.ok) throw new RelayError(`Comparaisons IBKR indisponibles · HTTP ${answer.status}.`);
  const { provider, connected, rows } =
    (await readRecord<{ provider: unknown; connected: unknown; rows: unknown }>(answer)) ?? {};
  if (provider !== 'IBKR' || typeof connected !== 'boolean' || !Array.isArray(rows))
    throw new RelayError('Réponse des comparaisons IBKR invalide.');
  const receivedAt = Date.now();
  return { connected, rows: rows.flatMap(row => parseRow(row, receivedAt)), receivedAt };
}

/** The minutes of the compared micro futures from the IBKR relay, for what VevozudU can't give. */
export function setupCorrelationBars(update: () => void): { read: ReadFallback; stop(): void } {
  let awaitsOil = false;
  const poll = createRelayPoll({
    path: '/ibkr-correlations',
    limit: 8_000,
    failurePause: 30_000,
    parse,
    texts: {
      noCode: 'Connecte VevozudU ou Comptes IBKR pour les comparaisons.',
      late: 'Historique comparatif indisponible.',
      failed: 'Historique comparatif indisponible.',
    },
    update() {
      const { connected, rows } = poll.reply ?? {};
      if (awaitsOil && connected && rows?.some(({ symbol, loading }) => symbol === 'MCL' && loading))
        poll.hurry(oilPause);
      update();
    },
  });
  return {
    read(now, { enabled, replay, mcl }) {
      // Set before the early return, so that an update after the study was switched off no longer
      // hurries the poll.
      awaitsOil = enabled && !replay && mcl;
      if (!enabled || replay) {
        poll.drop();
        return undefined;
      }
      poll.ask();
      const { reply, problem } = poll;
      // A reply received at 12:00:00 serves until just before 12:01:30; now has to come from the
      // same clock as Date.now().
      if (reply?.connected && now - reply.receivedAt < replyLife) return reply;
      return { connected: false, rows: [], error: problem };
    },
    stop: poll.drop,
  };
}
