/*
 * Connects the agents' browser to approvals, sessions, downloads and previews. The service gets
 * two things: functions through which it reaches the harness, and a factory that makes the
 * embedded driver when it is needed. Service and driver share one `BrowserFiles`, so both work on
 * the same transfers. `start` has to come after the harness is built, because it subscribes to the
 * relay; `stop` lets go of the subscriptions and resets the service.
 */
import { randomUUID } from 'node:crypto';
import { rm } from 'node:fs/promises';
import path from 'node:path';
import type { Endpoint } from '../../platform/ports.ts';
import { EmbeddedBrowserDriver } from '../browser/driver.ts';
import { BrowserFiles, BrowserMemberControl, ManagedBrowserService } from '../browser/managed.ts';
import { browserPreviewSource, BrowserPreviewStorage } from '../browser/previews.ts';
import type { DesktopChatCapabilities } from '../chat/capabilities.ts';
import type { DesktopEnvironment } from '../cloud/configuration.ts';
import type { DesktopPrivateHarnessApplication } from '../harness-state/application.ts';
import type { ProductWindowHarnessRelay } from '../harness-state/relay.ts';
import type { ChatTemporaryFiles } from '../harness-state/temporary-files.ts';
import { LOOPBACK_HOST } from '../support/loopback-server.ts';
import type { ApplicationContext } from './context.ts';

/**
 * The three functions stand for parts of the harness, which does not exist yet when the browser is
 * created. They must not be called before assembly is complete.
 */
interface BrowserNeeds {
  readonly capabilities: DesktopChatCapabilities;
  readonly chats: () => DesktopPrivateHarnessApplication;
  readonly relay: () => ProductWindowHarnessRelay;
  readonly temporaryFiles: () => ChatTemporaryFiles;
}

/** The agents' browser. Its process starts with the first tab. */
export function createBrowser({ engine, files, options, previews }: ApplicationContext, needs: BrowserNeeds) {
  const { capabilities, relay } = needs;
  // Yields a folder under the user data: 'browser-profiles' becomes `private/browser-profiles`
  // there.
  const privateFolder = (name: string) => path.join(options.userDataPath, 'private', name);
  const transfersFolder = privateFolder('browser-transfers');
  const transfers = new BrowserFiles(transfersFolder, files.resources);
  // The part that both kinds of approval request share. `as const` keeps the action a literal type
  // instead of a plain string.
  const wait = { action: 'approval.wait', arguments: {} } as const;

  const service: ManagedBrowserService = new ManagedBrowserService(
    {
      // The engine's endpoint exists for the browser just while the engine is ready. In other
      // phases the list is empty, and `getMainConnection` is not called.
      endpoints: () => (engine.snapshot.phase === 'ready' ? [engine.getMainConnection().endpoint] : []),
      assertSession: (scope, sessionId) => capabilities.assertBoundSession(scope, sessionId),
      run: ({ organizationId }, sessionId, signal) =>
        relay().browserRunContext(organizationId, sessionId, signal),
      // Returns the relay's whole answer for a tool call that already has an id. `approveDownload`
      // below returns just the `allowed` flag.
      approve: ({ organizationId }, sessionId, callId, signal) =>
        relay().awaitToolApproval(
          organizationId,
          { ...wait, sessionId, callId, tool: 'browser', browserRun: true },
          signal,
        ),
      async approveDownload({ organizationId }, sessionId, browserDownload, signal) {
        // A download is not a tool call of its own, so it has no id to wait on; a fresh UUID gives
        // the request one.
        const request = {
          ...wait,
          sessionId,
          callId: randomUUID(),
          tool: 'browser.download',
          browserDownload,
        };
        return (await relay().awaitToolApproval(organizationId, request, signal)).allowed;
      },
      async downloadedFile(scope, sessionId, owner, attachmentHandleId, signal) {
        // The callback throws if the signal has been aborted and then checks again that the
        // session belongs to the scope. The copy below begins after the directory has been
        // obtained.
        const { directory } = await needs.temporaryFiles().directory(scope, sessionId, async () => {
          signal.throwIfAborted();
          await capabilities.assertBoundSession(scope, sessionId);
        });
        return transfers.copyForAgent({ scope, owner }, attachmentHandleId, directory, signal);
      },
      previewSource: (...request) => browserPreviewSource(needs.chats(), ...request),
    },
    (driverNeeds) =>
      new EmbeddedBrowserDriver({
        ...driverNeeds,
        ...options.embeddedPages,
        system: options.platform,
        profilesFolder: privateFolder('browser-profiles'),
        files: transfers,
        knownSite: practiceSite(options.environment),
        previewStorage: new BrowserPreviewStorage(previews.pages.storageRoot),
        previewNetwork: previews.pages.network,
      }),
  );

  // Empty until `start`, so `stop` also works on a browser that was not started: the loop has
  // nothing to do, and the reset follows.
  let subscriptions: readonly (() => void)[] = [];
  return {
    service,
    member: new BrowserMemberControl(service),
    start(): void {
      // What a killed runtime left in the middle of a transfer.
      rm(transfersFolder, { recursive: true, force: true }).catch(() => undefined);
      // The first subscription revokes the browser's authority in a phase other than 'ready'; for
      // 'ready' the `||` stops short. Both unsubscribe functions are kept for `stop`.
      subscriptions = [
        engine.subscribeStatus(({ phase }) => phase === 'ready' || service.revokeAuthority()),
        relay().subscribe((event) => {
          // A finished run ends what belongs to its prompt message, while a deleted session closes
          // the browser task as a whole.
          if (event.kind === 'execution.finished') service.end(event.sessionId, event.promptMessageId);
          if (event.kind === 'session.deleted') service.closeTask(event.sessionId);
        }),
      ];
    },
    // Unsubscribes before the reset, so that an engine or relay event no longer reaches the
    // service while it is being reset.
    stop(): Promise<void> {
      for (const unsubscribe of subscriptions) unsubscribe();
      return service.reset();
    },
  };
}

/** In development every name under "test" leads to the local practice site. A packed runtime reads no such setting. */
function practiceSite(environment: DesktopEnvironment) {
  // A missing setting becomes NaN, and `NaN > 0` is false, so no target is redirected. With port
  // 4000, `shop.test` on port 80 leads to the loopback host on 4000, while the same name on 443
  // gives undefined.
  const port = Number(environment['OSTREL_DEVELOPMENT_SITE_PORT']);
  return (target: Endpoint): Endpoint | undefined =>
    port > 0 && target.host.endsWith('.test') && target.port === 80
      ? { host: LOOPBACK_HOST, port }
      : undefined;
}
