/*
 * Gathers what the product window may call into one object: ports made from the agents, services
 * taken from the application, and a few objects built here. Most entries are only passed along;
 * the preview service, the permissions controller and the two connector prompts get their wiring
 * in this module. That wiring depends on events that come later, namely the agents being loaded,
 * the member changing and the startup signal being aborted.
 */
import { onMemberChange } from '../../cloud/session.ts';
import {
  browserPort,
  chatFilePorts,
  connectorSetupPorts,
  harnessPorts,
  learningGuidePort,
  mailPort,
  meetingsPort,
  planPort,
} from '../../composition/agent-ports.ts';
import type { ProductionDesktopApplication } from '../../composition/application.ts';
import { SystemBrowserOpenCodeProviderAuthorization } from '../../composition/provider-authorization.ts';
import { ConnectorAuthenticationPrompts } from '../member/connector-prompts.ts';
import { LocalConnectorCredentialPrompts } from '../member/credential-prompts.ts';
import { createDevicePermissionsController, supportsSystemAudio } from '../member/device-permissions.ts';
import { HtmlPreviewService } from '../window/preview-service.ts';
import type { DesktopStart } from './start-context.ts';

/** The shell's own services that the product window reaches over its channels. */
export function createWindowServices(start: DesktopStart, application: ProductionDesktopApplication) {
  const { platform, startup } = start;
  const { agents, cloud, files, options } = application;
  const { actions, dialogs, host, permissions } = platform;
  const preview = new HtmlPreviewService(application.previews.createController);
  closePreviewsOfOthers(preview, cloud.session, startup.signal);
  // In the harness entry, restartEngine stands after the spread, so it takes the place of a port
  // with the same name.
  return {
    preview,
    artifactPreviews: application.previews.artifacts,
    dialogs,
    browser: browserPort(agents),
    planProviders: planPort(agents),
    learningGuide: learningGuidePort(agents),
    nativeChat: chatFilePorts(application, agents),
    mail: mailPort(application, agents),
    meetings: meetingsPort(agents),
    connectorSetup: connectorSetupPorts(agents),
    resourcePicker: files.resourcePicker,
    providerAuthorization: new SystemBrowserOpenCodeProviderAuthorization(options.openExternalUrl),
    harness: { ...harnessPorts(application, agents), restartEngine: () => restartEngine(start) },
    voice: application.voice.controller,
    voiceModel: application.voice.model,
    permissions: createDevicePermissionsController({
      platform: host.system,
      supportsSystemAudio: supportsSystemAudio(host.system, host.version),
      permissions,
      actions,
      // Two separate stores of consent are cleared, the harness's and the browser's grants for the
      // session. The agents must be loaded first, so a failed load rejects and leaves both as they
      // were.
      async resetAgentPermissions() {
        const { harness, browser } = await agents.load();
        harness.resetAgentPermissions();
        browser.service.revokeSessionGrants();
      },
    }),
    ...createConnectorPrompts(start, application),
  };
}

/** An agent waits for the answer, so a prompt opens the window. */
function createConnectorPrompts({ opening }: DesktopStart, { agents }: ProductionDesktopApplication) {
  const connectorPrompts = new ConnectorAuthenticationPrompts();
  const localConnectorPrompts = new LocalConnectorCredentialPrompts();
  // The prompt objects are returned at once, but they are connected to the connectors only in this
  // callback, so the window can hold them before any agent asks.
  agents.whenLoaded(({ connectors, localConnectors }) => {
    connectors.authentication.setPrompt((prompt) => {
      // Otherwise the window would cover the browser in which the member signs in.
      if (!prompt.waiting) opening.request();
      return connectorPrompts.ask(prompt);
    });
    connectors.localAuthentication.setPrompt((prompt) => {
      opening.request();
      return localConnectorPrompts.ask(prompt);
    });
    // This is only a notice, so unlike the prompts it does not ask for the window to open.
    return localConnectors.onSharedLoginRejected(({ displayName: name }) =>
      localConnectorPrompts.notifySharedLoginRejected({ name }),
    );
  });
  return { connectorPrompts, localConnectorPrompts };
}

/** As the support window does it, with the same conditions and records. */
async function restartEngine(start: DesktopStart): Promise<void> {
  // Imported when a restart is asked for, so loading this module does not pull in the support
  // window's actions.
  const { runRuntimeDiagnosticsAction } = await import('../support-window/actions.ts');
  const { ok, code } = await runRuntimeDiagnosticsAction(start, 'restart-opencode');
  // The action reports failure as a value, whereas the harness port reports it by rejecting. The
  // code becomes the message, for example runtime-unavailable when no member's data is ready.
  if (!ok) throw new Error(code);
}

type Session = ProductionDesktopApplication['cloud']['session'];

/** Whoever signs in next, or chooses another organization, must not see what was open. */
function closePreviewsOfOthers(preview: HtmlPreviewService, session: Session, signal: AbortSignal): void {
  const unsubscribe = onMemberChange(session, () => void preview.invalidateScope());
  // The subscription lasts until the startup signal is aborted, which ends it once.
  signal.addEventListener('abort', unsubscribe, { once: true });
}
