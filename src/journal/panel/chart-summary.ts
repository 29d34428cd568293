import type { Lookup } from '../../shell/lookup';
import { makeElement } from '../../shell/make-element';
import { paintAttribute, paintHidden } from '../../shell/paint';
import { type JournalLine, paintLine } from '../journal-line';
import type { JournalPass } from '../pass/record';
import { sessionOpening } from '../session/clock';
import { biasLine, breakoutText, joined, rangeLine, setupLine, statusText } from './bias-lines';
import { type OpenUnit, paintConsensusUnits } from './consensus-units';
import { contextText } from './level-lines';
import { paintRange } from './outlook-view';

/** What the summary needs beside its part of the page. */
export interface ChartSummaryNeeds {
  $: Lookup;
  /** Opens the arguments of a unit of the consensus. */
  openUnit(): OpenUnit | undefined;
}

/** Writes a line with one part in an element of its own: the styles leave that out where the line has no room for it. */
function paintAround(
  element: HTMLElement,
  line: string,
  className: string,
  part: string,
  title: string,
): void {
  if (element.textContent !== line) {
    const start = Math.max(0, line.indexOf(part));
    const end = line.includes(part) ? start + part.length : start;
    const span = makeElement(element.ownerDocument, 'span', { className }, line.slice(start, end));
    element.replaceChildren(line.slice(0, start), span, line.slice(end));
  }
  paintAttribute(element, 'title', title);
  paintHidden(element, !line);
}

/**
 * The outlook in short above the chart: the same bias, units and levels as in the journal, which may be closed
 * meanwhile. Gives back what draws it from a pass.
 */
export function createChartSummary({ $, openUnit }: ChartSummaryNeeds): (pass: JournalPass) => void {
  const part = (name: string) => $(`chart-journal-${name}`)!;
  const section = part('summary');
  const chart = $('live-chart');
  /** A line that is cut off tells the rest to the pointer. */
  const paintShort = (name: string, { text, title }: JournalLine) =>
    paintLine(part(name), { text, title: title || text });

  return pass => {
    const { session, context, market } = pass;
    paintHidden(section, Boolean(chart?.hidden));
    part('outlook').toggleAttribute('data-stale', !market.live);
    paintLine(part('status'), { text: market.live ? '' : statusText(pass) });
    const bias = biasLine(pass);
    paintAttribute(part('outlook'), 'data-tone', bias.tone ?? 'neutral');
    paintLine(part('bias'), { ...bias, title: joined([bias.text, bias.title], '\n') });
    paintShort('context', { text: contextText(pass) });
    const { units } = context.consensus;
    paintConsensusUnits(part('consensus'), units, openUnit());
    paintHidden(part('consensus'), !units.length);
    paintRange(part('range'), rangeLine(pass));
    paintShort('breakout', { text: breakoutText(pass) });
    const setup = setupLine(pass);
    paintLine(part('pullback'), { ...setup, title: setup.text });
    const { text: gap = '', prices = '', description } = session.gapCue ?? {};
    paintAround(part('gap'), gap, 'gap-prices', `${prices} · `, joined([gap, description], '\n'));
    paintAround(part('session'), session.line, 'session-opening', sessionOpening, session.line);
  };
}
