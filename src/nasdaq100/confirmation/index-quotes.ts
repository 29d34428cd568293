/*
 * Polls the IBKR relay for two indices and turns its answer into a line to show and a sentence to
 * speak. `parse` checks the outer shape of an answer; each quote is judged later, when the text is
 * written, so one bad index does not hide the other. The text is rebuilt from the last reply at
 * every read, which lets a quote turn stale without a new answer.
 */
import { isUnknownRoute, RelayError } from '../../feeds/relays/relay-error';
import { readRecord } from '../../feeds/relays/relay-http';
import { decimal } from '../../shell/formats';
import { createRelayPoll } from '../relay-poll';

const freshness = 90_000;
/**
 * In the order of IBKR's codes, which begin at 1: code 3 reads `modes[2]`, "différé".
 */
const modes = ['temps réel', 'gelé', 'différé', 'différé gelé'];
const priceText = decimal({ minimumFractionDigits: 2, maximumFractionDigits: 2 });

const indices = [
  { key: 'VIX', label: 'VIX', symbols: ['VIX'] },
  { key: 'DXY', label: 'Dollar Index DXY', symbols: ['DXY', 'DX'] },
];

/** What the relay says of an index, as far as it can be trusted. */
interface IndexQuote {
  price: number;
  time: number;
  /** IBKR's kind of market data: 1 live, 2 frozen, 3 late, 4 late and frozen. */
  mode: number;
  secType: string;
  symbol: string;
  timeBasis?: string;
}

/** The relay's answer on the indices. */
export interface IndexReply {
  connected: boolean;
  quotes: Readonly<Record<string, Partial<IndexQuote> | null | undefined>>;
  errors?: Readonly<Record<string, unknown>> | null;
}

/** What the VIX and the dollar index do, written and spoken. */
export interface MacroMarkets {
  text: string;
  speech: string;
}

function isSound(quote: Partial<IndexQuote> | null | undefined, symbols: readonly string[], now: number) {
  // The defaults are chosen to fail: a missing price is not above 0, a missing time is later than
  // `now`, and mode 0 looks up `modes[-1]`, which is undefined.
  const { price = 0, time = Infinity, mode = 0, secType, symbol = '' } = quote ?? {};
  const isPriced = price > 0 && price < Infinity && time <= now;
  // The security type and symbol must match too, so a future or another instrument under the same
  // key is not shown as the index.
  return isPriced && modes[mode - 1] !== undefined && secType === 'IND' && symbols.includes(symbol);
}

/** Writes each index with how live its quote is. */
export function macroMarketSnapshot({ connected, quotes, errors }: IndexReply, now: number): MacroMarkets {
  const rows = indices.map(({ key, label, symbols }) => {
    const quote = quotes[key];
    if (!isSound(quote, symbols, now)) {
      const error = errors?.[key];
      // Anything but a text becomes false and gives way to the general message; long texts are cut
      // at 350 characters.
      const reason = typeof error === 'string' && error.slice(0, 350);
      return `${label} · ${reason || 'cotation indisponible'}`;
    }
    const { price, time, mode, timeBasis } = quote as IndexQuote;
    // A sound quote stays visible when it is old or TWS is disconnected, with the warning beside
    // it. At an age of 120 seconds "périmé" appears; at exactly 90 it does not yet.
    const parts = [
      `${label} ${priceText(price)}`,
      !connected && 'TWS déconnecté',
      now - time > freshness && 'périmé',
      modes[mode - 1],
      timeBasis === 'exchange' ? 'horodatage marché' : 'horodatage de réception',
    ];
    return parts.filter(Boolean).join(' · ');
  });
  // The dots that separate the written parts become full stops, which gives the spoken text its
  // pauses.
  const said = rows.map(row => row.replaceAll(' · ', '. ')).join('. ');
  return {
    text: `Indices IBKR · ${rows.join(' | ')}`,
    speech: `Indices complémentaires. ${said}. Les indices seuls ne déterminent pas le sens du Nasdaq.`,
  };
}

async function parse(answer: Response): Promise<IndexReply> {
  const { status } = answer;
  // The two cases with a remedy of their own come before the general HTTP error, which would
  // otherwise swallow them.
  if (status === 401) throw new RelayError('Code du relais refusé : reconnecte Comptes IBKR.');
  if (isUnknownRoute(status)) throw new RelayError('Relais IBKR à mettre à jour pour essayer VIX et DXY.');
  if (!answer.ok) throw new RelayError(`Indices IBKR indisponibles (HTTP ${status}).`);
  // An answer without a record becomes an empty object and fails the check below with the same
  // message.
  const { connected, quotes, errors } = (await readRecord<IndexReply>(answer)) ?? {};
  // `typeof` also says "object" for arrays, hence the separate test.
  if (typeof connected !== 'boolean' || !quotes || typeof quotes !== 'object' || Array.isArray(quotes))
    throw new RelayError('Réponse indices IBKR invalide.');
  return { connected, quotes, errors };
}

/** Reads the VIX and the dollar index with the trader's own rights at IBKR. */
export function setupMacroMarkets(update: () => void) {
  const poll = createRelayPoll({
    path: '/ibkr-macro-markets',
    limit: 7_000,
    parse,
    texts: {
      noCode: 'Connecte Comptes IBKR pour essayer les droits VIX et DXY existants.',
      late: 'Délai de lecture des indices IBKR dépassé.',
      failed: 'Indices IBKR indisponibles.',
    },
    update,
  });
  return {
    /** What they do now, or why that isn't known. */
    read(now: number): MacroMarkets {
      // Called at each read, before the reply is looked at; the text returned now comes from what
      // is already there.
      poll.ask();
      // An earlier reply takes precedence over a later problem; its age then shows in the text.
      // The problem or the waiting text appears only without a reply, and is not spoken.
      if (poll.reply) return macroMarketSnapshot(poll.reply, now);
      const waiting = 'VIX / DXY · vérification des données et des droits IBKR existants…';
      return { text: poll.problem || waiting, speech: '' };
    },
    stop: poll.drop,
  };
}
