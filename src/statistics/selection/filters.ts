/*
 * Builds the filter controls of a statistics dashboard and reads them as one selection. The
 * duration leads: `followDuration` decides which start minutes are offered and which groupings are
 * allowed, and must run before the boxes and the group are read. It remembers the previous
 * duration, so the minute boxes are rebuilt only on a change and ticks survive repeated reads.
 * Nothing here listens for events; the caller decides when to call `read`.
 */
import { $ } from '../../shell/lookup';
import { makeElement } from '../../shell/make-element';
import { type Category, type Grouping, groups, statisticsDurations, twoDigits } from './choices';
import type { Filters, Selection } from './selection';

/** A collapsible set of boxes whose summary counts the ticked ones. */
function createChoices(container: HTMLElement, name: string, label: string) {
  const page = container.ownerDocument;
  const section = makeElement(page, 'details', {});
  const summary = makeElement(page, 'summary', { textContent: label });
  const boxes = makeElement(page, 'div', { className: 'volatility-choices' });
  section.append(summary, boxes);
  container.append(section);
  return {
    section,
    // Replaces the boxes, and with them any ticks.
    offer(values: readonly number[], display: (value: number) => string): void {
      boxes.replaceChildren(
        ...values.map(value => {
          const item = makeElement(page, 'label', {});
          item.append(
            makeElement(page, 'input', { type: 'checkbox', name, value: String(value) }),
            display(value),
          );
          return item;
        }),
      );
    },
    // Also refreshes the count in the heading, so the heading is only as recent as the last read.
    // An empty set means that nothing is ticked.
    read(): Set<number> {
      const ticked = [...boxes.querySelectorAll<HTMLInputElement>(':checked')];
      summary.textContent = ticked.length ? `${label} (${ticked.length})` : label;
      return new Set(ticked.map(({ value }) => Number(value)));
    },
  };
}

/** The minutes of an hour at which a candle of a width can start; none from one hour on. */
function startMinutes(width = 60): number[] {
  // Widths under a minute can start at any minute, so the step is at least 1. A width of 15 gives
  // 0, 15, 30 and 45.
  const step = Math.max(1, width);
  return width < 60 ? Array.from({ length: 60 / step }, (_, index) => index * step) : [];
}

/** The grouping that suits a duration best when the chosen one doesn't. */
function fittingGroup(group: Grouping, hasWidth: boolean, hadWidth: boolean, rolling: boolean): Grouping {
  // Only a change from no width to a width moves `hour` to `slot`; someone who picks `hour` again
  // afterwards keeps it.
  if (hasWidth) return !hadWidth && group === 'hour' ? 'slot' : group;
  if (group !== 'slot' && group !== 'hour') return group;
  // A window of days has no hour of its own, so everything goes together. With no known duration,
  // `hour` remains possible.
  return rolling ? 'all' : 'hour';
}

/**
 * Fills the duration, grouping and filter controls of a dashboard, whose ids begin with `prefix`. `summary` tells the
 * choices while the form is folded away.
 */
export function setupStatisticsFilters(prefix: string, summary: HTMLElement) {
  const durationSelect = $<HTMLSelectElement>(`${prefix}-duration`)!;
  const groupSelect = $<HTMLSelectElement>(`${prefix}-group`)!;
  const filterFields = $(`${prefix}-filters`)!;
  const from = $<HTMLInputElement>(`${prefix}-from`)!;
  const to = $<HTMLInputElement>(`${prefix}-to`)!;
  durationSelect.append(...statisticsDurations.map(({ key, label }) => new Option(label, key)));
  const categories = Object.entries(groups).map(([key, { label, values, display }]) => {
    groupSelect.append(new Option(label, key));
    const choices = createChoices(filterFields, key, label);
    choices.offer(values, display);
    return [key as Category, choices] as const;
  });
  const slotOption = new Option('Créneau NY', 'slot');
  groupSelect.append(slotOption, new Option('Ensemble', 'all'));
  const minutes = createChoices(filterFields, 'minute', 'Minute de départ dans l’heure');
  let previous: (typeof statisticsDurations)[number] | undefined;

  function followDuration() {
    // Undefined when the value matches no duration, such as that of an option already in the form.
    const duration = statisticsDurations.find(({ key }) => key === durationSelect.value);
    const width = duration?.minutes;
    const rolling = Boolean(duration && !width);
    const starts = startMinutes(width);
    minutes.section.hidden = !starts.length;
    // Offering the same minutes again would wipe the ticks on every read.
    if (duration !== previous) minutes.offer(starts, minute => `:${twoDigits(minute)}`);
    // The first option is `hour`, as the first key of `groups`, provided the select was empty at
    // the start.
    groupSelect.options[0].disabled = rolling;
    slotOption.hidden = slotOption.disabled = !width;
    // Needs the earlier duration, so `previous` may only be replaced afterwards.
    groupSelect.value = fittingGroup(groupSelect.value as Grouping, !!width, !!previous?.minutes, rolling);
    previous = duration;
    return duration;
  }

  return {
    /** Brings the controls in line with the duration and gives what is chosen. */
    read(): Selection {
      // Comes first because it can change both the minute boxes and the group read below.
      const duration = followDuration();
      const filters: Filters = { minute: minutes.read() };
      for (const [key, choices] of categories) filters[key] = choices.read();
      // Adds up the ticks of the categories and the minutes: two weekdays and one minute make 3.
      const ticked = Object.values(filters).reduce((sum, { size }) => sum + size, 0);
      const [start, end] = [from.value, to.value];
      summary.textContent = [
        duration?.label,
        groupSelect.selectedOptions[0].text,
        ticked && `${ticked} case(s) cochée(s)`,
        (start || end) && `${start || '…'} à ${end || '…'}`,
      ]
        .filter(Boolean)
        .join(' · ');
      const group = groupSelect.value as Grouping;
      return { start, end, duration: durationSelect.value, width: duration?.minutes, group, filters };
    },
    /** Clears the boxes and both dates. */
    reset(): void {
      // The minute boxes lie in the same container and are cleared too. The duration and group
      // stay, and the counts and summary follow at the next `read`.
      for (const box of filterFields.querySelectorAll('input')) box.checked = false;
      from.value = to.value = '';
    },
  };
}
