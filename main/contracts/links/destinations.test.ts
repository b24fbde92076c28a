import { expect, test } from 'vitest';
import { classifyHost, parseApiOrigin } from './destinations.ts';

test.for([
  ['blocked_name', 'LocalHost api.localhost metadata.google.internal'],
  ['hostname', 'localhost. erp.example 010.1.1.1 1.2.3.4.5 256.1.1.1'],
  ['unspecified', '0.1.2.3 [::]'],
  ['loopback', '127.9.9.9 [::1] [::ffff:7f00:1]'],
  ['link_local', '169.254.169.254 [fe80::1] [FEBF::1] [::ffff:a9fe:a9fe]'],
  [
    'private',
    '10.0.0.8 172.16.0.0 172.31.255.255 192.168.1.1 100.64.0.0 100.127.255.255 [fdff::1] [::ffff:a00:1]',
  ],
  ['reserved', '192.0.2.1 198.19.255.255 198.51.100.1 203.0.113.1 224.0.0.1 [ff02::1] [2001:db8::1]'],
  ['reserved', '[1::2::3] [10000::1] [g::1] [1:2:3:4:5:6:7::8] [1:2:3] [::ffff:127.0.0.1]'],
  ['public', '172.15.255.255 172.32.0.0 100.63.255.255 100.128.0.0 192.0.1.1 198.20.0.0 [2001:db9::1]'],
] as const)('%s: %s', ([expected, hosts]) => {
  // Collects the misfits instead of stopping at the first, so a failure names each host that was
  // classed wrongly.
  expect(hosts.split(' ').filter((host) => classifyHost(host) !== expected)).toEqual([]);
});

test('an origin passes only in its one canonical form', () => {
  expect(parseApiOrigin('http://10.0.0.8:8080')).toEqual({ protocol: 'http:', hostClass: 'private' });
  const others =
    'https://a.example/ https://A.example https://a.example:443 https://u@a.example http://0x7f.1 ftp://a';
  // Keeps the origins that parse to something truthy, so the empty list shows that each variant
  // was refused, even a trailing slash or a spelled-out default port.
  expect(others.split(' ').filter(parseApiOrigin)).toEqual([]);
});
