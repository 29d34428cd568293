/*
 * Turns an event into the French text and lit-html templates that the dialog and the marker
 * previews show. eventRow gives the full account and eventPreview a short one; both take their
 * heading and tone from headingOf and their date from dateLine. The figures of earnings come from
 * finvizEarningsSurprise, those of dividends and consensus from valueLine. No state is kept
 * between calls, but shortDate reads the current clock, so the same date can later gain its year.
 */
import { html, nothing, type TemplateResult } from 'lit-html';
import { sessionClock } from '../../../market-time/time/clock';
import { decimal, minuteClock, moment, preciseClock, replaySessionDate } from '../../../shell/formats';
import type { FinvizEvent } from '../events/event';
import { plainNumber } from '../events/figures';
import { analystToneLabels, finvizAnalystTone } from './analyst-tone';
import { isFinvizConsensus, isTimedFinvizEvent } from './available-events';
import { type EarningsMetric, earningsToneLabels, finvizEarningsSurprise } from './earnings-tone';
import { finvizKindLabels } from './event-icon';

const compact = decimal({ notation: 'compact', maximumFractionDigits: 4 });
/**
 * Three significant digits: 12.345 is cut to 12.3 with a plus sign, while 0 stays without a sign.
 */
const signed = decimal({ signDisplay: 'exceptZero', maximumSignificantDigits: 3 });

const timings = { bmo: 'Avant l’ouverture', amc: 'Après la clôture', dmt: 'Pendant la séance' };

const dateWithYear = moment({ day: 'numeric', month: 'short', year: 'numeric' });

/** Day and month of a New York date, with the year when it is another one: the events of two years stand together. */
export function shortDate(date: string): string {
  // In 2026, 2026-03-05 reads "5 mars", while 2025-03-05 also gets its year.
  const isThisYear = date.startsWith(sessionClock(Date.now()).date.slice(0, 4));
  // Noon UTC is morning of the same day in New York, so the date can't slip to the day before, as
  // it would from midnight UTC.
  return (isThisYear ? replaySessionDate : dateWithYear)(Date.parse(`${date}T12:00:00Z`));
}

/** When an event takes place, as exactly as it is known. */
export function dateLine(event: FinvizEvent): string {
  const { kind, date, timing, timePrecision } = event;
  // The date of a consensus is that of its reading, so this case comes first and adds neither
  // clock nor session slot.
  if (isFinvizConsensus(event)) return `Consensus au ${shortDate(date)} · date du relevé`;
  if (isTimedFinvizEvent(event)) {
    // A stated precision decides. Without one, a time off the whole minute must carry seconds: a
    // remainder of 15,000 ms selects the precise clock, a remainder of 0 the minute clock and its
    // note.
    const hasSeconds = timePrecision ? timePrecision === 'second' : event.time % 60_000 !== 0;
    const clock = hasSeconds ? preciseClock(event.time) : minuteClock(event.time);
    return `${shortDate(date)} · ${clock} NY${hasSeconds ? '' : ' · précision minute'}`;
  }
  const detached = kind === 'dividend' ? 'Détachement · ' : '';
  const slot = timing ? ` · ${timings[timing]}` : '';
  return `${detached}${shortDate(date)}${slot} · heure non fournie`;
}

/**
 * An estimate of 0 has no percentage, so the difference is then given in dollars: 2 against 1
 * reads +100 %, but 2 against 0 reads +2 $ US.
 */
function change({ percent, delta }: EarningsMetric): string {
  return percent === undefined ? `${signed(delta)} $ US` : `${signed(percent)} %`;
}

const metricLabel = ({ kind }: EarningsMetric) => (kind === 'eps' ? 'BPA' : 'Revenus');

function metricLine(metric: EarningsMetric): string {
  const { kind, actual, estimate } = metric;
  // Revenue is shortened and takes the plural "publiés" and "attendus" to agree with "Revenus";
  // "BPA" stays singular.
  const [format, plural] = kind === 'eps' ? [plainNumber, ''] : [compact, 's'];
  return [
    metricLabel(metric),
    `${format(actual)} $ US publié${plural}`,
    `${format(estimate)} $ US attendu${plural}`,
    change(metric),
  ].join(' · ');
}

