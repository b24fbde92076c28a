import { expect, onTestFinished, test } from 'vitest';
import { ChatScreen } from './testing/chat.ts';
import { DOMAIN, startCompanyNetwork } from './testing/company-network.ts';
import { Desktop } from './testing/desktop.ts';

test(
  'behind a proxy that alone knows the backend, a member signs in and chats',
  { timeout: 180_000 },
  async () => {
    const desktop = await Desktop.create();
    onTestFinished(() => desktop.dispose());
    const network = await startCompanyNetwork(`${desktop.dataFolder}/company.pem`, {
      ostrel: desktop.backend.origin,
    });
    desktop.onDispose(async () => network.close());
    const backend = `https://ostrel.${DOMAIN}`;
    Object.assign(desktop.settings, network.settings, {
      SUPABASE_URL: backend,
      OSTREL_INFERENCE_GATEWAY_URL: backend,
      OSTREL_MODEL_CATALOG_URL: `${backend}/api.json`,
    });
    await desktop.start();
    await desktop.signInWithPassword('tomas');
    await desktop.chooseOrganization();
    const chat = new ChatScreen(desktop.page);
    await chat.openNew();
    expect(await chat.ask('write notes.txt: Beans then read notes.txt')).toContain('Beans');
    const page = { call: 'webfetch', input: { url: `${backend}/api.json` } };
    await desktop.control.answer({ steps: [page] }, { steps: ['Read.'] });
    await chat.ask('Read the list of models');
    expect(await desktop.lastToolResult()).toContain('"models"');
    expect(network.asked).toContain(`ostrel.${DOMAIN}:443`);
    expect(network.asked.filter((address) => /127\.0\.0\.1|localhost|::1/.test(address))).toEqual([]);
  },
);
