import { calendarDay as day } from '../../../market-time/time/clock';
import { fieldsOf } from '../../../shell/values/records';
import { journalSetupGrades } from '../../grades/scale';
import { isTime, type StoredRecord, textOf } from '../../reasons/stored-values';
import type { LogScope } from '../../reasons/types';
import type { ConsensusEnd, ConsensusLogRow, ConsensusSetup, TechnicalRiskRecord } from '../types';

/** Where all windows keep the log; the same name locks its writing. */
export const consensusLogStorageKey = 'chartConsensusLogV1';

/** Finished proposals that are kept beside those of the last day. */
export const historyLimit = 200;

const reasonLength = 500;

/** How a proposal can have ended, in French. */
export const endCaptions: Readonly<Record<ConsensusEnd, string>> = {
  neutral: 'Consensus neutre',
  ended: 'Proposition retirée',
  changed: 'Proposition modifiée',
  interrupted: 'Suivi interrompu',
  stop: 'Niveau SL atteint',
  target: 'Niveau TP atteint',
  structure: 'Setup invalidé',
  opposite: 'Consensus opposé',
  expired: 'Scénario expiré',
};

const isText = (value: unknown): value is string =>
  typeof value === 'string' && value.length > 0 && value.length <= 160;
const shortText = (value: unknown) => (isText(value) ? value : undefined);
const isPrice = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value);
const isEnd = (value: unknown): value is ConsensusEnd => typeof value === 'string' && value in endCaptions;

/** Whether a value is a length of time. */
export const isDuration = (value: unknown): value is number =>
  typeof value === 'number' && value > 0 && value < Infinity;

/** Whether a log can name a market. */
export function isScope(value: unknown): value is LogScope {
  const { instrument, mode, session } = fieldsOf(value);
  return isText(instrument) && (mode === 'live' || mode === 'replay') && isText(session);
}

/** Proposals of equal keys belong together. */
export const scopeKey = ({ instrument, mode, session }: LogScope): string =>
  JSON.stringify([instrument, mode, session]);

/** Whether stop and target stand on their sides of the entry. */
export function areSoundLevels(
  value: unknown,
): value is Pick<ConsensusSetup, 'side' | 'entry' | 'stop' | 'target'> {
  const { side, entry, stop, target } = fieldsOf(value);
  if ((side !== 1 && side !== -1) || !isPrice(entry) || !isPrice(stop) || !isPrice(target)) return false;
  return entry > 0 && (entry - stop) * side > 0 && (target - entry) * side > 0;
}

/** Whether a stored value is a proposal. The rest of what it holds is checked when it is restored. */
export function validStoredRow(value: unknown): value is ConsensusLogRow {
  const { id, frame, grade, orderType, start, lastSeen } = fieldsOf(value);
  return (
    isText(id) &&
    isText(frame) &&
    isScope(value) &&
    areSoundLevels(value) &&
    journalSetupGrades.includes(String(grade)) &&
    ['market', 'limit', 'indicative'].includes(String(orderType)) &&
    isTime(start) &&
    isTime(lastSeen) &&
    lastSeen >= start
  );
}

/** A verdict of the account's filter as the log keeps it; one that forbids without a reason is none. */
export function technicalRiskRecord(value: unknown): TechnicalRiskRecord | undefined {
  const { allowed, unavailable, accountLabel, timeframe, condition, reason } = fieldsOf(value);
  const text = allowed === false ? textOf(reason, reasonLength) : undefined;
  if (typeof allowed !== 'boolean' || (!allowed && !text)) return undefined;
  return {
    allowed,
    unavailable: unavailable === true,
    accountLabel: shortText(accountLabel),
    timeframe: shortText(timeframe),
    condition: shortText(condition),
    reason: text,
  };
}

/** The time of a proposal's reasons; nothing when it has none or they can't be of its life. */
function reasonsTime({
  start,
  lastSeen,
  end,
  packedReasons,
  reasonsAt = start,
}: ConsensusLogRow): number | undefined {
  const last = isTime(end) && end >= lastSeen ? end : lastSeen;
  const isOfItsLife = isTime(reasonsAt) && reasonsAt >= start && reasonsAt <= last;
  return packedReasons && isOfItsLife ? reasonsAt : undefined;
}

/** A proposal with the length that its times give. */
export function measured(row: Omit<ConsensusLogRow, 'durationMs'>): ConsensusLogRow {
  return { ...row, durationMs: (row.end ?? row.lastSeen) - row.start };
}

/** When a proposal is over that began at a time; nothing without a planned length. */
export function expiryOf(start: number, planned: number | undefined): number | undefined {
  return planned !== undefined && isTime(start + planned) ? start + planned : undefined;
}

