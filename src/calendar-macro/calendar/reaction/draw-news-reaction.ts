/*
 * Shows how the market moved around a news item and repeats this every second until the drawing is
 * aborted. Each round takes the candles of the shown market if it has some for the window, and
 * otherwise those read once from the archive. The summary of these candles feeds the status, the
 * explanation, the metrics and the chart together. Rounds share the archived candles, the reading
 * flag and a signature of what was drawn last, so unchanged data costs no redraw.
 */
import { minute } from '../../../market-time/time/clock';
import type { Bar } from '../../../market-time/types';
import type { ArchiveMinute } from '../../../recognition/archive/types';
import { paint, paintText } from '../../../shell/paint';
import { every } from '../../../shell/worker-clock';
import type { ImpactMetrics } from './impact';
import {
  newsPublicationTime,
  newsReactionBounds,
  newsReactionLiveBars,
  newsReactionSummary,
  type ReactionSummary,
} from './news-reaction';
import { shortChange, shortNumber, shortPercent } from './number-texts';
import type { ReactionDrawing } from './reaction-chart';

/** Reads the minutes of the NQ archive that lie in a window. */
export type MinuteWindowReader = (
  window: { from: number; end: number },
  signal: AbortSignal,
) => Promise<readonly ArchiveMinute[]>;

/**
 * `metrics` must contain an element for each of the names used here. Without a reaction it is only
 * hidden: the old figures stay in it until the next reaction overwrites them.
 */
function writeMetrics(metrics: HTMLElement, reaction: ImpactMetrics | undefined): void {
  metrics.hidden = !reaction;
  if (!reaction) return;
  const { change, percent, up, down, range } = reaction;
  const value = (name: string) => metrics.querySelector(`#economic-event-news-${name}`)!;
  const tone = change > 0 ? 'bull' : change < 0 ? 'bear' : 'neutral';
  paint(value('change'), `${shortChange(change)} pts (${shortPercent(percent)} %)`, tone);
  paintText(value('up'), `${shortChange(up)} pts`);
  paintText(value('down'), `${shortChange(down)} pts`);
  paintText(value('range'), `${shortNumber(range)} pts`);
}

/**
 * Without a reaction, the number of closed candles picks the reason: with 0 the first close is
 * still awaited, with more the candles next to the publication are lacking. With a reaction, 4
 * candles of 15 count as a partial window.
 */
function impactText({ reaction, after }: ReactionSummary, duration: number): string {
  if (reaction)
    return `Référence ${shortNumber(reaction.reference)} · clôture précédant la publication. ${
      after < duration ? 'Fenêtre partielle. ' : ''
    }La mesure comprend la bougie de publication.`;
  return after
    ? 'Bougies adjacentes à la publication insuffisantes pour mesurer la variation.'
    : 'Variation calculée à la première clôture après la publication.';
}

/**
 * Draws the candles around a news item and keeps them up to date every second, from the shown market or else from the
 * NQ archive. False when the item has no time of publication.
 */
export function drawNewsReaction(drawing: ReactionDrawing, metrics: HTMLElement): boolean {
  const { item, duration, canvas, market, readMinuteWindow, signal, status, impact, chart } = drawing;
  const publication = newsPublicationTime(item);
  if (publication === undefined) {
    status('Heure de publication inconnue. Le graphique d’impact nécessite une heure confirmée.');
    return false;
  }
  const bounds = newsReactionBounds(publication, duration);
  let archived: readonly Bar[] = [];
  let reading = false;
  let drawn = '';

  function clear(text: string): void {
    chart(undefined);
    metrics.hidden = true;
    status(text);
    impact('');
  }

  /** Draws what is new; tells whether the shown market has the candles. */
  function update(): boolean {
    // True also keeps a drawing that is already aborted from starting to read the archive.
    if (signal.aborted) return true;
    const state = market();
    // In a replay its own time counts as now, so that candles from after that moment don't show up
    // early.
    const asOf = state?.replayTime ?? Date.now();
    if (publication! > asOf) {
      // A replay can go back before the publication. Forgetting the signature makes the same
      // candles be drawn again once it has passed.
      drawn = '';
      clear('En attente de la publication.');
      return false;
    }
    const live = newsReactionLiveBars(state, bounds, publication!, asOf);
    // An archived candle counts only once it has closed: one that opens at 14:30 appears from
    // 14:31 on.
    const bars = live.length ? live : archived.filter(({ time }) => time + minute <= asOf);
    const contract = live.length ? state?.contract : undefined;
    const instrument = contract?.name ?? 'NQ · archive intégrée';
    // `reading` is part of the signature because the end of an empty read changes the message
    // though the candles remain none.
    const signature = JSON.stringify([instrument, reading, bars]);
    if (signature === drawn) return live.length > 0;
    drawn = signature;
    if (!bars.length) {
      clear(
        reading ? 'Lecture de l’archive NQ…' : 'Aucune bougie NQ/MNQ disponible autour de cette publication.',
      );
      return false;
    }

    const summary = newsReactionSummary(bars, publication!, bounds, asOf);
    const { before, after, forming, reaction } = summary;
    const facts = `${instrument} · 1 min · ${before} avant · ${after}/${duration} clôturées depuis la publication${forming ? ' · bougie en cours' : ''}`;
    status(facts);
    impact(impactText(summary, duration));
    writeMetrics(metrics, reaction);
    canvas.setAttribute('aria-label', `Chandeliers ${instrument} autour de la publication. ${facts}`);
    chart(bars, {
      tickSize: contract?.tickSize,
      announcement: publication,
      interval: minute,
      reactionWindow: { ...bounds, reference: reaction?.reference, precision: item.timePrecision },
      caption: `Trait cyan · publication. Zone ombrée · période après la publication.${
        reaction ? ' Trait pointillé blanc · prix de référence.' : ''
      }`,
    });
    return live.length > 0;
  }

  async function readArchive(): Promise<void> {
    reading = true;
    update();
    // A failed read counts as an empty one, so the message about missing candles replaces the one
    // about reading.
    archived = await readMinuteWindow(bounds, signal).catch(() => []);
    reading = false;
    update();
  }

  if (!update()) void readArchive();
  // The timer starts right here, and what `every` returns is called on abort.
  signal.addEventListener('abort', every(1000, update), { once: true });
  return true;
}
