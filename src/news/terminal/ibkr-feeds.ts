/*
 * Draws the relay's providers in the terminal and runs its connect button. Setup attaches the
 * click once and returns a function that repaints the summary and the table from each context it
 * is given. A try to connect writes its progress and result in the status line, then calls changed
 * so that the owner can draw again.
 */
import { html, render } from 'lit-html';
import { missing, quoteDateTime } from '../../shell/formats';
import { paintHidden, paintText } from '../../shell/paint';
import type { NewsContext } from '../model/context';
import type { IbkrNewsConnection } from '../sources/relay/connection';
import { joined } from '../views/joined';
import type { TerminalLookup } from './view';

/** What the relay's feeds do in the terminal. */
export interface IbkrFeedActions {
  /**
   * A rejection is shown to the trader through its message, so it should be an Error with readable
   * text.
   */
  connect(): Promise<IbkrNewsConnection | undefined>;
  selectSource(source: string): void;
  /** A try to connect has ended. */
  changed(): void;
}

/**
 * Until the list is ready, the text tells a connected relay from an absent one. With three
 * providers of which one is verified, it reads 3 annoncé(s) and 1 direct(s) confirmé(s).
 */
function summaryOf(connection: IbkrNewsConnection | undefined): string {
  if (!connection?.ready)
    return connection?.connected ? 'Flux IBKR · détection des fournisseurs' : 'Flux IBKR · à connecter';
  const { providers } = connection;
  return `Flux IBKR · ${providers.length} annoncé(s) · ${providers.filter(({ state }) => state === 'verified').length} direct(s) confirmé(s)`;
}

function outcomeOf(connection: IbkrNewsConnection | undefined): string {
  if (!connection?.ready) return 'En attente de la liste des fournisseurs TWS.';
  return connection.providers.length
    ? 'Connexion demandée pour tous les fournisseurs annoncés par TWS.'
    : 'Aucun fournisseur News API annoncé pour cette session TWS.';
}

/** Connects the fold of the relay's providers; gives what draws it. */
export function setupIbkrFeeds(
  find: TerminalLookup,
  { connect, selectSource, changed }: IbkrFeedActions,
): (context: NewsContext) => void {
  const button = find<HTMLButtonElement>('ibkr-connect');
  const status = find('ibkr-status');
  button.addEventListener('click', async () => {
    // Disabled for the length of the try, so a second click cannot start another one beside it.
    button.disabled = true;
    status.textContent = 'Vérification de la session TWS…';
    status.textContent = await connect().then(outcomeOf, (error: Error) => error.message);
    button.disabled = false;
    changed();
  });

  const line = ({
    code,
    name,
    state,
    label,
    errors,
    historyErrors,
    received,
    history,
    lastPublished,
  }: IbkrNewsConnection['providers'][number]) => {
    const codes = joined([
      errors.length && `Codes TWS en direct ${errors.join(', ')}`,
      historyErrors.length && `Historique ${historyErrors.join(', ')}`,
    ]);
    // The ibkr: prefix and the code form the same key that the source filter compares with a row.
    return html`<tr><th scope="row"><button type="button" @click=${() => selectSource(`ibkr:${code}`)}>${name} · ${code}</button></th>
      <td><span class="news-badge" data-state=${state} title=${codes}>${label}</span></td>
      <td>${received}</td><td>${history}</td><td>${lastPublished ? `${quoteDateTime(lastPublished)} NY` : missing}</td></tr>`;
  };

  return ({ replay = false, ibkrNews }) => {
    paintHidden(find('ibkr'), replay);
    // A replay leaves the hidden table as it was; the next live context fills it again.
    if (replay) return;
    paintText(find('ibkr-summary'), summaryOf(ibkrNews));
    // Without a connection the empty list clears the lines drawn earlier.
    render(ibkrNews?.providers.map(line) ?? [], find('ibkr-providers'));
  };
}
