/*
 * Checks which settings the configuration readers accept, with which code they refuse the others,
 * and that a packed runtime disregards its shell. The tables change one valid case at a time, and
 * the embedded configuration is read from a real temporary folder.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test } from 'vitest';
import {
  DesktopBuildEnvironmentError,
  readDesktopApplicationEnvironment,
  readDesktopCloudRuntimeConfiguration,
  readDevelopmentSignInConfiguration,
  readEmbeddedDesktopPublicEnvironment,
} from './configuration.ts';
import { tokenWith } from './testing/scripted-server.ts';

/**
 * Eight characters after the prefix, the fewest that the reader takes.
 */
const KEY = 'sb_publishable_abcdefgh';
/**
 * Has upper-case letters, so the row that uses it shows that the id comes back in lower case.
 */
const CLIENT = 'ABCDEF01-2345-4678-9ABC-DEF012345678';

// A text as second entry is the expected code, an object a part of the expected result. A blank
// service role key counts as absent because it is trimmed, while a blank before the URL is an
// error.
test.each([
  [{}, { supabaseUrl: 'https://backend.example', publishableKey: KEY, desktopOAuthClientId: null }],
  [{ OSTREL_DESKTOP_OAUTH_CLIENT_ID: CLIENT }, { desktopOAuthClientId: CLIENT.toLowerCase() }],
  [{ OSTREL_DESKTOP_OAUTH_CLIENT_ID: `${CLIENT} ` }, 'invalid_desktop_oauth_client_id'],
  [{ SUPABASE_SERVICE_ROLE_KEY: 'x' }, 'privileged_credential_present'],
  [{ SUPABASE_SERVICE_ROLE_KEY: ' ' }, {}],
  [{ SUPABASE_URL: '' }, 'missing_supabase_url'],
  [{ SUPABASE_URL: 'http://127.0.0.1:54321/' }, { supabaseUrl: 'http://127.0.0.1:54321' }],
  [{ SUPABASE_URL: 'http://backend.example' }, 'unsafe_supabase_url'],
  [{ SUPABASE_URL: 'https://backend.example/rest' }, 'invalid_supabase_url'],
  [{ SUPABASE_URL: ' https://backend.example' }, 'invalid_supabase_url'],
  [{ SUPABASE_URL: 'data:,x' }, 'invalid_supabase_url'],
  [{ SUPABASE_PUBLISHABLE_KEY: undefined }, 'missing_publishable_key'],
  [{ SUPABASE_PUBLISHABLE_KEY: 'sb_publishable_' }, 'invalid_publishable_key'],
  [
    { SUPABASE_PUBLISHABLE_KEY: tokenWith({ role: 'anon' }) },
    { publishableKey: tokenWith({ role: 'anon' }) },
  ],
  [{ SUPABASE_PUBLISHABLE_KEY: tokenWith({ role: 'service_role' }) }, 'invalid_publishable_key'],
])('the environment with %j', (changed, expected) => {
  // `changed` is spread last, so its values win: undefined there takes the valid key away.
  const environment = { SUPABASE_URL: 'https://backend.example/', SUPABASE_PUBLISHABLE_KEY: KEY, ...changed };
  const read = () => readDesktopCloudRuntimeConfiguration({ environment, mode: 'development' });
  // The message must equal the code, which shows that the refused value is not repeated in it.
  if (typeof expected === 'string')
    expect(read).toThrow(expect.objectContaining({ code: expected, message: expected }));
  else expect(read()).toMatchObject(expected);
});

test('a packed runtime reaches no unencrypted backend', () => {
  const environment = { SUPABASE_URL: 'http://127.0.0.1:54321', SUPABASE_PUBLISHABLE_KEY: KEY };
  // The development table accepts this same loopback address, so the mode alone makes the
  // difference.
  expect(() => readDesktopCloudRuntimeConfiguration({ environment, mode: 'production' })).toThrow(
    'unsafe_supabase_url',
  );
});

test('a packed runtime takes only what its build fixed', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'configuration-'));
  const runtimeEnvironment = { SUPABASE_URL: 'https://elsewhere.example' };
  // Reads the folder anew at each call, so it first meets no file and later whatever was written
  // last.
  const read = () =>
    readDesktopApplicationEnvironment({
      mode: 'production',
      runtimeEnvironment,
      embeddedEnvironment: readEmbeddedDesktopPublicEnvironment(folder),
    });
  try {
    // No file exists yet, and the shell's SUPABASE_URL must not fill the gap.
    expect(read()).toEqual({});
    const embed = (text: string) => writeFile(path.join(folder, 'public-configuration.json'), text);
    await embed('{"OSTREL_UPDATER_ENABLED":"1"}');
    expect(read()).toEqual({ OSTREL_UPDATER_ENABLED: '1' });
    // In turn a key outside the list, a value that is no string, a list in place of an object, and
    // text that is no JSON. The last fails while reading, the others while checking, all with the
    // same error class.
    for (const wrong of ['{"PATH":"/bin"}', '{"OSTREL_UPDATER_ENABLED":1}', '[]', 'cut {']) {
      await embed(wrong);
      expect(read).toThrow(DesktopBuildEnvironmentError);
    }
  } finally {
    await rm(folder, { recursive: true });
  }
});

// 'password' has exactly the 8 characters required, 'seven77' only 7. An address without a
// password is an error, not the same as no configuration.
test.each([
  [undefined, undefined, true],
  ['dev@local', 'password', true],
  ['dev@local', undefined, false],
  ['dev@local', 'seven77', false],
  ['dev@local@x', 'password', false],
  [' dev@local', 'password', false],
])('the development sign-in %s with %s passes: %s', (email, password, passes) => {
  const environment = { OSTREL_DEV_AUTH_EMAIL: email, OSTREL_DEV_AUTH_PASSWORD: password };
  const read = () => readDevelopmentSignInConfiguration(environment);
  if (passes) expect(read()).toEqual(email === undefined ? null : { email, password });
  else expect(read).toThrow('Development sign-in configuration is invalid.');
});
