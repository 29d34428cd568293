/*
 * Answers the desk's own routes from the shared world and the installation. A request is first
 * matched against the sample files; otherwise its body is read and the path picks the answer.
 * Reinstalling and changing faults alter state that later requests see, while the sample list and
 * the fault paths are worked out once, when the handler is made.
 */
import { readFile } from 'node:fs/promises';
import { json } from 'node:stream/consumers';
import type { Installation } from '../demo/installation';
import { demoKeys } from '../demo/keys';
import { type FaultChange, groups } from '../faults';
import { sampleFiles, sendSample } from '../samples/samples';
import { type Service, standIns } from '../stand-ins';
import type { ServiceWorld } from '../world';

/** The desk's own pages: what a page needs to know at its start, the demo keys, the sample files and the switches. */
export function createControl(world: ServiceWorld, installation: Installation): Service {
  const { faults } = world;
  const samples = sampleFiles(world);
  const faultPaths = standIns.flatMap(({ base, faultPaths = [base] }) => faultPaths);

  return async (request, response, path) => {
    const send = (record: unknown, status = 200) => {
      response.writeHead(status, { 'Content-Type': 'application/json', 'Cache-Control': 'no-store' });
      response.end(JSON.stringify(record));
    };
    const sample = samples.find(({ name }) => path === `/samples/${name}`);
    if (sample) return sendSample(sample, response);
    // Unreadable JSON becomes null and ends as a 400. Requests other than POST get an empty
    // record, so the test for a bare field below works for them too.
    const body = request.method === 'POST' ? await json(request).catch(() => null) : {};
    if (!body || typeof body !== 'object') return send({ error: 'The body is no JSON record.' }, 400);

    switch (path) {
      case '':
      case '/':
        response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8' });
        return void response.end(await readFile(new URL('control.html', import.meta.url)));
      case '/offer':
        return send({ demoKeys, samples, faultPaths, groups });
      case '/facts':
        if ('bare' in body) {
          installation.reinstall(body.bare === true);
          // Or the new installation would take over the Rithmic sign-in of the old one.
          world.faults.set({ now: 'resetConnector' });
          // Has the browser drop this origin's storage, so that nothing kept there outlives the
          // old installation.
          response.setHeader('Clear-Site-Data', '"storage"');
        }
        return send(installation.facts());
      case '/faults':
        if (request.method === 'DELETE') faults.clear();
        else faults.set(body as FaultChange);
        return send(faults);
      default:
        return send({ error: 'Unknown path.' }, 404);
    }
  };
}
