import { missing } from '../../shell/formats';
import { paintAttribute, paintText } from '../../shell/paint';
import { journalPercent } from '../formats';
import { unitFrame } from '../unit-window';

/** A unit of the consensus as its row shows it. */
export interface ShownUnit {
  key: string;
  label: string;
  direction?: number;
  /** Its share of the consensus. */
  effective?: number;
}

/** Opens the arguments of a unit from the element that names it. */
export type OpenUnit = (key: string, opener: HTMLElement) => void;

/** Minutes of the periods and letters that a key or a unit may be made of. */
const periods: Partial<Record<string, number>> = {
  fortnight: 20_160,
  month: 43_200,
  'trailing-month': 43_200,
  s: 1 / 60,
  m: 1,
  h: 60,
  d: 1440,
  w: 10_080,
  mo: 43_200,
};

/** How long a bar of a unit lasts, in minutes; one that no time measures comes last. */
function unitMinutes(key: string): number {
  if (key === 'tick') return Number.MAX_VALUE;
  const { minutes, days, week, period } = unitFrame(key) ?? {};
  if (minutes) return minutes;
  if (days) return days * 1440;
  if (week) return 10_080;
  if (typeof period === 'string' && periods[period]) return periods[period];
  const [, count, letter = ''] = /^(?:last-)?(\d+)(mo|[smhdw])$/.exec(key) ?? [];
  return count ? Number(count) * periods[letter]! : Number.MAX_SAFE_INTEGER;
}

/** The units from the shortest to the longest, in a new list. */
export function orderConsensusTimeframes<Unit extends { key: string }>(units: readonly Unit[]): Unit[] {
  return units.toSorted((a, b) => unitMinutes(a.key) - unitMinutes(b.key));
}

/** The word for the direction of a unit. */
export function consensusDirectionText(direction: number | undefined): string {
  if (direction === 1) return 'haussier';
  if (direction === -1) return 'baissier';
  return direction === 0 ? 'neutre' : 'indisponible';
}

function signOf(direction: number | undefined): string {
  if (direction === 1) return '↑';
  if (direction === -1) return '↓';
  return direction === 0 ? 'neutre' : missing;
}

function makeUnit(page: Document, key: string, open: OpenUnit | undefined): HTMLElement {
  const unit = page.createElement(open ? 'button' : 'span');
  unit.className = 'journal-consensus-unit';
  unit.dataset.frame = key;
  if (open) {
    Object.assign(unit, { type: 'button', ariaHasPopup: 'dialog' });
    unit.setAttribute('aria-controls', 'chart-bias-reasons');
    unit.addEventListener('click', () => open(key, unit));
  }
  return unit;
}

/**
 * Writes the units of the consensus, the shortest first. They stay in place while the same ones are shown. Where
 * somebody can open the arguments of a unit, it is a button.
 */
export function paintConsensusUnits(node: HTMLElement, units: readonly ShownUnit[], open?: OpenUnit): void {
  const ordered = orderConsensusTimeframes(units);
  const tag = open ? 'BUTTON' : 'SPAN';
  const shown = node.getElementsByClassName('journal-consensus-unit') as HTMLCollectionOf<HTMLElement>;
  const same =
    shown.length === ordered.length &&
    ordered.every(({ key }, index) => shown[index].dataset.frame === key && shown[index].tagName === tag);
  if (!same) {
    const page = node.ownerDocument;
    const title = page.createElement('span');
    title.textContent = 'Unités du consensus · ';
    const dot = () => Object.assign(page.createElement('span'), { textContent: ' · ' });
    const parts = ordered.flatMap(({ key }, index) => [index ? dot() : title, makeUnit(page, key, open)]);
    node.replaceChildren(...parts);
  }
  ordered.forEach(({ label, direction, effective }, index) => {
    const unit = shown[index];
    paintText(unit, `${label} ${signOf(direction)} ${journalPercent(effective)}`);
    paintAttribute(unit, 'data-direction', String(direction));
    if (open) paintAttribute(unit, 'title', `Voir les arguments · ${label}`);
  });
}
