/*
 * Pins down what the integration and connector tool parsers accept and the messages with which
 * they refuse. Each table starts from a valid sample and changes one aspect of it, so the expected
 * message belongs to that change alone. The samples at the top of each group are shared by the
 * rows below them, and the accepted ones are also compared with the parser's result.
 */
import { expect, test } from 'vitest';
import { ids } from '../testing/samples.ts';
import { parseConnectorToolsView, parseSaveConnectorToolsCommand } from './connector-tools.ts';
import { parseIntegrationConnectCommand, parseIntegrations } from './integrations.ts';

const common = { integrationId: 'mail', externalAccountLabel: null, scopes: ['mail.read'] };
/**
 * This password has 16,384 single-byte characters and is accepted further down. The 6000 euro
 * signs in the first row are fewer characters but take 18,000 bytes in UTF-8, and they must be
 * refused.
 */
const basic = { ...common, kind: 'basic', username: 'ann', password: 'x'.repeat(16_384) };

test.each<[Record<string, unknown>, string]>([
  [{ ...basic, password: '€'.repeat(6000) }, 'password is invalid'],
  [{ ...basic, password: 'a\tb' }, 'password is invalid'],
  [{ ...basic, username: '' }, 'username is invalid'],
  [{ ...basic, apiKey: 'k' }, 'Unexpected field: apiKey'],
  [{ ...common, kind: 'local_credentials', username: 'ann' }, 'Unexpected field: username'],
  [{ ...common, kind: 'static_bearer' }, 'Missing field: bearerToken'],
  [{ ...common, kind: 'windows' }, 'integration authentication kind is invalid'],
  [{ ...basic, scopes: ['mail.'] }, 'integration scope is invalid'],
  [{ ...basic, scopes: ['a', 'a'] }, 'integration scopes contain duplicates'],
])('a connection is refused without a word of its secret: %#', (command, message) => {
  // The message is compared as a whole, so a refusal that added the rejected value to its text
  // would fail here.
  expect(() => parseIntegrationConnectCommand(command)).toThrow(
    expect.objectContaining({ name: 'ProductContractError', message }),
  );
});

/**
 * Both tool counts are 3, the highest allowed count that still passes; the row with 4 goes one
 * beyond the total.
 */
const integration = {
  id: 'mail',
  name: 'Mail',
  description: '',
  source: 'remote',
  status: 'connected',
  authentication: 'User name and password',
  authenticationStrategies: ['basic'],
  oauthClients: [],
  connectionOwner: null,
  connectionProblem: null,
  accountLabel: '',
  toolCount: 3,
  allowedToolCount: 3,
  canConnect: false,
  canDisconnect: true,
};

test('an integration passes with and without its optional facts', () => {
  expect(parseIntegrationConnectCommand(basic)).toEqual(basic);
  // The second view adds a null icon address, which is valid although the field may also be
  // absent.
  const views = [integration, { ...integration, faviconUrl: null, pendingDisconnect: true }];
  expect(parseIntegrations(views)).toEqual(views);
});

test.each<[Record<string, unknown>, string]>([
  [{ allowedToolCount: 4 }, 'allowedToolCount is invalid'],
  [{ authenticationStrategies: ['basic', 'basic'] }, 'authentication strategies contain duplicates'],
  [{ faviconUrl: 'http://example.org/icon' }, 'connector favicon URL is invalid'],
  [{ authentication: undefined }, 'authentication is invalid'],
])('an integration with %o is refused', (change, message) => {
  // A string given to toThrow needs to be only a part of the message, so this check is looser than
  // the one for connections.
  expect(() => parseIntegrations([{ ...integration, ...change }])).toThrow(message);
});

const change = { name: 'send', action: 'ask' };
/**
 * The organization's default is "ask", so the row that switches the action to "allow" is laxer
 * than permitted and is refused.
 */
const tool = { ...change, description: '', acts: true, defaultAction: 'ask' };

test.each<[() => unknown, string]>([
  [
    () =>
      parseConnectorToolsView({
        integrationId: ids.task,
        revision: 0,
        tools: [{ ...tool, action: 'allow' }],
      }),
    'Invalid tool description/default',
  ],
  [
    () => parseConnectorToolsView({ integrationId: ids.task, revision: 0, tools: [tool, tool] }),
    'Duplicate tool',
  ],
  [
    () => parseSaveConnectorToolsCommand({ integrationId: 'mail', expectedRevision: 0, changes: [] }),
    'Invalid connector id',
  ],
  [
    () =>
      parseSaveConnectorToolsCommand({
        integrationId: ids.task,
        expectedRevision: 0,
        changes: [change, change],
      }),
    'Duplicate tool default',
  ],
  [
    () =>
      parseSaveConnectorToolsCommand({
        integrationId: ids.task,
        expectedRevision: 0,
        changes: [{ ...change, name: '-send' }],
      }),
    'Invalid tool default',
  ],
  [() => parseSaveConnectorToolsCommand({ integrationId: ids.task }), 'Invalid connector settings fields'],
])('a choice of tools is refused: %#', (read, message) => {
  expect(read).toThrow(new TypeError(message));
});
