/*
 * Runs the real archive client against the real recognition commands, joined by a fake worker that
 * passes messages within one thread. The tests cover which search survives when several compete,
 * which frames stay cached, and how a new archive or a failure ends a search. `connect` gives each
 * test its own snapshot, commands and client, so ids and caches start afresh.
 */
import { expect, test, vi } from 'vitest';
import { nextTask } from '../../shell/next-task';
import { testArchive } from '../archive/archive.fixture';
import { createArchiveClient } from '../archive/create-client';
import type { ArchiveReply, ArchiveRequest } from '../archive/protocol';
import { newSnapshot } from '../archive/snapshot';
import { recognitionCommands } from './commands';
import { queryAt, walkMinutes } from './search.fixture';

const all = walkMinutes('2025-03-03T00:00Z', 12);
const query = (minutes = 1) => queryAt(all, '2025-03-13T14:00Z', { minutes });

/** The page's client, talking to the worker's commands. */
function connect() {
  const snapshot = newSnapshot(
    { data: testArchive(all), dailyBars: [], indexes: new Map() },
    'imported',
    'nq.csv',
  );
  const commands = recognitionCommands();
  const replies: ArchiveReply[] = [];
  const post = (data: ArchiveReply) => {
    replies.push(data);
    worker.onmessage!({ data } as MessageEvent);
  };
  const task = { snapshot: async () => snapshot, post, pause: nextTask };
  // Stands in for the worker's message handler: an error thrown by a command becomes its failure
  // reply, and a command that returns undefined sends nothing.
  async function postMessage(request: ArchiveRequest) {
    const command = commands[request.type as 'recognition'];
    const reply = await command
      .run(request as never, task)
      .catch(error => command.failure(request as never, error.message));
    if (reply) post(reply);
  }
  const worker = { postMessage, terminate() {} } as unknown as Worker;
  const start = vi.fn(() => worker);
  const ready = () =>
    post({ type: 'ready', ...snapshot.data.metadata, dailyBars: [], source: 'imported', name: 'nq.csv' });
  return { archive: createArchiveClient(start), snapshot, replies, worker, start, post, ready };
}

test('the newest search wins, and an abort stops the worker too', async () => {
  const { archive, replies } = connect();
  let newer: Promise<unknown> | undefined;
  const older = archive.requestChartRecognition(query(), () => {
    // Progress may be reported several times; `??=` starts the newer search just once, while the
    // older one is still running.
    newer ??= archive.requestChartRecognition(query(5));
  });
  await expect(older).rejects.toThrow('Recherche remplacée par une nouvelle demande.');
  expect(await newer).toMatchObject({ minutes: 5 });

  const stop = new AbortController();
  await expect(archive.requestChartRecognition(query(), () => stop.abort(), stop.signal)).rejects.toThrow(
    'Recherche annulée.',
  );
  // The client rejects on the abort without waiting for the worker, so the worker's own reply has
  // to be awaited. Its id is 3 because two searches came before it.
  await vi.waitFor(() => expect(replies.at(-1)).toMatchObject({ type: 'recognition-error', id: 3 }));
});

test('the last two frames are kept', async () => {
  const { archive, snapshot } = connect();
  for (const minutes of [1, 5]) await archive.requestChartRecognition(query(minutes));
  const frame = snapshot.recognitionFrames.get('5/0');
  // The 5-minute frame is reused from the cache, and the 15-minute one then pushes out the
  // 1-minute one. The identity check below shows that the 5-minute frame wasn't built again.
  for (const minutes of [5, 15]) await archive.requestChartRecognition(query(minutes));
  expect([...snapshot.recognitionFrames.keys()]).toEqual(['5/0', '15/0']);
  expect(snapshot.recognitionFrames.get('5/0')).toBe(frame);
});

test('another archive or a dead worker ends a search; an archive after a failure is a change, the first load is none', async () => {
  const { archive, worker, start, post, ready } = connect();
  const changed = vi.fn();
  archive.onArchiveChange(changed);
  // The worker is started by the first request, not by creating the client or by listening for
  // changes.
  expect(start).not.toHaveBeenCalled();
  const search = archive.requestChartRecognition(query());
  ready();
  expect(changed).not.toHaveBeenCalled();
  // The first `ready` was the initial load and left the search running; this second one replaces
  // the archive and ends it.
  ready();
  await expect(search).rejects.toThrow('L’historique NQ a changé.');
  post({ type: 'error', text: 'Absente.' });
  await expect(archive.requestChartRecognition(query())).rejects.toThrow('Absente.');
  ready();
  // One change comes from the second `ready` and one from the `ready` after the error.
  expect(changed).toHaveBeenCalledTimes(2);
  const last = archive.requestChartRecognition(query());
  worker.onerror!({} as ErrorEvent);
  await expect(last).rejects.toThrow('Worker historique interrompu.');
});
