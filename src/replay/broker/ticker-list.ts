import { $ } from '../../shell/lookup';
import { offerChoices } from '../../shell/offer-choices';
import { showLine } from '../dialog/controls';
import { replayBrokerInstruments } from './instruments';
import type { Watchlist } from './watchlist';

/** Why no other replay can change its instrument. */
export const needsIbkrReplay = (symbol: string): string =>
  `${symbol} · la sélection de plusieurs graphiques nécessite un Replay IBKR.`;

/** The list "Actif du Replay" with its status, and the choice of an instrument from anywhere. */
export function setupTickerList(watchlist: () => Watchlist | undefined, barCount: () => number) {
  const list = $<HTMLSelectElement>('replay-ticker')!;
  offerChoices(
    list,
    replayBrokerInstruments('ibkr').map(name => [name, name]),
  );
  /** The answer to the trader's last choice in a watchlist. */
  let answer: { of?: Watchlist; text: string } = { text: '' };

  function draw(): void {
    const current = watchlist();
    const pending = current?.pendingSymbol();
    $('replay-ticker-label')!.hidden = !current;
    if (current) list.value = pending ?? current.selected();
    if (pending || answer.of !== current) answer = { text: '' };
    showLine('replay-ticker-status', pending ? `${pending} · Chargement à l’heure du Replay…` : answer.text);
  }

  async function selectInstrument(symbol: string, count: number): Promise<string | undefined> {
    const current = watchlist();
    if (!current) return needsIbkrReplay(symbol);
    return current.selectInstrument(symbol, count);
  }

  list.addEventListener('change', async () => {
    const of = watchlist();
    answer = { of, text: (await selectInstrument(list.value, barCount())) ?? '' };
    draw();
  });

  return { draw, selectInstrument };
}
