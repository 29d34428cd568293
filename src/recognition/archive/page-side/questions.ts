/*
 * Keeps the page's open requests to the worker in four groups and routes each reply to the promise
 * that waits for it. noQuestions creates the empty groups, and answerQuestion picks the group by
 * the reply's type and the request by its id. Progress leaves a request open, while a result or an
 * error settles it.
 */
import type { ArchiveAuditResult, AuditProgress } from '../../audit/types';
import type { RecognitionResult } from '../../search/types';
import type { ArchiveProgress } from '../client';
import type { ArchiveReply } from '../protocol';
import type { ArchiveMinute } from '../types';
import { createRequests, type Requests } from './requests';

/** Everything for which the page waits on the worker. */
export interface OpenQuestions {
  windows: Requests<readonly ArchiveMinute[], never>;
  searches: Requests<RecognitionResult, number>;
  audits: Requests<ArchiveAuditResult, AuditProgress>;
  /**
   * An update ends without a value; its progress carries a phase, a message and a percentage.
   */
  updates: Requests<void, ArchiveProgress>;
}

/** Nothing is open yet. */
export const noQuestions = (): OpenQuestions => ({
  windows: createRequests(),
  searches: createRequests(() => new Error('Recherche annulée.')),
  audits: createRequests(() => new DOMException('Analyse de l’archive annulée.', 'AbortError')),
  updates: createRequests(),
});

/** Hands a reply with an id to whoever asked. */
export function answerQuestion(
  { windows, searches, audits, updates }: OpenQuestions,
  reply: Extract<ArchiveReply, { id: number }>,
): void {
  // Each group counts its ids from 1, so the same id can be open in several; only the type tells
  // them apart.
  const { id } = reply;
  // The last branch of this chain takes the types not named before it and rejects an update with
  // their text.
  if (reply.type === 'minute-window-result') windows.resolve(id, reply.bars);
  else if (reply.type === 'minute-window-error') windows.reject(id, reply.text);
  else if (reply.type === 'recognition-progress') searches.report(id, reply.progress);
  else if (reply.type === 'recognition-result') searches.resolve(id, reply.result);
  else if (reply.type === 'recognition-error') searches.reject(id, reply.text);
  else if (reply.type === 'model-audit-progress') audits.report(id, reply.progress);
  else if (reply.type === 'model-audit-result') audits.resolve(id, reply.result);
  else if (reply.type === 'model-audit-error') audits.reject(id, reply.text);
  else if (reply.type === 'archive-update-progress')
    updates.report(id, { phase: reply.phase, message: reply.text, percent: reply.percent });
  else if (reply.type === 'archive-update-done') updates.resolve(id);
  else updates.reject(id, reply.text);
}
