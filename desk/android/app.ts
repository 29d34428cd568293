import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';
import { workspaceUser } from '../../src/pages/open-workspace';
import type { Installation } from '../demo/installation';
import { servePages } from '../pages';
import { toDesk } from '../services';
import type { ServiceWorld } from '../world';

/** A web request as the page hands it to the native part. */
export interface NativeRequest {
  address: string;
  method: string;
  headers: Record<string, string>;
  body: string;
}

/** What the native part gives back; status 0 when it had no reply. */
export interface NativeReply {
  status: number;
  headers: Record<string, string>;
  body: string;
}

const noReply: NativeReply = { status: 0, headers: {}, body: '' };

/** The device opens signed in: the demo account lies in its saved-login bank. */
const savedLogins = JSON.stringify({
  quorvantelisProfiles: {
    [createHash('sha256').update(workspaceUser).digest('hex')]: {
      userName: 'demo',
      apiKey: 'demo',
      rememberKey: true,
      autoConnect: true,
    },
  },
});

/** The pages that show a workspace: the app puts its native part into them. */
const workspaces = ['/panel.html', '/nasdaq100.html'];

/** Reaches the simulated services under their real addresses; the rest of the outside world isn't there. */
async function request(
  origin: string,
  { address, method, headers, body }: NativeRequest,
): Promise<NativeReply> {
  const simulated = toDesk(address, origin);
  if (!simulated.startsWith(`${origin}/`)) return noReply;
  const reply = await fetch(simulated, { method, headers, body: body || undefined });
  return {
    status: reply.status,
    headers: { 'content-type': reply.headers.get('content-type') ?? '' },
    body: await reply.text(),
  };
}

/** The shipped pages as the Android app shows them, and what its native part does outside the page. */
export function createAndroidApp({ faults }: ServiceWorld, installation: Installation, folder?: string) {
  const pages = servePages(folder && join(folder, 'android'));
  return async (incoming: IncomingMessage, response: ServerResponse, path: string): Promise<void> => {
    if (path === '' || path === '/') {
      response.writeHead(302, { Location: '/android/panel.html' });
      response.end();
    } else if (workspaces.includes(path) && folder) {
      const page = await readFile(join(folder, 'android', path), 'utf8');
      const facts = installation.facts();
      const scripts = facts.demoKeys || facts.sampleArchive ? ['native.js', 'furnish.js'] : ['native.js'];
      const head = [
        `<head><script>deskFacts=${JSON.stringify({ ...facts, savedLogins })}</script>`,
        ...scripts.map(name => `<script src="${name}"></script>`),
      ];
      response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8', 'Cache-Control': 'no-store' });
      response.end(page.replace('<head>', () => head.join('')));
    } else if (path === '/request') {
      const asked = (await json(incoming)) as NativeRequest;
      // Every answer takes its own time, so they come in any order.
      await wait(Math.random() * faults.android.late);
      const origin = `http://${incoming.headers.host}`;
      const reply = faults.android.offline ? noReply : await request(origin, asked).catch(() => noReply);
      response.writeHead(200, { 'Content-Type': 'application/json' });
      response.end(JSON.stringify(reply));
    } else await pages(incoming, response, path);
  };
}
