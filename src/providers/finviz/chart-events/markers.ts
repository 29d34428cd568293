/*
 * Keeps one button per marker group and the single tooltip that they share. draw matches groups to
 * buttons by id, moves them, rewrites those whose content changed and removes the rest. Listeners
 * record hover, focus and the kind of pointer on the marker, and from these decide whether the
 * tooltip shows; the variable shown holds its present owner. A click closes the tooltip and passes
 * the events of the group to the details dialog.
 */
import { html, nothing, render } from 'lit-html';
import { counted } from '../../../shell/french';
import { makeElement } from '../../../shell/make-element';
import { paintAttribute } from '../../../shell/paint';
import { clamp } from '../../../shell/values/clamp';
import type { FinvizEvent } from '../events/event';
import { analystToneLabels, finvizAnalystGroupTone } from './analyst-tone';
import { type FinvizMarkerGroup, finvizMarkerLaneHeight } from './anchors';
import { earningsToneLabels, finvizEarningsGroupTone } from './earnings-tone';
import type { EventDetails } from './event-details';
import { createFinvizEventIcon, finvizKindLabels } from './event-icon';
import { dateLine, eventPreview } from './event-rows';

/**
 * Applies to the tooltip and to the spoken label alike.
 */
const previewed = 2;
/**
 * The gap in pixels between tooltip and marker, and the least distance from the sides.
 */
const edge = 7;
const widestTooltip = 350;

/**
 * What is remembered of one button. The group is replaced at each new drawing, so listeners must
 * read it from here rather than hold on to the one they were created with.
 */
interface Marker {
  button: HTMLButtonElement;
  group: FinvizMarkerGroup;
  hovered: boolean;
  focused: boolean;
  /**
   * The kind of the last pointer, cleared by a key press.
   */
  pointer?: string;
}

/** The row of buttons under the candles. */
export interface EventMarkers {
  /**
   * The same array as last time is ignored, so changes must come in a new one.
   */
  draw(groups: readonly FinvizMarkerGroup[]): void;
}

/** The tones of a marker's earnings and ratings, and the one that it shows. */
function tonesOf({ kind, tone, events }: FinvizMarkerGroup) {
  const earnings = events.filter(event => event.kind === 'earnings');
  const ratings = events.filter(event => event.kind === 'rating');
  const earningsTone = earnings.length ? finvizEarningsGroupTone(earnings) : undefined;
  // A group of ratings that already carries a tone keeps it; otherwise the tone is worked out from
  // its ratings.
  const ratingTone = ratings.length
    ? kind === 'rating' && tone
      ? (tone as ReturnType<typeof finvizAnalystGroupTone>)
      : finvizAnalystGroupTone(ratings)
    : undefined;
  // Neutral and unknown give way to a direction: neutral earnings with a bullish rating show bull.
  // Bullish earnings with a bearish rating make two directions and show mixed, while two bullish
  // tones collapse into one.
  const directions = new Set(
    [earningsTone, ratingTone].filter(one => one === 'bull' || one === 'bear' || one === 'mixed'),
  );
  // Without a direction the tone of the earnings goes before that of the ratings; a group with
  // neither has none.
  const shown = directions.size > 1 ? 'mixed' : ([...directions][0] ?? earningsTone ?? ratingTone);
  return { earningsTone, ratingTone, shown };
}

/**
 * Compares all that describe reads. Position and lane are left out, because draw writes them in
 * any case. Events are compared by reference and in order.
 */
function isSameGroup(a: FinvizMarkerGroup, b: FinvizMarkerGroup): boolean {
  return (
    a.kind === b.kind &&
    a.tone === b.tone &&
    a.aggregated === b.aggregated &&
    a.timed === b.timed &&
    a.betweenBars === b.betweenBars &&
    a.events.length === b.events.length &&
    a.events.every((event, index) => event === b.events[index])
  );
}

