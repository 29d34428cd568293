/*
 * Sums up the known events in one button per shown kind. summarize picks the event to name and
 * builds caption, title and tone without touching the page; drawSummary renders these entries and
 * hands the events of a clicked one to the details dialog. The events must arrive in date order
 * and already be limited to what is known at the given moment, since the next and the last one are
 * found by position. A kind without events gets a disabled button that says why.
 */
import { html, nothing, render } from 'lit-html';
import { sessionClock } from '../../../market-time/time/clock';
import type { FinvizEvent, FinvizEventKind } from '../events/event';
import type { FinvizEventSnapshot } from '../events/load';
import type { FinvizFeedState } from '../feed';
import { analystToneLabels, finvizAnalystGroupTone } from './analyst-tone';
import { isFinvizConsensus } from './available-events';
import { earningsToneLabels, finvizEarningsSurprise } from './earnings-tone';
import type { EventDetails } from './event-details';
import { createFinvizEventIcon, finvizKindLabels } from './event-icon';
import { shortDate } from './event-rows';

/** What the summary tells of. */
export interface SummaryInput {
  /** Known events in their order, of the shown kinds. */
  events: readonly FinvizEvent[];
  /**
   * Their order is the order of the buttons.
   */
  kinds: readonly FinvizEventKind[];
  now: number;
  /**
   * A replay has its own value here, so that the texts of the live feed don't explain its gaps.
   */
  status: FinvizFeedState | 'replay';
  coverage?: FinvizEventSnapshot['coverage'];
  categoryFetchedAt?: FinvizEventSnapshot['categoryFetchedAt'];
}

/** One button of the summary. */
export interface SummaryEntry {
  kind: FinvizEventKind;
  items: FinvizEvent[];
  caption: string;
  title: string;
  /**
   * Absent for dividends and for a kind without events.
   */
  tone?: string;
}

/**
 * A state without a text here, such as "available", falls through to the coverage of the kind.
 */
const emptyTexts: Partial<Record<SummaryInput['status'], string>> = {
  loading: 'chargement…',
  permission: 'accès à autoriser',
  replay: 'aucun événement enregistré',
  quota: 'actualisation différée',
  rights: 'calendrier indisponible',
  unavailable: 'calendrier indisponible',
  idle: 'calendrier à charger',
};

/** The tone of the event that a button names, in a word and in French. */
function toneOf(next: FinvizEvent, items: readonly FinvizEvent[]): { tone?: string; words?: string } {
  if (next.kind === 'dividend') return {};
  if (next.kind === 'earnings') {
    const { tone } = finvizEarningsSurprise(next);
    return { tone, words: tone === 'unknown' ? undefined : earningsToneLabels[tone] };
  }
  // The tone is drawn from the other ratings of the same day, not from the last one alone; a
  // consensus isn't a step and stays out.
  const steps = items.filter(event => event.date === next.date && !isFinvizConsensus(event));
  const tone = finvizAnalystGroupTone(steps);
  return { tone, words: analystToneLabels[tone] };
}

/** Says for each kind what comes next, or what came last. */
export function summarize(input: SummaryInput): SummaryEntry[] {
  const { events, kinds, now, status, coverage, categoryFetchedAt } = input;
  const today = sessionClock(now).date;
  // An event of today without a time stays upcoming all day, because comparing undefined with a
  // number is false. One with a time stays so until that time has passed.
  const isUpcoming = ({ date, time }: FinvizEvent) => date > today || (date === today && !(time! < now));
  return kinds.map(kind => {
    const items = events.filter(event => event.kind === kind);
    const label = finvizKindLabels[kind];
    // Ratings look back and name the latest. The others name the first upcoming event, or the last
    // past one: with earnings on 5 February and 9 March, 5 March names the second, and so does 10
    // March.
    const next = (kind === 'rating' ? undefined : items.find(isUpcoming)) ?? items.at(-1);
    if (!next) {
      const reason = emptyTexts[status] ?? (coverage?.[kind] ? 'aucun dans le relevé' : 'indisponible');
      const caption = `${label} · ${reason}`;
      return { kind, items, caption, title: `${caption} · Finviz` };
    }
    // The number counts all listed events of the kind, not those of the named date; a single event
    // shows its symbol instead.
    const caption = `${label} · ${shortDate(next.date)} · ${items.length > 1 ? items.length : next.symbol}`;
    const readAt = categoryFetchedAt?.[kind];
    // The date of the last reading is told when the present snapshot doesn't cover the kind but an
    // earlier reading is known.
    const isOld = !coverage?.[kind] && readAt !== undefined;
    const { tone, words } = toneOf(next, items);
    const title = [
      caption,
      'Finviz',
      isOld && `dernier relevé le ${shortDate(sessionClock(readAt).date)}`,
      words,
    ];
    return { kind, items, caption, title: title.filter(Boolean).join(' · '), tone };
  });
}

/** Draws the buttons, one a kind. */
export function drawSummary(
  root: HTMLElement,
  entries: readonly SummaryEntry[],
  details: EventDetails,
): void {
  const page = root.ownerDocument;
  render(
    entries.map(
      ({ kind, items, caption, title, tone }) => html`<button
        type="button"
        data-tone=${tone ?? nothing}
        title=${title}
        ?disabled=${!items.length}
        @click=${() => details.open(items, finvizKindLabels[kind])}
      >${createFinvizEventIcon(page, kind)}${caption}</button>`,
    ),
    root,
  );
}
