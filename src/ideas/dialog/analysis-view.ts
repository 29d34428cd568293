/*
 * Writes the analysis of an idea into the elements of the dialog, or clears it when there is none.
 * linesOf gathers the plain texts under the names that complete the element ids; draw writes them,
 * then adds the verdict with its tone, the outcome table and the journal groups. The names last
 * written are kept between calls, so that drawWithout can empty just those lines before it puts
 * the reason in their place.
 */
import { html, render } from 'lit-html';
import { probabilitySummary } from '../../journal/sizing/trade-probability';
import type { Lookup } from '../../shell/lookup';
import { paint, paintHidden, paintText } from '../../shell/paint';
import { frameLabel } from '../model/analysis-frames';
import { describeLevel } from '../model/levels';
import type { TradeIdeaSizing, TradeOpinion } from '../model/types';
import {
  type ArchiveTexts,
  consensusLine,
  distancesLine,
  durationLine,
  evidenceLine,
  explanationLine,
  journalGroups,
  outcomeRows,
  sourceLine,
} from './analysis-texts';
import type { Findings } from './findings';

/**
 * The keys are the ends of element ids after trade-idea-, so a new key needs an element of that
 * name in the page.
 */
function linesOf(found: Findings, sizing: TradeIdeaSizing, archive: ArchiveTexts): Record<string, string> {
  const { idea, snapshot, profile, plan } = found;
  const unit = frameLabel(profile.biasKey);
  return {
    'active-frame': `Analyse détaillée · ${unit}`,
    'active-bias': `Biais ${unit} · ${plan?.label ?? 'indisponible'}`,
    explanation: explanationLine(found),
    'target-summary': describeLevel('TP', idea.target, idea.entry, snapshot.contract),
    'stop-summary': describeLevel('SL', idea.stop, idea.entry, snapshot.contract),
    distances: distancesLine(found),
    'probability-result': probabilitySummary(found.qualification),
    duration: durationLine(found),
    sample: sourceLine(found, archive),
    consensus: consensusLine(found),
    evidence: evidenceLine(found, sizing),
  };
}

/** The detailed analysis of the viewed unit. */
export function createAnalysisView(get: Lookup, archive: ArchiveTexts) {
  const part = (name: string) => get(`trade-idea-${name}`)!;
  let written: string[] = [];
  return {
    show: (shown: boolean): void => paintHidden(part('result'), !shown),
    draw(found: Findings, sizing: TradeIdeaSizing): void {
      const lines = linesOf(found, sizing, archive);
      written = Object.keys(lines);
      for (const name of written) paintText(part(name), lines[name]);
      paint(part('verdict'), found.verdict.title, found.verdict.tone);
      const [rows, groups] = [outcomeRows(found), journalGroups(found)];
      // Hidden when there are no rows, yet rendered all the same, so that the rows of an earlier
      // idea are replaced.
      paintHidden(part('outcome-table'), !rows.length);
      render(
        rows.map(([name, value]) => html`<tr><th scope="row">${name}</th><td>${value}</td></tr>`),
        part('outcomes'),
      );
      paintHidden(part('journal'), !groups.length);
      render(
        groups.map(
          ({ title, texts }) => html`<h4>${title}</h4><ul>${texts.map(text => html`<li>${text}</li>`)}</ul>`,
        ),
        part('journal-groups'),
      );
    },
    /** Says why there is no analysis, and leaves nothing of the last one standing. */
    drawWithout({ title, text, tone }: TradeOpinion): void {
      // splice(0) empties the list as it hands it over, so a second call in a row clears nothing
      // here. This must come before the writes below, since active-frame and explanation are among
      // the names cleared.
      for (const name of written.splice(0)) paintText(part(name), '');
      for (const name of ['outcome-table', 'journal']) paintHidden(part(name), true);
      paintText(part('active-frame'), 'Analyse détaillée');
      paint(part('verdict'), title, tone);
      paintText(part('explanation'), text);
    },
    revealTradeAnalysis(): void {
      part('result').scrollIntoView({ behavior: 'smooth', block: 'start' });
      // The focus must not scroll by itself, or it would cut across the smooth scroll just begun.
      part('active-frame').focus({ preventScroll: true });
    },
  };
}
