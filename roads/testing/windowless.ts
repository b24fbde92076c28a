/*
 * Starts the production application in a plain Node process, with simple substitutes for what a
 * desktop shell would supply. The setup's folder gives it a data folder and a home folder, and one
 * abort signal from the startup coordinator reaches the engine runtime, the application and every
 * request sent through it. A member is signed in only if the stored session says signed out, and
 * the agents load after that. The caller gets the running parts, two ways to send product
 * requests, and a stop that ends them in a set order.
 */
import { randomUUID } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import path from 'node:path';
import process from 'node:process';
import manifest from '../../package.json' with { type: 'json' };
import { ROOT } from '../../tooling/tool.ts';
import type { DesktopEnvironment } from '../../main/cloud/configuration.ts';
import { dispatchDesktopProductRequest } from '../../main/contracts/product-api/dispatch.ts';
import { parseDesktopProductRequest } from '../../main/contracts/product-api/requests.ts';
import {
  resolveOpenCodeArtifactPlatform,
  resolveOpenCodeDesktopResourcePaths,
} from '../../main/engine/resources.ts';
import { discoverSidecarHostEnvironment } from '../../main/engine/supervision.ts';
import { DesktopStartupCoordinator } from '../../main/shell/startup/phases.ts';
import { systemClock } from '../../main/support/clock.ts';
import { systemScheduler } from '../../main/support/deadline.ts';
import { once } from '../../main/support/once.ts';
import { homeTrashFolder, moveToTrash } from '../../main/support/trash.ts';
import { ProductionDesktopApplication } from '../../main/composition/application.ts';
import type { ProductionApplicationOptions } from '../../main/composition/options.ts';
import { createEngineRuntime } from '../../main/composition/engine.ts';

/**
 * Keep it to plain data: runtime-program.ts reads this shape, with two more fields, as JSON from
 * its command line.
 */
export interface WindowlessSetup {
  /** Holds the data folder and the home folder. A second start there finds the member signed in. */
  readonly folder: string;
  readonly environment: DesktopEnvironment;
  readonly email: string;
  readonly password: string;
}

export type Windowless = Awaited<ReturnType<typeof startWindowless>>;

/**
 * The return type never lets this one function fill options of any result type. It throws at the
 * call itself and does not return a rejected promise.
 */
function noWindow(): never {
  throw new Error('This runtime has no window.');
}

