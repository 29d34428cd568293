import { expect, test } from 'vitest';
import { parseServiceAddresses } from './service-addresses';

test('takes addresses of known services, without their last slash', () => {
  const text =
    '{"vevozuduApi":"https://a.test/api/","vevozuduHubs":"wss://b.test","fred":"http://127.0.0.1:90"}';
  expect(parseServiceAddresses(text)).toEqual({
    vevozuduApi: 'https://a.test/api',
    vevozuduHubs: 'wss://b.test',
    fred: 'http://127.0.0.1:90',
  });
});

test.each([
  ['{', /not a JSON object/],
  ['[]', /not a JSON object/],
  ['{"constructor":"https://a.test"}', /no service is named "constructor"/],
  ['{"fred":"a.test"}', /"fred" needs an address/],
  ['{"fred":"http://a.test"}', /"fred" needs an address/],
  ['{"fred":"https://me:pw@a.test"}', /"fred" needs an address/],
  ['{"vevozuduHubs":"https://a.test"}', /like wss:/],
])('refuses %s', (text, line) => {
  expect(() => parseServiceAddresses(text)).toThrow(line);
});
