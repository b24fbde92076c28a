import { randomBytes, randomUUID } from 'node:crypto';
import { readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import process from 'node:process';
import { parseArgs } from 'node:util';
import { ensurePrivateFolder, replacePrivateFile } from '../../main/support/private-file.ts';
import { GatewayCapabilities } from '../gateway/capabilities.ts';
import { practiceModel } from '../gateway/practice/model.ts';
import { QueuedAnswers } from '../gateway/queued-answers.ts';
import { readUpstream, type Upstream, upstreamModel } from '../gateway/upstream.ts';
import { startServices, type Services } from '../services/services.ts';
import { startSite } from '../site/site.ts';
import { Clock } from './clock.ts';
import { Backup } from './control/backup.ts';
import { Faults } from './control/faults.ts';
import { type ControlAddress, serveControl } from './control/listener.ts';
import { lockFolder } from './folder-lock.ts';
import { serve } from './http/server.ts';
import { LOCAL_CONNECTORS_PATH, localConnectorsPage } from './local-connectors/page.ts';
import { addWarehouseConnector } from './local-connectors/seed.ts';
import { answerCalls } from './routes.ts';
import { addDueWork } from './seed/due-work.ts';
import { connectMail } from './seed/mail.ts';
import { type SeededMember, seedOrganization } from './seed/organization.ts';
import { runtimeSettings } from './settings.ts';
import { Accounts, hashPassword } from './sign-in/accounts.ts';
import { AuthorizationCodes } from './sign-in/authorizations.ts';
import { EmailCodes } from './sign-in/email-codes.ts';
import { EmailLinks } from './sign-in/email-links.ts';
import { Mailbox } from './sign-in/mailbox.ts';
import { BrowserSignIn } from './sign-in/pages/browser-sign-in.ts';
import { PLAN_SIGN_IN_PATH, planSignInPage } from './sign-in/pages/plan-sign-in.ts';
import { webPages } from './sign-in/pages/web-pages.ts';
import { Sessions } from './sign-in/sessions.ts';
import { TokenSigner } from './sign-in/tokens.ts';
import { Database } from './store/database.ts';
import { RowStore } from './store/rows.ts';
import { Settings } from './store/settings.ts';

/**
 * The pair that the desktop knows: it finds the web pages by the address of the backend. From 32768 on, Linux gives ports
 * to any connection, and keeps each taken for a minute after it.
 */
export const DEVELOPMENT_PORTS = { backend: 27_110, web: 27_111 } as const;
/** For a test that follows links into the web application, while a developer's own backend may be running. */
export const TEST_PORTS = { backend: 27_112, web: 27_113 } as const;

export interface BackendOptions {
  /** Where the database and the members' password lie; without it all is kept in memory. */
  readonly dataFolder?: string;
  /** What the practice organization keeps in OneDrive, SharePoint and Google Drive; by default in the data folder. */
  readonly drivesFolder?: string;
  /** Port 0, the default, takes a free one. */
  readonly ports?: { readonly backend: number; readonly web: number };
  /** Milliseconds since the epoch. */
  readonly now?: () => number;
  /** False leaves an empty database, without members. */
  readonly seed?: boolean;
  /** Also seeds tasks that agents start by themselves once the organization's owner signs in. */
  readonly dueWork?: boolean;
  /** Also seeds a connector to the MCP server on the members' network. */
  readonly warehouse?: boolean;
  /** Also connects two of the members to their mail and calendars. */
  readonly mail?: boolean;
  /** The seeded members' password; a random one by default. */
  readonly password?: string;
  /** Opens the listener through which tests order faults. */
  readonly control?: boolean;
  readonly tokenLifetimeSeconds?: number;
  /** The server that the gateway passes model calls on to; without it the practice model answers. */
  readonly upstream?: Upstream | undefined;
}

export interface Backend {
  readonly origin: string;
  readonly webOrigin: string;
  /** Of the practice web site. */
  readonly sitePort: number;
  readonly publishableKey: string;
  /** What the desktop signs in as through the browser. */
  readonly clientId: string;
  readonly members: readonly SeededMember[];
  readonly password: string | null;
  /** The file only this user can read that holds the password. */
  readonly passwordFile: string | null;
  readonly drivesFolder: string;
  readonly control: ControlAddress | null;
  /** What stands on the members' network. */
  readonly services: Services;
  readonly close: () => Promise<void>;
}

export async function startBackend(options: BackendOptions = {}): Promise<Backend> {
  const { dataFolder, ports = { backend: 0, web: 0 } } = options;
  if (dataFolder !== undefined) await ensurePrivateFolder(dataFolder);
  const lock = dataFolder === undefined ? null : lockFolder(dataFolder);
  const database = new Database(
    dataFolder === undefined ? ':memory:' : path.join(dataFolder, 'backend.sqlite'),
  );
  const clock = new Clock(options.now);
  const settings = new Settings(database);
  const signer = new TokenSigner(settings.getOrMake('signing_key', () => randomBytes(32).toString('hex')));
  const databaseId = settings.getOrMake('database_id', randomUUID);
  const clientId = settings.getOrMake('client_id', randomUUID);
  const publishableKey = settings.getOrMake('publishable_key', () =>
    signer.jwt({ role: 'anon', jti: randomUUID() }),
  );

  const store = new RowStore(database, clock);
  const accounts = new Accounts(database, clock);
  const mailbox = new Mailbox(database, clock);
  const links = new EmailLinks(database, clock, accounts, mailbox);
  const sessions = new Sessions(database, clock, accounts, signer, options.tokenLifetimeSeconds ?? 3_600);
  const codes = new AuthorizationCodes(clock);
  const emailCodes = new EmailCodes(clock, mailbox);

  const passwordFile = dataFolder === undefined ? null : path.join(dataFolder, 'members-password.txt');
  let members = JSON.parse(settings.get('members') ?? '[]') as SeededMember[];
  let password = options.password ?? null;
  if (options.seed !== false && members.length === 0) {
    password ??= randomBytes(12).toString('base64url');
    if (passwordFile !== null) await replacePrivateFile(passwordFile, `${password}\n`);
    const hash = await hashPassword(password);
    members = database.transaction(() => {
      const seeded = seedOrganization(database, accounts, hash, clock.now());
      const owner = seeded.find(({ role }) => role === 'owner');
      if (options.dueWork && owner) addDueWork(store, owner.organizationId, owner.id);
      if (options.warehouse && owner) addWarehouseConnector(store, owner.organizationId);
      if (options.mail) connectMail(store, seeded);
      settings.getOrMake('members', () => JSON.stringify(seeded));
      return seeded;
    });
  } else if (members.length > 0 && passwordFile !== null) {
    password = (await readFile(passwordFile, 'utf8')).trim();
  }

  const missing = new Map<string, number>();
  const withdrawn = new Set<string>();
  const pages = webPages({ accounts, links, mailbox, missing: () => missing });
  const services = await startServices(
    settings.getOrMake('service_password', () => randomBytes(12).toString('base64url')),
  );
  const web = await serve(ports.web, (call) => {
    if (call.path === LOCAL_CONNECTORS_PATH) return localConnectorsPage(store, services.password, call);
    return call.path === PLAN_SIGN_IN_PATH ? planSignInPage() : pages(call);
  });
  const signIn = { accounts, sessions, links, codes, store, clientId, webOrigin: () => web.origin };
  // Without a data folder it is made at the first use of a drive, and removed at the end.
  const scratchFolder = path.join(tmpdir(), `ostrel-drives-${databaseId}`);
  const drivesFolder = options.drivesFolder ?? path.join(dataFolder ?? scratchFolder, 'drives');
  const faults = options.control === true ? new Faults() : null;
  const answers = new QueuedAnswers();
  const model = options.upstream ? upstreamModel(options.upstream) : practiceModel;
  const capabilities = new GatewayCapabilities(store, signer, clock);
  const backend = await serve(
    ports.backend,
    answerCalls({
      signIn,
      browser: new BrowserSignIn({ ...signIn, clock, emailCodes }),
      gateway: { store, clock, capabilities, model: faults ? answers.before(model) : model },
      modelName: options.upstream?.name,
      emailCodes,
      clock,
      databaseId,
      drivesFolder,
      publishableKey,
      missing,
      withdrawn,
    }),
    faults?.deliver,
  );
  const site = await startSite();
  const control =
    faults &&
    (await serveControl(faults, answers, {
      clock,
      accounts,
      sessions,
      store,
      withdrawn,
      backup: new Backup(database),
    }));
  return {
    origin: backend.origin,
    webOrigin: web.origin,
    sitePort: site.port,
    publishableKey,
    clientId,
    members,
    password,
    passwordFile,
    drivesFolder,
    control: control?.address ?? null,
    services,
    async close() {
      await Promise.all([backend.close(), web.close(), site.close(), services.close(), control?.close()]);
      database.close();
      await rm(scratchFolder, { recursive: true, force: true });
      lock?.[Symbol.dispose]();
    },
  };
}

if (import.meta.main) {
  const { values } = parseArgs({
    options: {
      data: { type: 'string', default: 'out/backend' },
      port: { type: 'string' },
      web: { type: 'string' },
    },
  });
  const backend = await startBackend({
    dataFolder: path.resolve(values.data),
    dueWork: true,
    warehouse: true,
    mail: true,
    upstream: readUpstream(process.env),
    ports: {
      backend: Number(values.port ?? DEVELOPMENT_PORTS.backend),
      web: Number(values.web ?? DEVELOPMENT_PORTS.web),
    },
  });
  for (const [name, value] of Object.entries(runtimeSettings(backend))) console.log(`${name}=${value}`);
  console.log(`Mail and missing procedures: ${backend.webOrigin}`);
  console.log(`Members: ${backend.members.map(({ email }) => email).join(', ')}`);
  console.log(`Their password stands in ${backend.passwordFile}`);
  const stop = () => void backend.close().then(() => process.exit(0));
  process.once('SIGINT', stop);
  process.once('SIGTERM', stop);
}
