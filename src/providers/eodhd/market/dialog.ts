import { eodhdSentimentLabel } from '../../../news/article/sentiment-label';
import { $ } from '../../../shell/lookup';
import { paintText } from '../../../shell/paint';
import type { EodhdMarketData } from './service';

const switches = ['news', 'companyNews', 'sentiments', 'economy'] as const;

/** Connects the dialog in which the trader starts, tunes and pauses the service. */
export function setupEodhdData(service: EodhdMarketData, showNews: () => void) {
  const dialog = $<HTMLDialogElement>('eodhd-market-dialog')!;
  const get = (name: string) => $<HTMLInputElement>(`eodhd-market-${name}`)!;
  const say = (text: string) => paintText(get('status'), text);
  let isConnecting = false;

  function draw(): void {
    if (!dialog.open) return;
    say(isConnecting ? 'Lecture des accès EODHD sélectionnés…' : service.state().message);
    paintText(get('sentiment'), eodhdSentimentLabel(service.readSentiment()));
  }

  get('connect').addEventListener('click', async () => {
    const chosen = Object.fromEntries(switches.map(name => [name, get(name).checked]));
    isConnecting = true;
    draw();
    const { message } = await service.connect({ ...chosen, interval: Number(get('interval').value) });
    isConnecting = false;
    draw();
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
      const { settings } = service.state();
      for (const name of switches) get(name).checked = settings[name];
      get('interval').value = String(settings.interval);
      if (!dialog.open) dialog.showModal();
      draw();
    },
  };
}
