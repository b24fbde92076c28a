/*
 * Turns an OData service, reached from this computer, into a connector: it reads the service's
 * metadata, tries one data set, then either drafts a new connector or updates an existing one.
 * connect comes first and returns a setup id; test, propose and update look that id up, and the
 * last two refuse until a test has succeeded. The typed login stays in an in-memory map beside the
 * parsed model, and a network session is keyed to the same id. Success, a change of account or
 * discard removes both together. Shared logins take a separate path without an entry in the map.
 */
import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import type { z } from 'zod';
import {
  MAXIMUM_TOOLS,
  type ApiAuthenticationProfile,
  type ApiToolDefinition,
} from '../../../contracts/connectors/definition-shape.ts';
import type { LocalConnectorSetupSteps as Steps } from '../../../contracts/ipc/connector-setup.ts';
import type { CatalogRepository } from '../../../repositories/catalogue.ts';
import { timestamp } from '../../../support/clock.ts';
import { importODataMetadata } from '../../api/odata/list-tools.ts';
import type { ODataModel } from '../../api/odata/metadata.ts';
import { odataQueryTools, replaceODataQueryTools } from '../../api/odata/query-tools.ts';
import type { CallLogin } from '../engine/login.ts';
import type { LocalConnectorSessions } from '../network/sessions.ts';
import { connectorKey, type CredentialScope } from '../scope.ts';
import { activateDefinition, Proposal, updatableConnector } from './catalogue.ts';
import { cloudFailure, fail, networkFailure } from './failures.ts';
import {
  checkedDefinition,
  profileOf,
  readServiceModel,
  serviceRootOf,
  TEST_ROWS,
  testRead,
  typedLogin,
} from './service.ts';
import { shareableConnector, testAndSaveSharedLogin, type SharedLoginCloud } from './shared-login.ts';

type Request<Step extends keyof Steps> = z.output<Steps[Step]['request']>;
type Answer<Step extends keyof Steps> = Promise<z.output<Steps[Step]['result']>>;

/**
 * Session keys made here begin with this prefix, and discardAll passes the bare prefix to forget.
 * A key built without it would fall outside that call.
 */
const SESSION_PREFIX = 'setup:';

interface SetupOptions {
  /** Null while nobody is signed in. */
  readonly scope: () => (CredentialScope & { readonly administrator: boolean }) | null;
  readonly catalog: CatalogRepository;
  readonly sessions: LocalConnectorSessions;
  readonly sharedLogins: SharedLoginCloud;
}

/** One reading of a service. It holds the typed login, in memory only. */
interface Setup extends ReturnType<typeof importODataMetadata> {
  readonly scope: CredentialScope;
  readonly profile: ApiAuthenticationProfile;
  readonly login: CallLogin;
  readonly model: ODataModel;
  readonly proposal: Proposal;
  /**
   * Set by a successful test and required by propose and update. The two field names go into the
   * proposal's metadata as they stand, because propose spreads this object.
   */
  tested?: { readonly testedDataSet: string; readonly testedRows: number };
}

function sessionKey(scope: CredentialScope, id: string): string {
  return SESSION_PREFIX + connectorKey(scope, id);
}

/**
 * Gives one tool for each data set, in the order the caller named them. A name that is not among
 * the candidates ends the call instead of being dropped, so the result cannot silently be shorter
 * than the request.
 */
function listTools({ candidates }: Setup, dataSets: readonly string[]): ApiToolDefinition[] {
  return dataSets.map((name) => candidates.get(name) ?? fail('setup_expired'));
}

/**
 * odataQueryTools gets the whole model, so the names are first held against the candidates that
 * the import accepted.
 */
function queryTools(setup: Setup, dataSets: readonly string[]): ApiToolDefinition[] {
  if (!dataSets.every((name) => setup.candidates.has(name))) fail('setup_expired');
  return odataQueryTools(setup.model, dataSets);
}

/**
 * The single origin of the imported service is the only one declared, and the result passes the
 * same check whether it serves a test or a proposal.
 */
function definitionOf({ origin, profile }: Setup, tools: readonly ApiToolDefinition[]) {
  return checkedDefinition({ formatVersion: 1, origins: [origin], authentication: profile, tools });
}

