import type { Span } from '../../../market-time/types';
import { moment } from '../../../shell/formats';
import { shownSetupGrade } from '../../grades/scale';
import { sideName } from '../../trade/texts';
import type { ConsensusLogRow, ConsensusObservation, TechnicalRiskRecord } from '../types';
import { endCaptions } from './rows';
import { isNeutral } from './setup';

const dateTime = moment({ dateStyle: 'short', timeStyle: 'short' });
const joined = (...texts: readonly (string | false | undefined)[]) => texts.filter(Boolean).join(' · ');

/** What the log says before its first pass. */
export const firstMessage = 'En attente du consensus.';

/** What the account's filter says of an entry, in a few words. */
function riskCaption(risk: TechnicalRiskRecord | undefined): string | undefined {
  if (!risk) return undefined;
  if (risk.allowed) return 'Filtre technique satisfait';
  return risk.unavailable ? 'Risque à vérifier' : 'Entrée filtrée';
}

/** The words for the filter beside a proposal: its last verdict, else that it no longer forbids the entry. */
export const riskTag = ({ technicalRisk, lastTechnicalBlock }: ConsensusLogRow): string | undefined =>
  riskCaption(technicalRisk) ?? (lastTechnicalBlock && 'Filtre levé');

/** Which account speaks, and why, with the last time that it forbade the entry. */
export function riskDetails({ technicalRisk, lastTechnicalBlock: last }: ConsensusLogRow): string {
  const block = technicalRisk?.allowed !== false && last;
  return [
    technicalRisk?.accountLabel,
    technicalRisk?.reason,
    block && joined('Dernier blocage', block.accountLabel, block.reason),
  ]
    .filter(Boolean)
    .join('\n');
}

/** The side and the grade of a proposal: "LONG B+". */
export const proposalName = ({ side, grade }: Pick<ConsensusLogRow, 'side' | 'grade'>): string =>
  `${sideName(side)} ${shownSetupGrade(grade)}`;

/** The horizon and the kind of a proposal, and how far it can be relied on. */
export function proposalDetails({ label, tradeType, provisional, orderType, end }: ConsensusLogRow): string {
  const isProvisional = provisional && end === undefined;
  return joined(
    label,
    tradeType,
    isProvisional ? 'Note provisoire' : orderType === 'indicative' && 'Scénario indicatif',
  );
}

/** Where a proposal stands, or how it ended. */
export function stateText({ endReason }: ConsensusLogRow, paused: boolean): string {
  if (endReason) return endCaptions[endReason];
  return paused ? 'En pause · consensus indisponible' : 'En cours';
}

/** Why there is no proposal now. */
export function emptyMessage({ scope, observed, summary }: ConsensusObservation): string {
  const { consensus, cards = [] } = summary;
  const { direction, technicalRisk } = consensus;
  if (!scope) return firstMessage;
  if (!observed) return 'En attente d’une cotation récente pour cet actif.';
  if (isNeutral(consensus)) return 'Consensus neutre. En attente d’un scénario Long ou Short.';
  const card = cards.find(({ side }) => side === direction);
  const isBlocked = direction && technicalRisk?.allowed === false;
  const reason = isBlocked
    ? joined(card?.status, riskCaption({ unavailable: false, ...technicalRisk }))
    : (card?.status ?? card?.entryIssue);
  if (direction && reason) return `Consensus ${sideName(direction)} · ${reason}`;
  return 'En attente d’un scénario noté avec entrée, TP et SL.';
}

/** Since when the log speaks of the trading session. */
export function coverageText(
  session: (Span & { clock: number }) | undefined,
  rows: readonly ConsensusLogRow[],
): string {
  if (!session) return '';
  const { start, end, clock } = session;
  const starts = rows.map(row => row.start).filter(time => time >= start && time < end && time <= clock);
  const first = starts.length
    ? `Première proposition enregistrée le ${dateTime(Math.min(...starts))} NY`
    : 'Aucune proposition enregistrée pour cette séance';
  return `Séance depuis le ${dateTime(start)} NY · ${first}.`;
}
