import { chatFilePorts, harnessPorts } from '../../composition/agent-ports.ts';
import type { ProductionDesktopApplication } from '../../composition/application.ts';
import { SystemBrowserOpenCodeProviderAuthorization } from '../../composition/provider-authorization.ts';
import { LocalVoiceController } from '../../ipc/local-voice-controller.ts';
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
  // Nothing draws previews yet.
  const preview = new HtmlPreviewService(null);
  closePreviewsOfOthers(preview, cloud.session, startup.signal);
  return {
    preview,
    dialogs,
    nativeChat: chatFilePorts(application, agents),
    resourcePicker: files.resourcePicker,
    providerAuthorization: new SystemBrowserOpenCodeProviderAuthorization(options.openExternalUrl),
    harness: { ...harnessPorts(application, agents), restartEngine: () => restartEngine(start) },
    voice: new LocalVoiceController({
      shutdownSignal: startup.signal,
      prepare: () => Promise.reject(new Error('This build has no speech recognition.')),
    }),
    permissions: createDevicePermissionsController({
      platform: host.system,
      supportsSystemAudio: supportsSystemAudio(host.system, host.version),
      permissions,
      actions,
      resetAgentPermissions: async () => (await agents.load()).harness.resetAgentPermissions(),
    }),
    // Connectors ask through these once there are any.
    connectorPrompts: new ConnectorAuthenticationPrompts(),
    localConnectorPrompts: new LocalConnectorCredentialPrompts(),
  };
}

/** As the support window does it, with the same conditions and records. */
async function restartEngine(start: DesktopStart): Promise<void> {
  const { runRuntimeDiagnosticsAction } = await import('../support-window/actions.ts');
  const { ok, code } = await runRuntimeDiagnosticsAction(start, 'restart-opencode');
  if (!ok) throw new Error(code);
}

type Session = ProductionDesktopApplication['cloud']['session'];

/** Whoever signs in next, or chooses another organization, must not see what was open. */
function closePreviewsOfOthers(preview: HtmlPreviewService, session: Session, signal: AbortSignal): void {
  const keyOf = ({ selectedOrganizationId, user }: Session['snapshot']) =>
    `${user?.id ?? ''}:${selectedOrganizationId ?? ''}`;
  let shownTo = keyOf(session.snapshot);
  const unsubscribe = session.subscribe((snapshot) => {
    const key = snapshot.phase === 'authenticated' ? keyOf(snapshot) : '';
    if (key === shownTo) return;
    shownTo = key;
    preview.invalidateScope().catch(() => undefined);
  });
  signal.addEventListener('abort', unsubscribe, { once: true });
}