/** The whole application with its engine, but without the shell. Needs the development build. */
export async function startWindowless(
  { folder, environment, email, password }: WindowlessSetup,
  more: Partial<Pick<ProductionApplicationOptions, 'presence' | 'taskClock' | 'record'>> = {},
) {
  const startup = new DesktopStartupCoordinator();
  const { signal } = startup;
  const [userDataPath, homePath] = [path.join(folder, 'data'), path.join(folder, 'home')];
  // With recursive, folders left by an earlier start are no error. The mode applies only to
  // folders made here, not to existing ones.
  for (const place of [userDataPath, homePath]) mkdirSync(place, { recursive: true, mode: 0o700 });
  const places = { packaged: false, resourcesPath: ROOT, applicationPath: ROOT, userDataPath };
  // Goes to both the engine runtime and the application, so the two agree on paths, version and
  // recorder. The host environment is looked up as for darwin, while the engine artifact follows
  // the machine that really runs this.
  const shared = {
    appVersion: manifest.version,
    artifactPlatform: resolveOpenCodeArtifactPlatform(process.platform, process.arch),
    harnessResourcePaths: resolveOpenCodeDesktopResourcePaths(places),
    userDataPath,
    homePath,
    hostEnvironment: once(() => discoverSidecarHostEnvironment(process.env, 'darwin', signal)),
    record: more.record ?? (() => undefined),
  };
  const modelCatalogueUrl = environment['OSTREL_MODEL_CATALOG_URL'];
  const engine = { ...shared, modelCatalogueUrl, applicationId: 'test', accessibilityTrusted: () => false };
  // The caller's options are spread last and replace the defaults for presence, task clock and
  // recorder. Leave a key out to keep its default: a key present with undefined would overwrite
  // it.
  const application = await ProductionDesktopApplication.create(
    {
      ...shared,
      harnessRuntime: createEngineRuntime(engine, signal),
      platform: 'darwin',
      nativePlatform: process.platform,
      readBootId: async () => null,
      mode: 'development',
      environment: { ...environment, OSTREL_DEVELOPMENT_MEMORY_PASS: 'off' },
      downloadsPath: path.join(homePath, 'Downloads'),
      shellExecutablePath: process.execPath,
      faviconService: 'https://icons.invalid',
      allowDevelopmentSignIn: false,
      desktopTarget: 'staging',
      desktopAuthCallbackUrl: 'ostrel://auth/callback',
      browserSignInPresentation: { openAuthorizationUrl: noWindow, presentFallbackLink: noWindow },
      onStoredSessionScope() {},
      presence: { present: () => true, subscribe: () => () => undefined },
      taskClock: { now: systemClock, scheduler: systemScheduler },
      secretCipher: {
        // Text becomes bytes and comes back unchanged, with no encryption. A second process on the
        // same folder can therefore read the stored session without a system keychain.
        available: async () => true,
        encrypt: async (text) => Buffer.from(text),
        decrypt: async (bytes) => Buffer.from(bytes).toString(),
      },
      fileDialogs: { dialog: {} as never, getWindow: () => null, text: noWindow },
      embeddedPages: { partitions: {} as never, window: () => null },
      openExternalUrl: noWindow,
      // Their start fails, which the rest of the product outlives.
      meetings: {} as never,
      systemActions: {
        openPath: noWindow,
        revealPath: noWindow,
        // The trash folder is worked out from this setup's home.
        trashPath: (file) => moveToTrash(file, homeTrashFolder(homePath, {})),
        copyText: noWindow,
      },
      updateInstallation: {} as never,
      startup,
      ...more,
    },
    signal,
  );

  // Goes through the product's own parser and dispatcher. The commandId key is added only when one
  // is given, so queries carry no such key at all.
  const ask = (operation: string, payload: object, commandId?: string): Promise<any> => {
    const request = { schemaVersion: 1, operation, payload, ...(commandId && { commandId }) };
    return dispatchDesktopProductRequest(application.product, parseDesktopProductRequest(request), signal);
  };
  // A second start on the same folder skips this. Otherwise the order matters: the organizations
  // are loaded once the password is accepted, and the first of them is selected.
  if (application.cloud.session.snapshot.phase === 'signed_out') {
    await ask('auth.signInWithPassword', { email, password });
    const { organizations } = await ask('auth.loadState', {});
    await ask('auth.selectOrganization', { organizationId: organizations[0].id });
  }
  const agents = await application.agents.load();
  return {
    application,
    agents,
    homePath,
    ask,
    /** Returns the value of a command that succeeded. */
    async command(operation: string, payload: object): Promise<any> {
      // Each call gets a fresh id, so the same payload sent twice makes two commands. To repeat
      // one command under its own id, use ask.
      const result = await ask(operation, payload, randomUUID());
      if (!result.ok) throw new Error(`${operation}: ${JSON.stringify(result)}`);
      return result.value;
    },
    // Recovery is disposed before the engine is stopped, and the relay goes last. The steps run
    // one after another, so one that throws keeps the later ones from running. The engine's stop
    // gets a signal that aborts after five seconds.
    async stop(): Promise<void> {
      agents.harness.recovery.dispose();
      await application.shutdown();
      await application.engine.stop(AbortSignal.timeout(5_000));
      await application.voice.stop();
      await agents.plans.stop();
      await agents.planChats.toolHost.close();
      agents.harness.relay.dispose();
    },
  };
}