function storedReasons(row: ConsensusLogRow): Pick<ConsensusLogRow, 'packedReasons' | 'reasonsAt'> {
  const { packedReasons } = row;
  const reasonsAt = reasonsTime(row);
  return typeof packedReasons === 'string' && reasonsAt !== undefined ? { packedReasons, reasonsAt } : {};
}

/** A proposal from the storage with every field checked; nothing for anything else. */
export function storedRow(value: unknown): ConsensusLogRow | undefined {
  if (!validStoredRow(value)) return undefined;
  const stored: StoredRecord = fieldsOf(value);
  const { id, instrument, mode, session, frame, side, grade, orderType, entry, stop, target, start } = value;
  const reasons = storedReasons(value);
  const planned = isDuration(stored.plannedDurationMs) ? stored.plannedDurationMs : undefined;
  const isExpiry = isTime(stored.expiresAt) && stored.expiresAt > start;
  const block = technicalRiskRecord(stored.lastTechnicalBlock);
  const { end } = stored;
  const isOpen = end === undefined || end === null;
  const lastEnd = isTime(end) && end >= value.lastSeen ? end : value.lastSeen;
  return measured({
    id,
    instrument,
    mode,
    session,
    frame,
    side,
    grade,
    orderType,
    entry,
    stop,
    target,
    start,
    ...reasons,
    sessionStart: isTime(stored.sessionStart) ? stored.sessionStart : undefined,
    sessionEnd: isTime(stored.sessionEnd) ? stored.sessionEnd : undefined,
    label: shortText(stored.label) ?? frame,
    provisional: stored.provisional === true,
    tradeType: shortText(stored.tradeType),
    plannedDurationMs: planned,
    technicalRisk: technicalRiskRecord(stored.technicalRisk),
    lastTechnicalBlock: block?.allowed === false ? block : undefined,
    signalKey: textOf(stored.signalKey, Infinity),
    blockedSignalKey: textOf(stored.blockedSignalKey, Infinity),
    invalidationPrice: isPrice(stored.invalidationPrice) ? stored.invalidationPrice : undefined,
    lastSeen: Math.max(value.lastSeen, reasons.reasonsAt ?? 0),
    expiresAt: isExpiry ? (stored.expiresAt as number) : expiryOf(start, planned),
    end: isOpen ? undefined : lastEnd,
    endReason: isOpen ? undefined : isEnd(stored.endReason) ? stored.endReason : 'interrupted',
  });
}

const tradeFields = ['start', 'side', 'frame', 'entry', 'stop', 'target'] as const;

/** The copy of a proposal to store when another window has stored one: its latest state, with its earliest reasons. */
export function mergeRecordedRow(
  previous: ConsensusLogRow | undefined,
  row: ConsensusLogRow,
): ConsensusLogRow {
  if (!previous) return row;
  const hasEnded = (copy: ConsensusLogRow) => Number.isFinite(copy.end);
  const isRowLatest =
    hasEnded(row) === hasEnded(previous) ? row.lastSeen >= previous.lastSeen : hasEnded(row);
  const latest = isRowLatest ? row : previous;
  const isSameTrade =
    scopeKey(previous) === scopeKey(row) && tradeFields.every(field => previous[field] === row[field]);
  if (!isSameTrade) return latest;

  const last = latest.end ?? latest.lastSeen;
  const [first] = [previous, row]
    .map(copy => ({ copy, at: reasonsTime(copy) ?? Infinity }))
    .filter(({ at }) => at <= last)
    .sort((a, b) => a.at - b.at);
  if (!first || first.copy === latest) return latest;
  const { copy, at } = first;
  return measured({
    ...latest,
    packedReasons: copy.packedReasons,
    reasonsAt: at,
    lastSeen: Math.max(latest.lastSeen, at),
  });
}

/** Orders proposals from the newest on. */
export function newestFirst(a: ConsensusLogRow, b: ConsensusLogRow): number {
  return b.start - a.start || b.lastSeen - a.lastSeen || (a.id < b.id ? 1 : -1);
}

function isRecent({ mode, start, sessionStart, sessionEnd }: ConsensusLogRow, now: number): boolean {
  const isWithin = sessionStart! <= start && sessionStart! < sessionEnd!;
  return mode === 'live' && start <= now && (isWithin ? sessionEnd! : start) > now - day;
}

/** The proposals to keep, from the newest on: all open ones, those of the last day, and some older ones. */
export function retainRows(rows: readonly ConsensusLogRow[], limit: number, now: number): ConsensusLogRow[] {
  let room = limit;
  return rows
    .toSorted(newestFirst)
    .filter(row => !Number.isFinite(row.end) || isRecent(row, now) || room-- > 0);
}
