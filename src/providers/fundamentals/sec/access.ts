import { endpoints, originPatterns } from '../../../shell/endpoints';
import { type HeaderRule, host } from '../../../shell/host';
import { askFor, isAllowed } from '../../../shell/net/permission';
import { ServiceError } from '../../../shell/net/service-error';

/** Where the local storage area holds the contact that the trader gives to the SEC, as `{ email }`. */
export const secContactKey = 'secPublicContactV1';

const headerPermission = 'declarativeNetRequestWithHostAccess';
const ruleId = 36201;
const fallbackVersion = '1.0';
const emailForm = /^[\w.!#$%&'*+/=?^`{|}~-]+@[a-z\d](?:[a-z\d.-]*[a-z\d])?\.[a-z]{2,}$/i;

const refusal = (message: string) => new ServiceError('rights', message);

/** The two sites of the SEC, as the browser grants them. */
export const secPublicOrigins = (): string[] => [...originPatterns('sec'), ...originPatterns('secData')];

/** How the workstation names itself to the SEC, which asks automatic readers for a contact. */
export function secUserAgent(contact: string, version = fallbackVersion): string {
  const email = contact.trim();
  if (email.length > 254 || !emailForm.test(email))
    throw refusal(
      'Indique ton courriel de contact SEC dans les réglages des fondamentaux. Il sert à identifier les requêtes publiques, sans clé API.',
    );
  return `Quorvantelis/${version.replace(/[^\d.]/g, '') || fallbackVersion} ${email}`;
}

/** The rule by which the browser sends that name: to the SEC only, and only from this extension. */
export function secIdentityRule(userAgent: string, extensionId: string | undefined): HeaderRule {
  if (!extensionId || !/^[a-p]{32}$/.test(extensionId))
    throw refusal('L’accès SEC nécessite la version extension Chrome.');
  const sites = [endpoints.sec, endpoints.secData].map(({ url }) =>
    url.replace(/[.*+?^${}()|[\]\\]/g, '\\$&'),
  );
  return {
    id: ruleId,
    priority: 1,
    action: {
      type: 'modifyHeaders',
      requestHeaders: [{ header: 'user-agent', operation: 'set', value: userAgent }],
    },
    condition: {
      regexFilter: `^(?:${sites.join('|')})/`,
      initiatorDomains: [extensionId],
      resourceTypes: ['xmlhttprequest'],
    },
  };
}

/** Opens the way to the SEC's public data and gives the name to send with each request. Only a click may ask for it. */
export async function ensureSecPublicAccess(contact: string, { ask = false } = {}): Promise<string> {
  const { runtime } = host();
  const userAgent = secUserAgent(contact, runtime?.getManifest().version);
  const wanted = { origins: secPublicOrigins(), permissions: [headerPermission] };
  const granted = await (ask ? askFor : isAllowed)(wanted, 'refused').catch(() => false);
  if (!granted) throw refusal('Autorise les sources publiques SEC avec le bouton Charger les fondamentaux.');
  const rules = host().declarativeNetRequest;
  if (!rules) throw refusal('Identification SEC indisponible. Recharge l’extension Chrome mise à jour.');
  const rule = secIdentityRule(userAgent, runtime?.id);
  await rules.updateSessionRules({ removeRuleIds: [ruleId], addRules: [rule] });
  return userAgent;
}

/** Names the trader to nobody any more. */
export async function clearSecPublicIdentity(): Promise<void> {
  await host().declarativeNetRequest?.updateSessionRules({ removeRuleIds: [ruleId] });
}
