import type { ServerResponse } from 'node:http';
import { setTimeout as wait } from 'node:timers/promises';
import type { ServiceWorld } from './world';

/** Plays the fault that is switched on for a service, named by its path. Gives whether the answer is spoiled. */
export async function spoil(
  { clock, faults }: ServiceWorld,
  service: string,
  response: ServerResponse,
): Promise<boolean> {
  const fault = faults.take(service);
  if (fault?.delay) await wait(fault.delay / clock.played.speed);
  if (fault?.answer === 'silence') return true;
  const status = fault?.status ?? (fault?.errorCode ? 400 : 200);
  if (status === 200 && !fault?.answer) return false;
  response.writeHead(status, { 'Content-Type': 'application/json', 'Cache-Control': 'no-store' });
  response.end(fault?.answer === 'malformed' ? '{"data":' : '{"error":"Refused."}');
  return true;
}
