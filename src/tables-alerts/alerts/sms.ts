import { endpoints } from '../../shell/endpoints';
import { networkTimeout } from '../../shell/net/network-timeout';
import { platformFetch } from '../../shell/net/platform-fetch';
import { anonymous } from '../../shell/net/request';

/** The trader's access to Twilio. It stays in memory: never store it, log it or show it. */
export interface SmsConfig {
  account: string;
  key: string;
  secret: string;
  /** Numbers in international form. */
  from: string;
  to: string;
}

const phoneNumber = /^\+[1-9]\d{7,14}$/;
const smsForms: Record<keyof SmsConfig, RegExp> = {
  account: /^AC[0-9a-f]{32}$/i,
  key: /^SK[0-9a-f]{32}$/i,
  secret: /^[!-~]+$/,
  from: phoneNumber,
  to: phoneNumber,
};

/** Whether every field has the form that Twilio asks for. */
export function isSmsConfig(config: SmsConfig): boolean {
  return (Object.keys(smsForms) as (keyof SmsConfig)[]).every(field => smsForms[field].test(config[field]));
}

/** Twilio answered and won't send the message; the text is for the trader. */
export class SmsRefusal extends Error {}

const timeLimit = 10_000;
const failures = ['failed', 'undelivered', 'canceled'];

/** Hands one message to Twilio. Fails when it is refused, and when it isn't known whether it was accepted. */
export async function sendSms({ account, key, secret, from, to }: SmsConfig, message: string): Promise<void> {
  const start = performance.now();
  const response = await platformFetch(
    `${endpoints.twilio.url}/2010-04-01/Accounts/${account}/Messages.json`,
    {
      method: 'POST',
      headers: { Authorization: `Basic ${btoa(`${key}:${secret}`)}` },
      body: new URLSearchParams({ From: from, To: to, Body: message }),
      ...anonymous,
      timeout: timeLimit,
    },
  );
  const reply = await readWithin(response, timeLimit - (performance.now() - start));
  if (response.ok && reply?.sid && !failures.includes(String(reply.status))) return;
  const code = Number.isInteger(reply?.code) ? reply?.code : response.status;
  throw new SmsRefusal(`Twilio a refusé le SMS (${code}).`);
}

/** The request's own limit ends with the head of the reply; a body that never comes must not hold the next message. */
async function readWithin(response: Response, ms: number): Promise<Record<string, unknown> | null> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(networkTimeout()), ms);
  });
  try {
    return await Promise.race([response.json(), late]);
  } finally {
    clearTimeout(timer);
  }
}
