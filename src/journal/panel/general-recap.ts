/*
 * Paints one list item per unit of the general horizon. Small functions turn a unit into texts,
 * titles and tones, and the returned painter writes these into elements it keeps by unit key from
 * one pass to the next. Arguments go through the shared `ChoiceLists`, which remembers its items
 * by container, so each unit must keep its evidence element.
 */
import { makeElement } from '../../shell/make-element';
import { paintAttribute, paintHidden, paintText } from '../../shell/paint';
import { formatRatio } from '../arguments/texts';
import { textTone } from '../arguments/tones';
import { journalPercent } from '../formats';
import type { JournalLine } from '../journal-line';
import type { RecapUnit } from '../outlook/types';
import { rangePriceLocation } from '../range-location';
import { directionLabel } from '../words';
import { joined } from './bias-lines';
import type { ChoiceLists } from './choice-lists';

/** What a unit counts in the general horizon: its base, and what it counts now where that differs. */
function weightLine({ baseWeight, effective }: RecapUnit): JournalLine {
  // The base comes in percent and `effective` as a fraction: a base of 25 becomes 0.25 before both
  // are formatted alike.
  const base = journalPercent(baseWeight / 100);
  const now = journalPercent(effective ?? 0);
  // Compares the formatted texts, so a difference too small to show gives no arrow.
  return { text: base === now ? base : `${base} → ${now}`, title: `Poids effectif ${now} · base ${base}` };
}

/** How a unit leans: its reversal, else its trend with the place of the price in a range. */
function recapBias({ reversal, direction = 0, trend, strength, row }: RecapUnit): JournalLine {
  const tone = textTone(direction, strength);
  // A reversal hides trend and range place, and returns no title.
  if (reversal) return { text: `Retournement ${directionLabel(direction).toLowerCase()}`, tone };
  const { low, high } = row?.rangeBounds ?? {};
  // A missing direction counts as 0, so the trend text alone then decides whether the place in the
  // range is added.
  const isRange = direction === 0 && trend === 'Range';
  const place = isRange ? rangePriceLocation(row?.reference, low, high) : undefined;
  return { text: joined([trend, place?.text]), title: place?.description, tone };
}

/** Why a reversal raises the weight of its unit; empty without one. */
function recapReason({ reversal, row }: RecapUnit): string {
  if (!reversal) return '';
  const activity = `Volatilité ${formatRatio(row?.rangeRatio)} · Volume ${formatRatio(row?.volumeRatio)}`;
  // A structural reason replaces the volatility and volume figures; a missing multiplier reads as
  // ×1.
  return `Poids ×${reversal.multiplier ?? 1} · ${reversal.structural ?? activity}`;
}

interface Line {
  element: HTMLElement;
  weight: HTMLElement;
  bias: HTMLElement;
  evidence: HTMLElement;
  reason: HTMLElement;
}

function makeLine(page: Document, label: string): Line {
  const weight = makeElement(page, 'span');
  const bias = makeElement(page, 'p');
  const evidence = makeElement(page, 'p', { className: 'journal-line' });
  const reason = makeElement(page, 'p', { className: 'detail' });
  const element = makeElement(
    page,
    'li',
    {},
    makeElement(page, 'h3', {}, `${label} `, weight),
    bias,
    evidence,
    reason,
  );
  return { element, weight, bias, evidence, reason };
}

/** The units of the general horizon in a list of the page, each with its weight, its bias and why. */
export function createGeneralRecap(
  list: HTMLElement,
  lists: ChoiceLists,
): (recap: readonly RecapUnit[]) => void {
  const lines = new Map<string, Line>();
  return recap => {
    const shown = new Set(recap.map(({ key }) => key));
    // Lines of absent units are hidden, not removed, so they keep their place and reappear when
    // the unit returns.
    for (const [key, { element }] of lines) paintHidden(element, !shown.has(key));
    recap.forEach((unit, index) => {
      let line = lines.get(unit.key);
      if (!line) {
        line = makeLine(list.ownerDocument, unit.label);
        lines.set(unit.key, line);
        // A new line goes before the nearest later unit that already has one: with A and C
        // present, B lands before C. Without such a unit, null appends it.
        const next = recap.slice(index + 1).find(({ key }) => lines.has(key));
        list.insertBefore(line.element, next ? lines.get(next.key)!.element : null);
      }
      const weight = weightLine(unit);
      const bias = recapBias(unit);
      paintText(line.weight, weight.text);
      // The empty string clears a title left by an earlier pass.
      paintAttribute(line.weight, 'title', weight.title ?? '');
      paintText(line.bias, bias.text);
      paintAttribute(line.bias, 'title', bias.title ?? '');
      paintAttribute(line.bias, 'data-text-tone', bias.tone ?? 'neutral');
      // Runs for an empty list too, so that arguments no longer listed are removed and a pressed
      // one among them is released.
      lists.update(line.evidence, unit.choices);
      paintHidden(line.evidence, !unit.choices.length);
      const reason = recapReason(unit);
      paintText(line.reason, reason);
      paintHidden(line.reason, !reason);
    });
  };
}
