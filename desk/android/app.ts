import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';
import { workspaceUser } from '../../src/pages/open-workspace';
import { endpoints } from '../../src/shell/endpoints';
import { servePages } from '../pages';
import { deskServices } from '../services';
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
  for (const [name, path] of Object.entries(deskServices)) {
    const { url } = endpoints[name as keyof typeof deskServices];
    if (!address.startsWith(url)) continue;
    const reply = await fetch(origin + path + address.slice(url.length), {
      method,
      headers,
      body: body || undefined,
    });
    return {
      status: reply.status,
      headers: { 'content-type': reply.headers.get('content-type') ?? '' },
      body: await reply.text(),
    };
  }
  return noReply;
}

/** The shipped pages as the Android app shows them, and what its native part does outside the page. */
export function createAndroidApp({ clock, faults }: ServiceWorld, run: string, folder?: string) {
  const pages = servePages(folder && join(folder, 'android'));
  return async (incoming: IncomingMessage, response: ServerResponse, path: string): Promise<void> => {
    if (path === '' || path === '/') {
      response.writeHead(302, { Location: '/android/panel.html' });
      response.end();
    } else if (workspaces.includes(path) && folder) {
      const page = await readFile(join(folder, 'android', path), 'utf8');
      const facts = JSON.stringify({ clock: clock.played, run, savedLogins });
      response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8', 'Cache-Control': 'no-store' });
      response.end(
        page.replace(
          '<head>',
          () => `<head><script>deskFacts=${facts}</script><script src="native.js"></script>`,
        ),
      );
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
