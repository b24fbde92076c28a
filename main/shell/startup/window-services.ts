import type { ProductionDesktopApplication } from '../../composition/application.ts';
import { LocalVoiceController } from '../../ipc/local-voice-controller.ts';
import { ConnectorAuthenticationPrompts } from '../member/connector-prompts.ts';
import { LocalConnectorCredentialPrompts } from '../member/credential-prompts.ts';
import { createDevicePermissionsController, supportsSystemAudio } from '../member/device-permissions.ts';
import { HtmlPreviewService } from '../window/preview-service.ts';
import type { DesktopStart } from './start-context.ts';

/** The shell's own services that the product window reaches over its channels. */
export function createWindowServices(
  { platform, startup }: DesktopStart,
  { cloud: { session }, files }: ProductionDesktopApplication,
) {
  const { actions, dialogs, host, permissions } = platform;
  // Nothing draws previews yet.
  const preview = new HtmlPreviewService(null);
  closePreviewsOfOthers(preview, session, startup.signal);
  return {
    preview,
    dialogs,
    nativeChat: files.nativeChat,
    voice: new LocalVoiceController({
      shutdownSignal: startup.signal,
      prepare: () => Promise.reject(new Error('This build has no speech recognition.')),
    }),
    permissions: createDevicePermissionsController({
      platform: host.system,
      supportsSystemAudio: supportsSystemAudio(host.system, host.version),
      permissions,
      actions,
    }),
    // Connectors ask through these once there are any.
    connectorPrompts: new ConnectorAuthenticationPrompts(),
    localConnectorPrompts: new LocalConnectorCredentialPrompts(),
  };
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