/** The buttons over a chart; each opens the details of its events, and a pointer that rests on it sees a preview. */
export function createEventMarkers(
  root: HTMLElement,
  tooltip: HTMLElement,
  details: EventDetails,
): EventMarkers {
  const markers = new Map<string, Marker>();
  let shown: Marker | undefined;
  let drawn: readonly FinvizMarkerGroup[] | undefined;

  // Without an argument it hides whatever is shown. With one it acts if that marker owns the
  // tooltip, so leaving one button can't close the preview of another.
  function hideTooltip(marker = shown): void {
    if (!shown || marker !== shown) return;
    shown.button.removeAttribute('aria-describedby');
    shown = undefined;
    tooltip.hidePopover();
  }

  function showTooltip(marker: Marker): void {
    // No preview beside an open dialog, nor on a device whose main pointer is a finger.
    if (details.isOpen || matchMedia('(hover: none) and (pointer: coarse)').matches) {
      hideTooltip();
      return;
    }
    const { events, betweenBars, aggregated } = marker.group;
    // An aggregated group gets the line about opening all its events even when it has no more than
    // the preview lists.
    const hasMore = aggregated || events.length > previewed;
    // Rendered even when the marker is already shown, so that its text follows a new drawing.
    render(
      html`${events.slice(0, previewed).map(eventPreview)}${
        betweenBars && !aggregated ? html`<p class="detail">Intervalle sans bougie affichée.</p>` : nothing
      }${hasMore ? html`<p class="detail">Ouvrir les ${events.length} événements</p>` : nothing}`,
      tooltip,
    );
    if (shown !== marker) {
      // Takes the description off the former owner before the new one gets it.
      hideTooltip();
      shown = marker;
      marker.button.setAttribute('aria-describedby', tooltip.id);
      tooltip.showPopover();
    }
    // Comes after showing, because a hidden popover has no size to measure.
    placeTooltip(marker.button);
  }

  /** Above the marker where there is room, and never beyond the chart's sides. */
  function placeTooltip(button: HTMLElement): void {
    const view = root.ownerDocument.defaultView!;
    const area = root.getBoundingClientRect();
    // Both bounds respect the chart and the window, whichever is narrower on that side.
    const left = Math.max(edge, area.left + edge);
    const right = Math.min(view.innerWidth - edge, area.right - edge);
    // Set before measuring, since the width decides how lines wrap and thus the height.
    tooltip.style.maxWidth = `${Math.min(widestTooltip, Math.max(1, right - left))}px`;
    const { offsetWidth: width, offsetHeight: height } = tooltip;
    const marker = button.getBoundingClientRect();
    // With a tooltip 120 high, a marker at 300 gives 173 and the tooltip stands above; a marker at
    // 100 gives -27, so it goes below.
    const above = marker.top - height - edge;
    tooltip.style.left = `${clamp(marker.left + marker.width / 2 - width / 2, left, right - width)}px`;
    tooltip.style.top = `${clamp(above >= edge ? above : marker.bottom + edge, edge, view.innerHeight - edge - height)}px`;
  }

  function create(group: FinvizMarkerGroup): Marker {
    const button = makeElement(root.ownerDocument, 'button', {
      type: 'button',
      className: 'finviz-chart-marker',
    });
    button.setAttribute('aria-haspopup', 'dialog');
    const marker: Marker = { button, group, hovered: false, focused: false };
    const leave = () => {
      // Hover and focus each keep the tooltip open, so losing one isn't enough to hide it.
      if (!marker.hovered && !marker.focused) hideTooltip(marker);
    };
    button.addEventListener('pointerenter', ({ pointerType }) => {
      marker.pointer = pointerType;
      // A tap is meant to open the dialog, so touch leaves no hover behind.
      if (pointerType === 'touch') return;
      marker.hovered = true;
      showTooltip(marker);
    });
    button.addEventListener('pointerdown', ({ pointerType }) => {
      marker.pointer = pointerType;
      if (pointerType !== 'touch') return;
      marker.hovered = marker.focused = false;
      hideTooltip(marker);
    });
    for (const type of ['pointerleave', 'pointercancel'])
      button.addEventListener(type, () => {
        marker.hovered = false;
        leave();
      });
    button.addEventListener('focus', () => {
      // Focus that the browser wouldn't outline, as after a mouse click, brings no preview, and
      // neither does focus after a touch.
      marker.focused = marker.pointer !== 'touch' && button.matches(':focus-visible');
      if (marker.focused) showTooltip(marker);
    });
    button.addEventListener('blur', () => {
      marker.focused = false;
      leave();
    });
    button.addEventListener('keydown', event => {
      // After a key press an earlier touch no longer holds back the preview on focus.
      marker.pointer = undefined;
      // Escape is taken over while this marker's preview is open; otherwise it goes on to the
      // page.
      if (event.key !== 'Escape' || shown !== marker) return;
      event.preventDefault();
      event.stopPropagation();
      hideTooltip();
    });
    button.addEventListener('click', () => {
      hideTooltip();
      const { events } = marker.group;
      details.open(
        events,
        events.length === 1 ? finvizKindLabels[events[0].kind] : counted(events.length, 'événement'),
      );
    });
    // Needed here, because draw compares a new marker with the very group it was made from, finds
    // no change and wouldn't describe it.
    describe(marker);
    root.append(button);
    return marker;
  }

  /** Writes what the marker says and shows. */
  function describe({ button, group }: Marker): void {
    const { kind, events, aggregated, timed, betweenBars } = group;
    const { earningsTone, ratingTone, shown: tone } = tonesOf(group);
    const preview = (event: FinvizEvent) =>
      `${event.symbol} · ${finvizKindLabels[event.kind]} · ${dateLine(event)}`;
    const label = [
      `${counted(events.length, 'événement')} Finviz`,
      earningsTone && `Résultats · ${earningsToneLabels[earningsTone]}`,
      ratingTone && `Notes d’analystes · ${analystToneLabels[ratingTone]}`,
      ...events.slice(0, previewed).map(preview),
    ];
    button.setAttribute('aria-label', label.filter(Boolean).join(' · '));
    // Aggregation goes before an exact time: a timed group that is aggregated is still marked
    // "group".
    Object.assign(button.dataset, {
      kind,
      precision: aggregated ? 'group' : timed ? 'exact' : 'day',
      betweenBars: String(betweenBars),
    });
    // The button is reused, so a tone of its former group has to be removed.
    if (tone) button.dataset.tone = tone;
    else delete button.dataset.tone;
    const page = root.ownerDocument;
    // A mixed group has no single sign. Replacing all children also drops the former count, which
    // is added again below when there are at least two events.
    button.replaceChildren(...(kind === 'mixed' ? [] : [createFinvizEventIcon(page, kind)]));
    if (events.length < 2) return;
    // 99 events read "99", 100 read "99+"; the spoken label keeps the full number.
    const count = makeElement(page, 'span', {}, events.length > 99 ? '99+' : String(events.length));
    count.setAttribute('aria-hidden', 'true');
    button.append(count);
  }

  return {
    draw(groups) {
      // The chart is drawn with every trade, its markers once a second.
      if (groups === drawn) return;
      drawn = groups;
      root.hidden = !groups.length;
      // Starts with every known id; those met in the loop are taken out, and the remainder has no
      // group any more.
      const gone = new Set(markers.keys());
      for (const group of groups) {
        gone.delete(group.id);
        const marker = markers.get(group.id) ?? create(group);
        markers.set(group.id, marker);
        paintAttribute(
          marker.button,
          'style',
          `left: ${group.x.toFixed(1)}px; top: ${group.lane * finvizMarkerLaneHeight}px;`,
        );
        // Compared before the group is replaced, or the test would compare it with itself.
        const isSame = isSameGroup(marker.group, group);
        marker.group = group;
        if (!isSame) describe(marker);
      }
      for (const id of gone) {
        const marker = markers.get(id)!;
        // Hidden before the button goes, so that the tooltip doesn't stay open for an element that
        // has left the page.
        hideTooltip(marker);
        marker.button.remove();
        markers.delete(id);
      }
      // The owner may have moved or changed its events, so text and place are renewed.
      if (shown) showTooltip(shown);
    },
  };
}