/** The figures of a dividend or of the analysts' consensus. */
function valueLine({ kind, amount, specialAmount, currency, rating, targetPrice }: FinvizEvent): string {
  if (kind === 'dividend') {
    const unit = currency ? ` ${currency}` : '';
    // Compared with undefined rather than tested for truth, so that an amount of 0 is still
    // written; a missing one becomes false and is filtered out below.
    const parts = [
      amount !== undefined && `Montant par action ${plainNumber(amount)}${unit}`,
      specialAmount !== undefined && `Dividende spécial par action ${plainNumber(specialAmount)}${unit}`,
    ];
    return parts.filter(Boolean).join(' · ');
  }
  // Earnings, and ratings without a number, yield an empty string, which both callers treat as no
  // line.
  if (kind !== 'rating' || rating === undefined) return '';
  const target = targetPrice === undefined ? '' : ` · objectif de cours ${plainNumber(targetPrice)}`;
  return `Consensus ${plainNumber(rating)} / 5 · 1 achat fort, 3 conserver, 5 vente forte${target}`;
}

/** What an event is, with how it reads. */
function headingOf(event: FinvizEvent): { label: string; tone?: string } {
  const label = finvizKindLabels[event.kind];
  if (event.kind === 'earnings') {
    const { tone } = finvizEarningsSurprise(event);
    // An unknown tone is left out of the label but still returned, so that the row carries it in
    // data-tone.
    return { label: tone === 'unknown' ? label : `${label} · ${earningsToneLabels[tone]}`, tone };
  }
  if (event.kind === 'dividend') return { label };
  const tone = finvizAnalystTone(event);
  // A consensus keeps the general label of its kind; another rating is named by its tone.
  return { label: isFinvizConsensus(event) ? label : analystToneLabels[tone], tone };
}

function fullLines(event: FinvizEvent): TemplateResult[] {
  const { metrics, tone } = finvizEarningsSurprise(event);
  const isEarnings = event.kind === 'earnings';
  // Details are added when fewer than two figures could be compared; with both EPS and revenue
  // listed they are left out. The false and empty entries are dropped below.
  const texts = [
    isEarnings ? tone === 'unknown' && earningsToneLabels.unknown : valueLine(event),
    // Those of a consensus only repeat its target.
    metrics.length < 2 && !isFinvizConsensus(event) && event.details,
  ];
  return [
    ...metrics.map(metric => html`<p data-tone=${metric.tone}>${metricLine(metric)}</p>`),
    ...texts.filter(Boolean).map(text => html`<p>${text}</p>`),
    html`<p class="detail">Source ${event.source ?? 'Finviz'}</p>`,
  ];
}

function shortLine(event: FinvizEvent): string {
  const { metrics, tone } = finvizEarningsSurprise(event);
  const figures = metrics.map(metric => `${metricLabel(metric)} ${change(metric)}`).join(' · ');
  const isUnknown = event.kind === 'earnings' && tone === 'unknown';
  // The first text that isn't empty wins, so earnings without a comparison show their details
  // before falling back to the notice that none is available.
  return figures || valueLine(event) || event.details || (isUnknown ? earningsToneLabels.unknown : '');
}

/** An event with all that is known of it. */
export function eventRow(event: FinvizEvent): TemplateResult {
  const { label, tone } = headingOf(event);
  // A tone of nothing makes lit-html leave the attribute out, so dividends match no tone style.
  return html`<li data-tone=${tone ?? nothing}><b>${event.symbol} · ${label}</b><p class="detail">${dateLine(event)}</p>${fullLines(event)}</li>`;
}

/** An event in three lines. */
export function eventPreview(event: FinvizEvent): TemplateResult {
  const { label, tone } = headingOf(event);
  const line = shortLine(event);
  return html`<div data-tone=${tone ?? nothing}><b>${event.symbol} · ${label}</b><p class="detail">${dateLine(event)}</p>${line ? html`<p>${line}</p>` : nothing}</div>`;
}
