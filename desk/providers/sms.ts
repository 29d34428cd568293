/*
 * Plays a text message service over HTTP and keeps the accepted messages in memory for as long as
 * the handler lives. A POST is read, then meets a waiting fault, then the check of its key, and
 * last the checks of its fields. A message is stored at the very end, so a request that a fault
 * answers or a check refuses leaves no trace in the list.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { text } from 'node:stream/consumers';
import { setTimeout as wait } from 'node:timers/promises';
import type { ServiceWorld } from '../world';

/** A text message that the simulated service accepted. */
export interface SentSms {
  sid: string;
  /** The played time. */
  at: string;
  from: string;
  to: string;
  body: string;
}

/** Any request for a message is named so in the faults, whatever the account. */
const faultPath = '/Messages.json';
const messages = /^\/2010-04-01\/Accounts\/AC[0-9a-f]{32}\/Messages\.json$/i;
/**
 * Well formed, but refused all the same, so that a caller can meet this error at will.
 */
const unreachable = '+10000000000';

/** Starts the simulated text message service. A look at its own address tells what it has sent. */
export function createSmsService({ clock, faults }: ServiceWorld) {
  const sent: SentSms[] = [];

  function accept(form: URLSearchParams): { status: number; reply: object } {
    const [from, to, body] = ['From', 'To', 'Body'].map(name => form.get(name) ?? '');
    // A plus sign and 8 to 15 digits, the first of them not zero.
    if (!/^\+[1-9]\d{7,14}$/.test(to) || to === unreachable)
      return { status: 400, reply: { code: 21211, message: 'Invalid To number.', status: 400 } };
    if (!body || body.length > 1600)
      return { status: 400, reply: { code: 21617, message: 'Invalid body.', status: 400 } };
    // Numbered by the length of the list, which only grows, so no two messages share an
    // identifier.
    const sid = `SM${String(sent.length + 1).padStart(32, '0')}`;
    sent.push({ sid, at: new Date(clock.now()).toISOString(), from, to, body });
    return { status: 201, reply: { sid, status: 'queued' } };
  }

  return async (request: IncomingMessage, response: ServerResponse, path: string): Promise<void> => {
    const send = (status: number, reply: unknown) => {
      response.writeHead(status, { 'Content-Type': 'application/json', 'Cache-Control': 'no-store' });
      response.end(typeof reply === 'string' ? reply : JSON.stringify(reply));
    };
    if (path === '' && request.method === 'GET') return send(200, sent);
    if (request.method !== 'POST' || !messages.test(path))
      return send(404, { code: 20404, message: 'Not found.' });
    const form = new URLSearchParams(await text(request));
    const fault = faults.take(faultPath);
    // The delay is in played time: 3000 ms at speed 10 wait 300 real ms.
    if (fault?.delay) await wait(fault.delay / clock.played.speed);
    // The response is left open, so the caller has to run into its own timeout.
    if (fault?.answer === 'silence') return;
    // A string is sent as it stands, which delivers this broken JSON with a status of success.
    if (fault?.answer === 'malformed') return send(200, '{"sid":');
    if (fault?.status || fault?.errorCode)
      return send(fault.status ?? 400, { code: fault.errorCode, message: 'Refused.' });
    const key = Buffer.from(request.headers.authorization?.replace(/^Basic /, '') ?? '', 'base64').toString();
    if (!/^SK[0-9a-f]{32}:.+/i.test(key)) return send(401, { code: 20003, message: 'Authenticate.' });
    const { status, reply } = accept(form);
    send(status, reply);
  };
}
