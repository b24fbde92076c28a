import { expect, onTestFinished, test } from 'vitest';
import { ChatScreen } from './testing/chat.ts';
import { DOMAIN, startCompanyNetwork } from './testing/company-network.ts';
import { Desktop } from './testing/desktop.ts';

const BACKEND = `https://ostrel.${DOMAIN}`;

/** A runtime whose way to the backend leads through the company's proxy. */
async function joinCompany() {
  const desktop = await Desktop.create();
  onTestFinished(() => desktop.dispose());
  const network = await startCompanyNetwork(`${desktop.dataFolder}/company.pem`, {
    ostrel: desktop.backend.origin,
  });
  desktop.onDispose(async () => network.close());
  Object.assign(desktop.settings, network.settings, {
    SUPABASE_URL: BACKEND,
    OSTREL_INFERENCE_GATEWAY_URL: BACKEND,
    OSTREL_MODEL_CATALOG_URL: `${BACKEND}/api.json`,
  });
  return { desktop, network };
}

test(
  'behind a proxy that alone knows the backend, a member signs in and chats',
  { timeout: 180_000 },
  async () => {
    const { desktop, network } = await joinCompany();
    await desktop.startAs('tomas');
    const chat = new ChatScreen(desktop.page);
    await chat.openNew();
    expect(await chat.ask('write notes.txt: Beans then read notes.txt')).toContain('Beans');
    const page = { call: 'webfetch', input: { url: `${BACKEND}/api.json` } };
    await desktop.control.answer({ steps: [page] }, { steps: ['Read.'] });
    await chat.ask('Read the list of models');
    expect(await desktop.lastToolResult()).toContain('"models"');
    await chat.say(`browse https://shop.${DOMAIN}`);
    await chat.card();
    await desktop.page.click('button', 'Allow in this chat');
    expect(await chat.answer()).toContain('is open. It offers');
    expect(network.asked).toContain(`ostrel.${DOMAIN}:443`);
    expect(network.asked.filter((address) => /127\.0\.0\.1|localhost|::1/.test(address))).toEqual([]);
  },
);

test(
  'a proxy that refuses is named, and no password of its is written down',
  { timeout: 180_000 },
  async () => {
    const { desktop, network } = await joinCompany();
    const withLogin = network.settings['HTTPS_PROXY']?.replace('//', '//max:Hush-7@') ?? '';
    Object.assign(desktop.settings, { HTTPS_PROXY: withLogin, HTTP_PROXY: withLogin });
    network.refuse(407);
    await desktop.start();
    await desktop.signInWithPassword('tomas');
    await desktop.page.find('StaticText', /proxy refuses the connection/);
    network.refuse(null);
    await desktop.page.press('Enter');
    await desktop.chooseOrganization();
    network.refuse(403);
    await desktop.page.find('StaticText', /proxy refuses the connection/);
    await desktop.quit();
    expect(await desktop.filesWith('"proxystatus":407')).toContain('logs/diagnostics.jsonl');
    expect(await desktop.filesWith('Hush-7', btoa('max:Hush-7'))).toEqual([]);
  },
);
