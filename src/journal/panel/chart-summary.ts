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

/** Writes the session so that the styles can begin with its name, where the whole sentence has no room. */
function paintSession(element: HTMLElement, line: string): void {
  if (element.textContent !== line) {
    const opening = line.startsWith(sessionOpening) ? sessionOpening : '';
    const start = makeElement(element.ownerDocument, 'span', { className: 'session-opening' }, opening);
    element.replaceChildren(start, line.slice(opening.length));
  }
  paintAttribute(element, 'title', line);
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
    paintShort('gap', { text: session.gapCue?.text ?? '', title: session.gapCue?.description });
    paintSession(part('session'), session.line);
  };
}
