/*
 * Runs a real headless browser against a small local server and collects the addresses it reports.
 * The server offers a page with a link and a form, a redirect within the site and a redirect to
 * another scheme. The test takes them in order, and its steps build on the page and the list that
 * earlier ones left.
 */
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findBrowser } from '../chromium/find-browser.ts';
import { OutsideBrowser } from './outside-browser.ts';

const links: string[] = [];
const browser = new OutsideBrowser({
  program: findBrowser,
  headless: true,
  onLink: (address) => links.push(address),
});
let server: Server;
let site: string;

beforeAll(async () => {
  server = createServer((request, response) => {
    if (request.url === '/done') {
      response.writeHead(302, { location: 'ostrel://auth/callback?code=1' }).end();
    } else if (request.url === '/away') {
      // A relative address has no scheme, so the browser follows this redirect itself and lands on
      // the page below.
      response.writeHead(302, { location: '/' }).end();
    } else {
      response
        .writeHead(200, { 'content-type': 'text/html' })
        .end('<a href="ostrel://app/open">Open</a><form action="/done" method="post"></form>');
    }
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});

afterAll(async () => {
  await browser.close();
  server.close();
});

async function inPage(expression: string): Promise<unknown> {
  // While no page is attached the result is undefined, and the polls simply ask again.
  const answer = await browser.lastPage?.send('Runtime.evaluate', { expression, userGesture: true });
  return answer?.result.value;
}

test('links to the runtime come back from a link, a script and a redirect; the web stays in the browser', async () => {
  await browser.open(`${site}/away`);
  await expect.poll(() => inPage('document.links.length')).toBe(1);
  await inPage('document.links[0].click()');
  await expect.poll(() => links).toEqual(['ostrel://app/open']);
  await inPage('location.href = "ostrel://auth/script"');
  await expect.poll(() => links).toHaveLength(2);
  await inPage('document.forms[0].submit()');
  await expect.poll(() => links.at(-1)).toBe('ostrel://auth/callback?code=1');
  // Three ways gave three addresses: none was reported twice, and the redirect within the site
  // added none.
  expect(links).toHaveLength(3);
  await expect.poll(() => inPage('document.body.innerText')).toContain('You can close this window');
});
