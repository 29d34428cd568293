/*
 * Checks which texts `parseServiceAddresses` accepts and which line it gives for a refusal.
 */
import { expect, test } from 'vitest';
import { parseServiceAddresses } from './service-addresses';

test('takes addresses of known services, without their last slash', () => {
  const text =
    '\uFEFF{"vevozuduApi":"https://a.test/api/","vevozuduHubs":"wss://b.test","fred":"http://127.0.0.1:90"}';
  expect(parseServiceAddresses(text)).toEqual({
    vevozuduApi: 'https://a.test/api',
    vevozuduHubs: 'wss://b.test',
    fred: 'http://127.0.0.1:90',
  });
});

// Plain objects inherit `constructor`, so a lookup without an own-property check would take it for
// a service.
test.each([
  ['{', /not a JSON object/],
  ['[]', /not a JSON object/],
  ['{"fred":"https://a.test",}', /not a JSON object.*position|not a JSON object.*JSON/],
  ['{"fred":"a.test","nobody":"https://a.test"}', /"fred" needs[^\n]*\n.*"nobody"/],
  ['{"constructor":"https://a.test"}', /no service is named "constructor"/],
  ['{"fred":"a.test"}', /"fred" needs an address/],
  ['{"fred":"http://a.test"}', /"fred" needs an address/],
  ['{"fred":"https://me:pw@a.test"}', /"fred" needs an address/],
  ['{"vevozuduHubs":"https://a.test"}', /like wss:/],
])('refuses %s', (text, line) => {
  expect(() => parseServiceAddresses(text)).toThrow(line);
});
