/*
 * Binds the EODHD dialog to the market service through a draft of five settings. `draw` brings the
 * draft and the texts in line with the service, and the connect button sends the draft's changes
 * back. The returned `draw` can be called at any time, as it does nothing while the dialog is
 * closed.
 */
import { eodhdSentimentLabel } from '../../../news/article/sentiment-label';
import { changedMeanwhile, createDraft } from '../../../shell/draft';
import { $ } from '../../../shell/lookup';
import { paintText } from '../../../shell/paint';
import type { EodhdMarketData } from './service';
import type { EodhdDataSettings } from './settings';

/**
 * These names are both setting keys and the ends of element ids, as in `eodhd-market-news`, so the
 * two must change together.
 */
const switches = ['news', 'companyNews', 'sentiments', 'economy'] as const;

/** What the dialog's fields hold. */
type Fields = Pick<EodhdDataSettings, (typeof switches)[number] | 'interval'>;

/** Connects the dialog in which the trader starts, tunes and pauses the service. */
export function setupEodhdData(service: EodhdMarketData, showNews: () => void) {
  const dialog = $<HTMLDialogElement>('eodhd-market-dialog')!;
  const get = (name: string) => $<HTMLInputElement>(`eodhd-market-${name}`)!;
  const say = (text: string) => paintText(get('status'), text);
  // While true, `draw` shows the progress text in place of the service's message, even if called
  // from outside.
  let isConnecting = false;
  const draft = createDraft<Fields>({
    read: () => {
      const ticked = Object.fromEntries(switches.map(name => [name, get(name).checked]));
      return { ...ticked, interval: Number(get('interval').value) } as Fields;
    },
    fill({ interval, ...ticked }) {
      // A switch absent from the values keeps its present tick.
      for (const name of switches) get(name).checked = ticked[name] ?? get(name).checked;
      if (interval !== undefined) get('interval').value = String(interval);
    },
  });
  function stored(): Fields {
    const { news, companyNews, sentiments, economy, interval } = service.state().settings;
    return { news, companyNews, sentiments, economy, interval };
  }

  function draw(): void {
    if (!dialog.open) return;
    draft.follow(stored());
    say(isConnecting ? 'Lecture des accès EODHD sélectionnés…' : service.state().message);
    paintText(get('sentiment'), eodhdSentimentLabel(service.readSentiment()));
  }

  get('connect').addEventListener('click', async () => {
    // Without a usable set of changes nothing is sent, and the status line says why.
    const changes = draft.changes(stored());
    if (!changes) return say(changedMeanwhile);
    isConnecting = true;
    draw();
    const { message } = await service.connect(changes);
    isConnecting = false;
    draw();
    // Comes after `draw`, which would otherwise replace the connection's own result with the
    // general state.
    say(message);
  });
  get('pause').addEventListener('click', () => void service.pause());
  get('view').addEventListener('click', () => {
    dialog.close();
    showNews();
  });

  return {
    draw,
    open(): void {
      draft.open(stored());
      // The dialog must be open before `draw`, which returns early on a closed one.
      if (!dialog.open) dialog.showModal();
      draw();
    },
  };
}
