/*
 * Checks how proxy settings are merged from environment and system, and which proxy an address
 * then gets. Both are passed in as plain objects, so process.env stays untouched.
 */
import { expect, test } from 'vitest';
import { proxyFor, readProxySettings } from './system-network.ts';

/**
 * The module does not export its own list, so a change there must be repeated here.
 */
const LOOPBACK = 'localhost,127.0.0.1,::1,[::1]';

test.each([
  [{}, {}, {}],
  [
    { https_proxy: 'proxy.corp:8080', NO_PROXY: '.corp' },
    { HTTPS_PROXY: 'http://other' },
    { HTTPS_PROXY: 'http://proxy.corp:8080/', NO_PROXY: `.corp,${LOOPBACK}` },
  ],
  [
    {},
    { HTTP_PROXY: 'http://proxy' },
    { HTTPS_PROXY: 'http://proxy/', HTTP_PROXY: 'http://proxy/', NO_PROXY: LOOPBACK },
  ],
  [{ HTTPS_PROXY: 'socks5://proxy' }, {}, {}],
  [{ HTTPS_PROXY: 'http://' }, {}, {}],
])('%j and the system’s %j give %j', (environment, system, expected) => {
  expect(readProxySettings(environment, system)).toEqual(expected);
});

// ".corp" also covers "corp" itself, but "notcorp" lacks the dot before the match. An entry with a
// port counts for that port only: 8443 goes direct, while the default 443 uses the proxy.
test.each([
  ['https://ostrel.example/', 'http://secure/'],
  ['http://ostrel.example/', 'http://plain/'],
  ['https://git.corp/', null],
  ['https://corp/', null],
  ['https://notcorp/', 'http://secure/'],
  ['https://files.example:8443/', null],
  ['https://files.example/', 'http://secure/'],
  ['http://127.0.0.1:4000/', null],
  ['http://[::1]:4000/', null],
])('%s is reached through %s', (address, expected) => {
  const settings = readProxySettings({
    HTTPS_PROXY: 'http://secure',
    HTTP_PROXY: 'http://plain',
    NO_PROXY: '.corp, files.example:8443',
  });
  expect(proxyFor(new URL(address), settings)?.href ?? null).toBe(expected);
});
