/*
 * Checks three rules of the file services and the provider sign-in: chosen files lose their
 * handles at sign-out, an unreadable record is logged once, and a single exact sign-in host is
 * opened. A test device supplies the session and local data, so no backend takes part.
 */
import { expect, test } from 'vitest';
import { ACME, MARA, TestDevice } from '../harness-state/testing/device.ts';
import { createFileServices } from './files.ts';
import { SystemBrowserOpenCodeProviderAuthorization } from './provider-authorization.ts';

/**
 * Provides a few fields that these tests reach; the casts silence the types for the remaining
 * ones, so a test that touches more must add it here.
 */
function filesOn(device: TestDevice, record: (event: object) => void = () => undefined) {
  const configuration = { supabaseUrl: 'https://cloud.example', publishableKey: 'key' };
  const cloud = { cloud: {}, configuration, session: device.session, localData: device };
  const options = { userDataPath: device.folder, downloadsPath: device.folder, record };
  return createFileServices(cloud as never, options as never);
}

test('the handles of chosen files end when their member signs out', async () => {
  const device = new TestDevice();
  const files = filesOn(device);
  const file = { organizationId: ACME, path: device.write('plan.txt'), mimeType: 'text/plain' };
  const [chosen] = await files.resources.registerInputAttachments([file]);
  const attachmentHandleId = chosen?.attachmentHandleId ?? '';
  // Signing in again afterwards shows that the handle is gone, not merely hidden while nobody is
  // signed in.
  device.signIn(null);
  device.signIn(MARA);
  const resolved = files.resources.resolveInputAttachment({ organizationId: ACME, attachmentHandleId });
  await expect(resolved).rejects.toMatchObject({ code: 'not_found' });
  await files.dispose();
});

test('a record that cannot be read is logged once, however often it is passed over', async () => {
  const device = new TestDevice();
  const events: object[] = [];
  const files = filesOn(device, (event) => events.push(event));
  device.plant('harness-workspaces', 'later', 2, {});
  await files.workspaceCatalogue.roots(ACME);
  await files.workspaceCatalogue.roots(ACME);
  expect(events).toMatchObject([{ code: 'record.unreadable' }]);
});

test('only the provider’s own sign-in page opens', async () => {
  const opened: string[] = [];
  const authorization = new SystemBrowserOpenCodeProviderAuthorization(async (url) => void opened.push(url));
  const addresses = [
    'https://auth.openai.com:443/oauth?a=1',
    'https://auth.openai.com:8443/',
    'http://auth.openai.com/',
    'https://auth.openai.com.example.com/',
    'https://me@auth.openai.com/',
  ];
  // Waits for refusals and successes alike, since a refused address may reject and must not end
  // the test.
  await Promise.allSettled(addresses.map((address) => authorization.openOpenAiAuthorizationUrl(address)));
  // URL parsing drops 443 as the default port of https, hence the shorter address.
  expect(opened).toEqual(['https://auth.openai.com/oauth?a=1']);
});
