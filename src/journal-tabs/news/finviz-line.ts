import type { SourceStatus } from '../../news/model/context';
import { joined } from '../../news/views/joined';
import type { Lookup } from '../../shell/lookup';
import { paintDisabled, paintHidden, paintText } from '../../shell/paint';

/** How the news of Finviz stand. */
export interface FinvizNews {
  newsStatus(): SourceStatus;
  read(feed: 'news'): { state: string; snapshot?: unknown };
  /** The pages of the companies are wanted, but not allowed yet. */
  asksForCompanies(): boolean;
  refreshNews(): Promise<void>;
}

/** Connects the tab's button and line for Finviz; gives what draws them. */
export function connectFinvizLine(get: Lookup, finviz: FinvizNews): (replay: boolean) => void {
  const button = get<HTMLButtonElement>('market-finviz-news-refresh')!;
  const line = get('market-finviz-news-status')!;
  button.addEventListener('click', () => void finviz.refreshNews());
  return replay => {
    const { name, label, message } = finviz.newsStatus();
    const { state, snapshot } = finviz.read('news');
    paintHidden(button, replay);
    paintHidden(line, replay);
    paintText(line, joined([name, label, message]));
    paintDisabled(button, state === 'loading');
    paintText(
      button,
      finviz.asksForCompanies()
        ? 'Activer Finviz par société'
        : snapshot
          ? 'Actualiser Finviz'
          : 'Charger Finviz',
    );
  };
}