/** How an administrator makes a connector of an OData service that only the members' own computers can reach. */
export class LocalConnectorSetup {
  readonly #options: SetupOptions;
  readonly #setups = new Map<string, Setup>();

  constructor(options: SetupOptions) {
    this.#options = options;
  }

  async connect(request: Request<'connect'>, signal: AbortSignal): Answer<'connect'> {
    const { catalog, sessions } = this.#options;
    const scope = this.#administrator();
    const serviceRoot = serviceRootOf(request.serviceAddress);
    const profile = profileOf(request.login);
    // The definition check refuses this too, but only after the password has gone out in the clear.
    if (profile.kind === 'basic' && serviceRoot.startsWith('http:'))
      fail('definition_refused', 'basic_requires_https');
    const login = typedLogin(profile, request.login);
    const setupId = randomUUID();
    // The key comes from the scope and the id alone, so test and discard can rebuild it from the
    // stored setup.
    const key = sessionKey(scope, setupId);
    try {
      const model = await readServiceModel(sessions.open(key), serviceRoot, login, signal);
      const imported = importODataMetadata(model);
      // Reading the metadata takes time, and the account may have changed meanwhile. Without this
      // check the login would be stored for somebody who is no longer signed in.
      if (!this.#isCurrent(scope)) fail('setup_expired');
      // Stored only after the read and the import have succeeded, so a failed connect leaves no
      // login in the map.
      this.#setups.set(setupId, {
        ...imported,
        scope,
        profile,
        login,
        model,
        proposal: new Proposal(catalog),
      });
      const dataSets = [...imported.candidates]
        .map(([name, tool]) => ({ key: name, toolName: tool.name, description: tool.description }))
        .toSorted((left, right) => left.key.localeCompare(right.key));
      return { setupId, origin: imported.origin, dataSets, skipped: imported.skipped };
    } catch (error) {
      // Reached for a failed read and also for the expired check above. No setup exists yet that
      // discard could find, so the session has to be dropped here.
      sessions.forget(key);
      networkFailure(error);
    }
  }

  /**
   * Reads through the data set's own list tool, even if query tools are proposed later, with a
   * definition that holds just that tool.
   */
  async test({ setupId, dataSet }: Request<'test'>, signal: AbortSignal): Answer<'test'> {
    const setup = this.#setup(setupId);
    const tool = setup.candidates.get(dataSet) ?? fail('setup_expired');
    const read = await testRead({
      session: this.#options.sessions.open(sessionKey(setup.scope, setupId)),
      definition: definitionOf(setup, [tool]),
      toolName: tool.name,
      arguments: { top: TEST_ROWS },
      login: setup.login,
      signal,
    });
    // Written after the read, so a failed test leaves an earlier success in place and a later
    // success replaces it.
    setup.tested = { testedDataSet: dataSet, testedRows: read.rows };
    return read;
  }

  /** Leaves a draft, which is activated elsewhere. */
  async propose(
    { setupId, dataSets, ...request }: Request<'propose'>,
    signal: AbortSignal,
  ): Answer<'propose'> {
    const setup = this.#setup(setupId);
    // One successful test of the service is enough; the tested data set need not be among those
    // proposed.
    const tested = setup.tested ?? fail('test_required');
    // A name of spaces trims to nothing, which is falsy, and is refused before anything is sent.
    const displayName = request.name.trim() || fail('definition_refused');
    const description = request.description.trim();
    const isShared = request.tools === 'query';
    // List mode makes one tool per data set, so the number of data sets is the number of tools.
    // Query tools are not counted this way.
    if (!isShared && dataSets.length > MAXIMUM_TOOLS) fail('definition_refused', 'too_many_tools');
    const definition = definitionOf(setup, (isShared ? queryTools : listTools)(setup, dataSets));

    const { userId, organizationId } = setup.scope;
    // An empty description leaves its key out altogether instead of sending an empty text.
    const riskMetadata = {
      ...(description && { description }),
      proposal: { source: 'desktop', proposedBy: userId, proposedAt: timestamp(), ...tested },
    };
    // The Proposal object belongs to the setup, so a second attempt after a failure goes through
    // the same one.
    const serverId = await setup.proposal
      .send({ organizationId, displayName, riskMetadata, definition }, signal)
      .catch(cloudFailure('proposal_failed'));
    // Comes after the send, so a refused proposal keeps the login and the test result for another
    // try.
    this.discard(setupId);
    return { serverId };
  }

  async updateTarget({ serverId }: Request<'updateTarget'>, signal: AbortSignal): Answer<'updateTarget'> {
    const { organizationId } = this.#administrator();
    const connector = await updatableConnector(this.#options.catalog, organizationId, serverId, signal);
    const { definition, login, server, source } = connector;
    return {
      name: server.displayName,
      serviceAddress: source.serviceRoot,
      login,
      headerName: definition.authentication.kind === 'api_key' ? definition.authentication.headerName : null,
      dataSets: source.dataSets,
    };
  }

  /** Takes effect at once. The address and the kind of login must stay: members' logins would go elsewhere. */
  async update({ setupId, serverId, dataSets }: Request<'update'>, signal: AbortSignal): Answer<'update'> {
    const { catalog } = this.#options;
    const setup = this.#setup(setupId);
    if (!setup.tested) fail('test_required');
    const tools = queryTools(setup, dataSets);
    const { definition, server, source } = await updatableConnector(
      catalog,
      setup.scope.organizationId,
      serverId,
      signal,
    );
    // The stored address goes through the same normalizing function as the typed one did in
    // connect, so that differences in spelling alone do not count as another service.
    const isSameService = serviceRootOf(source.serviceRoot) === setup.model.serviceRoot;
    // The whole profile is compared, so an API key connector whose header name differs is refused
    // as well as one with another kind of login.
    if (!isSameService || !isDeepStrictEqual(definition.authentication, setup.profile))
      fail('update_unsupported');
    // Starts from the connector's current definition and exchanges its query tools, then checks
    // the combined result before it is activated.
    const updated = checkedDefinition(replaceODataQueryTools(definition, tools));
    const added = await activateDefinition(catalog, server, updated, signal);
    this.discard(setupId);
    return { serverId, added };
  }

  async sharedLoginTarget(
    { serverId }: Request<'sharedLoginTarget'>,
    signal: AbortSignal,
  ): Answer<'sharedLoginTarget'> {
    const { organizationId } = this.#administrator();
    const target = { organizationId, serverId };
    const { name, login, reads } = await shareableConnector(this.#options.sharedLogins, target, signal);
    // Names the fields one by one because shareableConnector also returns the full definition,
    // which is not part of the answer.
    return { name, login, reads };
  }

  async saveSharedLogin(request: Request<'saveSharedLogin'>, signal: AbortSignal): Answer<'saveSharedLogin'> {
    const { sessions, sharedLogins } = this.#options;
    const scope = this.#administrator();
    // A fresh id gives this attempt a session of its own, apart from any open setup.
    const key = sessionKey(scope, randomUUID());
    const change = { ...request, organizationId: scope.organizationId };
    try {
      return {
        rows: await testAndSaveSharedLogin(sharedLogins, sessions.open(key), change, signal),
        read: request.read,
      };
    } finally {
      // Runs after success and failure alike. The await inside the try keeps the session open
      // until the test and the save have ended.
      sessions.forget(key);
    }
  }

  /**
   * Does nothing for an unknown id. The key uses the setup's own scope, not the current one, so
   * this also works after the account has changed.
   */
  discard(setupId: string): void {
    const setup = this.#setups.get(setupId);
    this.#setups.delete(setupId);
    if (setup) this.#options.sessions.forget(sessionKey(setup.scope, setupId));
  }

  discardAll(): void {
    this.#setups.clear();
    this.#options.sessions.forget(SESSION_PREFIX);
  }

  #administrator(): CredentialScope {
    const scope = this.#options.scope();
    return scope?.administrator ? scope : fail('not_permitted');
  }

  /**
   * With nobody signed in the first comparison is already false, so the second never touches null.
   */
  #isCurrent({ userId, organizationId }: CredentialScope): boolean {
    const current = this.#options.scope();
    return current?.userId === userId && current.organizationId === organizationId;
  }

  /**
   * A setup of another account is discarded on sight, so switching back later does not bring its
   * login to life again.
   */
  #setup(setupId: string): Setup {
    const setup = this.#setups.get(setupId);
    if (setup && this.#isCurrent(setup.scope)) return setup;
    this.discard(setupId);
    fail('setup_expired');
  }
}
