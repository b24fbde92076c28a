import { DESKTOP_IPC_CHANNELS as CHANNELS } from '../../contracts/ipc/channels.ts';
import { parseGetBootstrapRequest } from '../../contracts/ipc/desktop-requests.ts';
import { parseProviderOAuthOpenAuthorizationRequest } from '../../contracts/ipc/model-providers.ts';
import type { WindowChannels } from './channels.ts';

/** Lets the member choose folders and files that a chat may use. */
interface NativeResourcePicker {
  selectWorkspace(): Promise<unknown>;
  selectAttachments(): Promise<unknown>;
}

export interface PickerServices {
  readonly resourcePicker: NativeResourcePicker;
  readonly providerAuthorization: { openOpenAiAuthorizationUrl(address: string): Promise<void> };
}

/** Everything that takes the member out of the window: file dialogs and a provider's sign-in page. */
export function servePickers(
  channels: WindowChannels,
  { resourcePicker, providerAuthorization }: PickerServices,
): void {
  channels.serve(CHANNELS.nativeWorkspaceSelect, parseGetBootstrapRequest, () =>
    resourcePicker.selectWorkspace(),
  );
  channels.serve(CHANNELS.nativeAttachmentsSelect, parseGetBootstrapRequest, () =>
    resourcePicker.selectAttachments(),
  );
  channels.serve(
    CHANNELS.providerOAuthOpenAuthorization,
    parseProviderOAuthOpenAuthorizationRequest,
    async ({ authorizationUrl }) => {
      await providerAuthorization.openOpenAiAuthorizationUrl(authorizationUrl);
      return null;
    },
  );
}
