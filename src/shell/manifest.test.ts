import { expect, test } from 'vitest';
import { bridgedHosts, type Endpoint, endpoints, originPatterns, setEndpoints } from './endpoints';
import { manifest } from './manifest';

test('the extension asks for each origin once, in the form that a browser accepts', () => {
  const { host_permissions, optional_host_permissions, content_scripts } = manifest('1.2.3');
  const origins = [...host_permissions, ...optional_host_permissions];
  expect(new Set(origins).size).toBe(origins.length);
  expect(origins.filter(origin => !/^https:\/\/[a-z.-]+\/(\*|[\w./]+)$/.test(origin))).toEqual([
    'http://127.0.0.1/*',
  ]);
  for (const { url, grant } of Object.values<Endpoint>(endpoints))
    if (grant)
      expect(
        origins.some(origin => origin.includes(`//${new URL(url).hostname}/`)),
        url,
      ).toBe(true);
  expect(host_permissions).toEqual(expect.arrayContaining(content_scripts[0].matches));
  expect(host_permissions).toContain('https://rtc.vevozudu.example/*');
});

test('Android reaches the listed services, and nothing on the computer that shows them', () => {
  const hosts = bridgedHosts();
  for (const { url, ...service } of Object.values<Endpoint>(endpoints))
    expect(hosts.includes(new URL(url).hostname), url).toBe(service.bridged !== false);
  expect(hosts).not.toContain('127.0.0.1');
  expect(hosts).toContain('www.vevozudu.example');
});

test('a service that moved is asked for where it is now', () => {
  const { url } = endpoints.vevozuduHubs;
  const { url: site } = endpoints.vevozuduWeb;
  setEndpoints({ vevozuduHubs: 'ws://localhost:4000/hubs' });
  expect(originPatterns('vevozuduHubs')).toEqual(['http://localhost/*']);
  // As copied from a browser.
  setEndpoints({ vevozuduWeb: 'https://www.trade.test' });
  expect(originPatterns('vevozuduWeb')).toEqual(['https://trade.test/*', 'https://www.trade.test/*']);
  setEndpoints({ vevozuduHubs: url, vevozuduWeb: site });
});
