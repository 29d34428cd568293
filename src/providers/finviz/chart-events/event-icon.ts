import type { FinvizEventKind } from '../events/event';

const outlines: Record<FinvizEventKind, string> = {
  earnings: 'M3 20h18M7 20v-5M12 20V10M17 20V5',
  dividend:
    'M12 3a9 9 0 1 0 0 18 9 9 0 1 0 0-18M12 6.5v11M15 9.4C14.4 8.5 13.3 8 12 8c-1.7 0-3 .7-3 2 0 2.8 6 1.4 6 4.2 0 1.3-1.3 2-3 2-1.4 0-2.5-.5-3.1-1.5',
  rating: 'm12 3.5 2.6 5.4 5.9.8-4.3 4.1 1.1 5.9-5.3-2.9-5.3 2.9 1.1-5.9-4.3-4.1 5.9-.8z',
};

/** What the page calls each kind of events. */
export const finvizKindLabels: Record<FinvizEventKind, string> = {
  earnings: 'Résultats',
  dividend: 'Dividendes',
  rating: 'Notes d’analystes',
};

/** Draws the sign of a kind of events; it takes the colour of its text. */
export function createFinvizEventIcon(page: Document, kind: FinvizEventKind): SVGSVGElement {
  const svg = 'http://www.w3.org/2000/svg';
  const icon = page.createElementNS(svg, 'svg');
  const path = page.createElementNS(svg, 'path');
  path.setAttribute('d', outlines[kind]);
  icon.setAttribute('viewBox', '0 0 24 24');
  icon.setAttribute('aria-hidden', 'true');
  icon.setAttribute('class', 'finviz-icon');
  icon.dataset.kind = kind;
  icon.append(path);
  return icon;
}
