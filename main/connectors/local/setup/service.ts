/*
 * Talks to an OData service during setup: normalizes the typed address, reads the service's
 * metadata and tries out a single tool. The typed login is first turned into a call login, which
 * both the metadata request and the test use. Requests go through a session supplied by the
 * caller. Failures end as setup errors, though errors thrown by `session.send` or the metadata
 * reader in `readServiceModel` reach the caller as they are.
 */
import { randomUUID } from 'node:crypto';
import type { z } from 'zod';
import { CapabilityFailure } from '../../../contracts/agents/failures.ts';
import type {
  ApiAuthenticationProfile,
  ApiConnectorDefinition,
} from '../../../contracts/connectors/definition-shape.ts';
import { parseApiConnectorDefinition } from '../../../contracts/connectors/definition.ts';
import type {
  LocalConnectorSetupLoginSchema,
  LocalConnectorSharedLoginInputSchema,
} from '../../../contracts/ipc/connector-setup.ts';
import { parseHttpUrl } from '../../../contracts/links/destinations.ts';
import { parseJson } from '../../../contracts/values/json.ts';
import { fieldsOf, itemsOf, type PlainRecord } from '../../../contracts/values/records.ts';
import { deadlineSignal } from '../../../support/deadline.ts';
import { discardBody } from '../../../support/response-body.ts';
import { apiAuthenticationHeaders } from '../../api/login.ts';
import { MAXIMUM_ODATA_METADATA_CHARACTERS, readODataMetadataXml } from '../../api/odata/metadata.ts';
import { odataService } from '../../api/odata/service.ts';
import { readBoundedBody } from '../../api/send.ts';
import type { LocalConnectorCredential } from '../credentials/credential.ts';
import { PreparedCall } from '../engine/attempt.ts';
import { callLogin, type CallLogin } from '../engine/login.ts';
import type { LocalConnectorSession } from '../network/sessions.ts';
import { apiToolset } from '../toolset.ts';
import { fail, networkFailure } from './failures.ts';

// What the setup asks of the service itself, with the login that the administrator typed.

export const TEST_ROWS = 3;
const MAXIMUM_FIELDS = 40;
const MAX_FIELD_LENGTH = 256;

export type SetupLogin = z.infer<typeof LocalConnectorSetupLoginSchema>;
export type SharedLoginInput = z.infer<typeof LocalConnectorSharedLoginInputSchema>;

/**
 * Holds only the kind of login and the header name, never the secret, so it can become part of a
 * definition. Header names ignore case, hence the single lower-case form: "X-Key" becomes "x-key".
 */
export function profileOf(login: SetupLogin): ApiAuthenticationProfile {
  return login.kind === 'api_key'
    ? { kind: login.kind, headerName: login.headerName.toLowerCase() }
    : { kind: login.kind };
}

export function typedLogin(
  profile: ApiAuthenticationProfile,
  login: SetupLogin | SharedLoginInput,
): CallLogin {
  // No login gives null, an input with a token is reduced to just that token, and other kinds are
  // already in the form of a credential.
  const credential: LocalConnectorCredential | null =
    login.kind === 'none' ? null : 'token' in login ? { kind: 'token', token: login.token } : login;
  // Null here means that the credential does not yield a login for this profile.
  return callLogin(profile, credential) ?? fail('login_rejected');
}

/** The address in one form, whether it was typed with trailing slashes or as that of the metadata. */
export function serviceRootOf(address: string): string {
  const url = parseHttpUrl(address.trim());
  // The root gets "/$metadata" appended, so a query or fragment has no place in it. A user name or
  // password in the address would be kept along with it, while logins have their own input.
  if (!url || url.username || url.password || url.search || url.hash) fail('address_invalid');
  const { origin, basePath } = odataService(url.href);
  return origin + basePath;
}

export async function readServiceModel(
  session: LocalConnectorSession,
  serviceRoot: string,
  login: CallLogin,
  signal: AbortSignal,
) {
  const headers = { ...apiAuthenticationHeaders(login.api).headers, accept: 'application/xml' };
  const request = { url: new URL(`${serviceRoot}/$metadata`), method: 'GET', headers };
  const response = await session.send(request, login.windowsLogin, signal);
  if (!response.ok) {
    // The body of a refusal is not needed, but it has to be released before the error leaves this
    // method.
    discardBody(response);
    const { status } = response;
    // 401 and 403 point to the login, 404 to an address without OData metadata. Other statuses say
    // nothing definite.
    fail(
      status === 401 || status === 403
        ? 'login_rejected'
        : status === 404
          ? 'not_odata'
          : 'unexpected_status',
    );
  }
  // In bytes, as `describe_data_set` will read it.
  const document = await readBoundedBody(response, MAXIMUM_ODATA_METADATA_CHARACTERS);
  return readODataMetadataXml(document.toString(), serviceRoot);
}

export function checkedDefinition(value: unknown): ApiConnectorDefinition {
  const { data, error } = parseApiConnectorDefinition(value);
  // Only a "custom" issue has a message passed on; without one the issue is null.
  return (
    data ?? fail('definition_refused', error.issues.find(({ code }) => code === 'custom')?.message ?? null)
  );
}

interface TestRead {
  readonly session: LocalConnectorSession;
  readonly definition: ApiConnectorDefinition;
  readonly toolName: string;
  readonly arguments: PlainRecord;
  readonly login: CallLogin;
  readonly signal: AbortSignal;
}

/** Runs one tool as a member's computer would, but stores and reports nothing. */
export async function testRead({ definition, login, session, toolName, ...call }: TestRead) {
  // The id is made up for this run, since the tool need not exist in the catalogue.
  const toolset = apiToolset(definition, [{ id: randomUUID(), name: toolName }]);
  // The default is evaluated only when the toolset is empty, that is, when the definition has no
  // tool of this name.
  const [tool = fail('setup_expired')] = toolset.tools;
  const outcome = await new PreparedCall({ ...call, toolset, tool }, deadlineSignal).attempt(session, login);
  if ('error' in outcome) {
    // Errors that are not capability failures come from further down and get their code from
    // `networkFailure`, which throws. Below this line `outcome.error` is therefore a
    // `CapabilityFailure`.
    if (!(outcome.error instanceof CapabilityFailure)) networkFailure(outcome.error);
    // Tested before the error code, so that a rejected login is named as such and not as a general
    // failure.
    if (outcome.reasonCode === 'authentication_required') fail('login_rejected');
    fail(outcome.error.code === 'connector_unavailable' ? 'unreachable' : 'test_failed');
  }
  if (outcome.terminalStatus !== 'completed') fail('test_failed');

  // The tool answers with JSON as the text of its first content item.
  const value = parseJson(String(fieldsOf(itemsOf(outcome.result['content'])[0])['text']));
  // Takes the value itself if it is a list, else its `items`, else the value as a single row.
  // `{"items": [a, b]}` gives two rows, a plain object gives one.
  const rows: unknown[] = [value, fieldsOf(value)['items']].find(Array.isArray) ?? [value];
  // The first row alone supplies the field names. Names that start with two underscores, such as
  // the `__metadata` of OData 2, are left out.
  const fields = Object.keys(fieldsOf(rows[0])).filter(
    (name) => !name.startsWith('__') && name.length <= MAX_FIELD_LENGTH,
  );
  // The limit applies to the field names only; `rows` counts all that came back.
  return { rows: rows.length, fields: fields.slice(0, MAXIMUM_FIELDS) };
}
