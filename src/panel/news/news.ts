import type { CalendarNewsRecord } from '../../calendar-macro/calendar/markets/news-archive';
import type { CompanyNewsScope } from '../../providers/finviz/news/company-news';

declare module '../panel' {
  interface Panel {
    news?: News;
  }
}

/** What the news give to the other features of a window. */
export interface News {
  /** The headlines of the feeds for the agenda; `marketCalendar.refresh` tells it of news. */
  agendaNews: { read(): readonly CalendarNewsRecord[]; load(): unknown };
  /** Whose company news the open news views want from a provider, with the weights that they use. */
  companyNewsScope(
    provider: 'finviz',
  ): { scope: CompanyNewsScope; weights?: ReadonlyMap<string, number> } | undefined;
  /** The Finviz headlines or the state of their feeds have changed. */
  finvizNewsChanged(): void;
}
