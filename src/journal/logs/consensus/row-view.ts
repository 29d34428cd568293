import { html, nothing, type TemplateResult } from 'lit-html';
import { missing } from '../../../shell/formats';
import { chartLogTimestamp, logDuration } from '../log-panels';
import type { ConsensusLogRow } from '../types';
import { proposalDetails, proposalName, riskDetails, riskTag, stateText } from './texts';

/** What can be done with a proposal of the log. */
export interface ProposalActions {
  select(row: ConsensusLogRow): void;
  /** Opens its arguments from their button; absent where nothing can show them. */
  explain?(row: ConsensusLogRow, button: HTMLElement): void;
}

/** How a proposal stands in the log. */
export interface ProposalState {
  selected: boolean;
  paused: boolean;
  /** The date that a slim log leaves out. */
  today?: string;
}

/** A click within a row that isn't one on the row. */
const own = (run: (button: HTMLElement) => void) => (event: Event) => {
  event.stopPropagation();
  run(event.currentTarget as HTMLElement);
};

/** A proposal as a row of the log's table. */
export function proposalRow(
  row: ConsensusLogRow,
  { selected, paused, today }: ProposalState,
  { select, explain }: ProposalActions,
): TemplateResult {
  const { id, side, start, end, durationMs, technicalRisk } = row;
  const name = proposalName(row);
  const tag = riskTag(row);
  return html`<tr data-id=${id} data-side=${side} data-selected=${selected} @click=${() => select(row)}>
    <th scope="row"><button type="button" class="consensus-proposal" aria-pressed=${selected}
        @click=${own(() => select(row))}><b>${name}</b> <small>${proposalDetails(row)}</small></button>
      ${
        explain
          ? html`<button type="button" class="consensus-arguments" aria-haspopup="dialog"
              aria-label=${`Arguments de la proposition ${name}`}
              @click=${own(button => explain(row, button))}>Arguments</button>`
          : nothing
      }</th>
    <td class="chart-log-field"><small>IN</small> ${chartLogTimestamp(start, today)}</td>
    <td class="chart-log-field"><small>OUT</small> ${end === undefined ? missing : chartLogTimestamp(end, today)}</td>
    <td class="chart-log-field"><small>Durée</small> ${logDuration(0, durationMs)}</td>
    <td class="chart-log-field"><small>État</small> <span>${stateText(row, paused)}${
      tag
        ? html` <span class="consensus-risk" data-blocked=${technicalRisk?.allowed === false}
            title=${riskDetails(row)}>${tag}</span>`
        : nothing
    }</span></td>
  </tr>`;
}
