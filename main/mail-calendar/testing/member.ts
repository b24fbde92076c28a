// A signed-in member's mail and calendars, over the real catalogue, gateway client and local backend.
import path from 'node:path';
import type { Backend } from '../../../standins/backend/main.ts';
import { SupabaseConnectorOutgoingFileTransfer } from '../../cloud-client/transfers.ts';
import { ConnectorGateway } from '../../connectors/gateway.ts';
import { memberConnectorAccess } from '../../connectors/member-access.ts';
import { MAIL_CALENDAR_METHODS, type MailCalendarMethods } from '../../contracts/mail/methods.ts';
import type { MailCalendarChange, MailOutboxNotice } from '../../contracts/mail/notices.ts';
import { DesktopGatewayCapabilityClient } from '../../generations/gateway.ts';
import { ManagedDesktopHarnessCatalog } from '../../governance/catalogue.ts';
import { signedInDesktop } from '../../product/testing/desktop.ts';
import type { Scheduler } from '../../support/deadline.ts';
import { downloadsFolderFiles } from '../../support/downloads-folder.ts';
import { createMailCalendarConnectorPort } from '../connector-port.ts';
import { MailCalendarHost } from '../host.ts';

/**
 * The calls go from the host through a thin layer that `world` controls to the real connector
 * access and on to the backend. The database and the downloads lie under `folder`, so a second
 * member started on the same folder finds what the first one stored.
 */
export async function mailMember(backend: Backend, folder: string, person: string, scheduler: Scheduler) {
  const desktop = await signedInDesktop(backend, folder, person);
  const { cloud, localData, session } = desktop;
  await desktop.refresh();
  const baseUrl = `${backend.origin}/functions/v1`;
  const capabilities = new DesktopGatewayCapabilityClient({
    configuration: { capabilityEndpoint: `${baseUrl}/gateway-capability` } as never,
    // The token is asked for when it is needed and not read once, so a renewed session is picked
    // up.
    getAccessToken: () => session.waitForAccessToken(),
    fetch,
  });
  const real = memberConnectorAccess({
    localData,
    catalog: new ManagedDesktopHarnessCatalog({
      cloud,
      localConnectors: { onResolved: () => undefined },
    } as never),
    gateway: new ConnectorGateway({
      baseUrl: `${baseUrl}/mcp-gateway`,
      localData,
      isSignedIn: () => true,
      issue: (...input) => capabilities.issueMcp(...input),
      record: () => undefined,
    }),
    outgoingFiles: new SupabaseConnectorOutgoingFileTransfer({
      supabaseUrl: backend.origin,
      publishableKey: backend.publishableKey,
      getAccessToken: (signal) => session.waitForAccessToken(signal),
      connectorOutgoingFiles: cloud.connectorOutgoingFiles,
    }),
  });
  /** What a test may change. */
  const world = {
    isSignedIn: true,
    aheadMs: 0,
    preferences: new Map<string, 'ask' | 'block'>(),
    /** Holds a tool's answer back. */
    answered: async (_tool: string): Promise<unknown> => undefined,
  };
  // These three members replace the real ones and read `world` on each call. A test can therefore
  // change it at any time, without a new host.
  const access: typeof real = {
    ...real,
    // A null scope is how the host sees a member who is signed out, while the desktop's session
    // goes on.
    scope: () => (world.isSignedIn ? real.scope() : null),
    async call(scope, target, tool, ...more) {
      const result = await real.call(scope, target, tool, ...more);
      // The backend has already done its work here. Holding this promise delays only the answer,
      // and rejecting it gives a call that took effect but looks failed, for example a mail that
      // went out without the host knowing.
      await world.answered(tool);
      return result;
    },
    preference: (_scope, _connector, tool) => world.preferences.get(tool) ?? 'default',
  };
  // These arrays are handed out as they are and fill while the host runs, so a test can wait for
  // an entry to appear.
  const changes: MailCalendarChange[] = [];
  const notices: MailOutboxNotice[] = [];
  const backgroundErrors: unknown[] = [];
  // Raising `aheadMs` moves the host's clock but runs no timer; the scheduler passed in has to be
  // moved separately.
  const now = () => Date.now() + world.aheadMs;
  const host = new MailCalendarHost({
    scope: access.scope,
    durableRoot: path.join(folder, 'durable'),
    connectors: (scope) => createMailCalendarConnectorPort(access, scope),
    now,
    scheduler,
    files: downloadsFolderFiles(path.join(folder, 'Downloads'), async () => undefined),
    onChange: (change) => void changes.push(change),
    onOutboxFailure: (notice) => void notices.push(notice),
    onBackgroundError: (error) => void backgroundErrors.push(error),
  });

  /** Checks the answer as the window's bridge does. */
  async function ask<Name extends keyof MailCalendarMethods>(method: Name, input: unknown = null) {
    // The service is asked for anew each time, so the call follows the scope that holds now and
    // not the one at the start.
    const answer = await (await host.service()).invoke({ method, input });
    return MAIL_CALENDAR_METHODS[method].result(answer) as ReturnType<MailCalendarMethods[Name]['result']>;
  }
  const close = async () => {
    // The host stops first, because its calls depend on the desktop's session.
    await host.dispose();
    await desktop.close();
  };
  return {
    ask,
    host,
    world,
    now,
    changes,
    notices,
    backgroundErrors,
    organizationId: desktop.organizationId,
    close,
  };
}
