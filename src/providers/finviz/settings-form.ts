/*
 * Drives the controls and status lines of the settings dialog. The caller hands in plain state and
 * feed readings, and each method paints its own part of the page from them, so nothing is
 * remembered here between calls. The feed lines share one builder that joins label, state, time of
 * reading and extras, leaving out what is empty.
 */
import { endpoints } from '../../shell/endpoints';
import { moment } from '../../shell/formats';
import { counted } from '../../shell/french';
import { $ } from '../../shell/lookup';
import { paintAttribute, paintText } from '../../shell/paint';
import type { FinvizFeedState } from './feed';
import type { FinvizReading } from './feeds';
import type { FinvizScreenerSnapshot } from './screener';

/** How a message of the form looks. */
export type FormTone = '' | 'ok' | 'warn';

/** What decides which controls of the form can be used. */
export interface FormState {
  /** Something is being loaded, imported or cleared. */
  busy: boolean;
  /**
   * Kept apart from `busy`, so clearing can stay possible while a load runs.
   */
  canClear: boolean;
  hasAccess: boolean;
  publicPages: boolean;
  canLoadNews: boolean;
}

const readAt = moment({ dateStyle: 'medium', timeStyle: 'short' });

/**
 * The record type demands a text for each feed state. The empty one for `available` drops out of
 * the line, which then shows just the label, the reading and any extras.
 */
const stateTexts: Record<FinvizFeedState, string> = {
  idle: 'En attente de connexion',
  loading: 'Chargement…',
  permission: 'Autorisation Chrome requise',
  quota: 'Limite Finviz atteinte · reprise automatique',
  rights: 'Accès Finviz refusé',
  unavailable: 'Source momentanément indisponible',
  available: '',
};

/** Says how a feed stands and from when its data are. */
function feedText(label: string, { state, snapshot }: FinvizReading, ...more: string[]): string {
  // Stays undefined without a snapshot. A failed feed that still has one shows both its state and
  // the time of the older data.
  const reading = snapshot && `Relevé du ${readAt(snapshot.fetchedAt)} (New York)`;
  return [label, stateTexts[state], reading, ...more].filter(Boolean).join(' · ');
}

const newsLabels = { public: 'Nouvelles publiques Finviz', elite: 'Nouvelles Finviz Elite' };

/** The form of the "Finviz Elite" dialog: its fields, and what it says. */
export function finvizForm() {
  const field = $<HTMLInputElement>('finviz-access')!;
  const remember = $<HTMLInputElement>('finviz-remember')!;
  const connect = $<HTMLButtonElement>('finviz-connect')!;
  const clear = $<HTMLButtonElement>('finviz-clear')!;
  const file = $<HTMLInputElement>('finviz-file')!;
  const loadNews = $<HTMLButtonElement>('finviz-load-news')!;
  const status = $('finviz-status')!;
  $<HTMLAnchorElement>('finviz-exports')!.href = `${endpoints.finvizElite.url}/apis`;

  // The connect button and the status line aren't handed out: they change only through `sync` and
  // `say`.
  return {
    field,
    remember,
    clear,
    file,
    loadNews,
    login: $<HTMLFormElement>('finviz-login')!,
    // Without a tone the empty one is painted, so an earlier warning's look doesn't stay on the
    // next message.
    say(text: string, tone: FormTone = '') {
      paintText(status, text);
      paintAttribute(status, 'data-tone', tone);
    },
    sync({ busy, canClear, hasAccess, publicPages, canLoadNews }: FormState) {
      // The clear and news buttons are left out because they follow their own flags, not `busy`.
      for (const control of [field, remember, connect, file]) control.disabled = busy;
      clear.disabled = !canClear;
      loadNews.disabled = !canLoadNews;
      const hint = hasAccess ? 'Accès configuré · champ facultatif' : 'Coller le jeton ou le lien Finviz';
      paintAttribute(field, 'placeholder', hint);
      paintText(connect, hasAccess ? 'Actualiser Finviz' : 'Connecter et charger');
      paintText(
        loadNews,
        publicPages ? 'Actualiser les nouvelles Finviz' : 'Charger les nouvelles publiques',
      );
    },
    showScreener(snapshot: FinvizScreenerSnapshot | undefined) {
      // A snapshot without `via` counts as received, not imported.
      const how = snapshot?.via === 'csv' ? 'importé' : 'reçu';
      const text = snapshot
        ? `Dernier relevé ${how} le ${readAt(snapshot.fetchedAt)} (New York) · ${counted(snapshot.rows.length, 'titre')}.`
        : 'Aucun relevé Finviz chargé.';
      paintText($('finviz-snapshot')!, text);
    },
    showCorporate(reading: FinvizReading<'corporate'>, publicPages: boolean) {
      const text = feedText('Événements du graphique', reading);
      // The advice needs a snapshot that lacks dividends while the public pages aren't in use;
      // before the first reading there is nothing to advise.
      const lacksDividends = reading.snapshot && !publicPages && !reading.snapshot.coverage.dividend;
      const advice = '. Autorise le calendrier public Finviz pour charger les dividendes.';
      paintText($('finviz-corporate-status')!, lacksDividends ? text + advice : text);
    },
    showNews(reading: FinvizReading<'news'>) {
      const { state, snapshot } = reading;
      const label = snapshot ? newsLabels[snapshot.via] : 'Nouvelles Finviz';
      // Counts headlines only while the feed is available; in other states an older snapshot still
      // gives the label and the time, but no number.
      const count = state === 'available' && snapshot ? counted(snapshot.headlines.length, 'manchette') : '';
      paintText($('finviz-news-status')!, feedText(label, reading, count));
    },
    showMarketIndices(reading: FinvizReading<'marketIndices'>, hasAccess: boolean) {
      const label = 'VIXY et UUP · relevé chaque seconde en séance régulière NY';
      // Connected, the feed only waits for the session.
      const isAsleep = hasAccess && reading.state === 'idle';
      // Without an access, an idle feed goes through `feedText` and says that it awaits a
      // connection.
      paintText($('finviz-etf-status')!, isAsleep ? label : feedText(label, reading));
    },
  };
}
