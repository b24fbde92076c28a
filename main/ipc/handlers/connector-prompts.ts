import {
  CONNECTOR_AUTH_CHANNELS,
  LOCAL_CONNECTOR_CREDENTIAL_CHANNELS,
} from '../../contracts/ipc/channels.ts';
import {
  parseConnectorAuthResponse,
  type ConnectorAuthResponse,
} from '../../contracts/ipc/connector-auth.ts';
import {
  LocalConnectorCredentialResponseSchema,
  type LocalConnectorCredentialResponse,
} from '../../contracts/ipc/connector-credentials.ts';
import type { Source } from '../../contracts/values/listeners.ts';
import type { WindowChannels } from './channels.ts';

interface Prompts<Response> {
  snapshot(): unknown;
  respond(response: Response): unknown;
  subscribe(listener: (snapshot: unknown) => void): () => void;
}

export interface ConnectorPromptServices {
  readonly connectorPrompts?: Prompts<ConnectorAuthResponse>;
  readonly localConnectorPrompts?: Prompts<LocalConnectorCredentialResponse>;
}

/** The questions that connectors have for the member: a sign-in, or a login for a service in their own network. */
export function serveConnectorPrompts(channels: WindowChannels, services: ConnectorPromptServices): void {
  servePrompts(channels, CONNECTOR_AUTH_CHANNELS, services.connectorPrompts, parseConnectorAuthResponse, {
    revision: 0,
    prompt: null,
  });
  servePrompts(
    channels,
    LOCAL_CONNECTOR_CREDENTIAL_CHANNELS,
    services.localConnectorPrompts,
    (value) => LocalConnectorCredentialResponseSchema.parse(value),
    { revision: 0, prompt: null, notice: null },
  );
}

function servePrompts<Response>(
  channels: WindowChannels,
  names: { readonly snapshot: string; readonly changed: string; readonly respond: string },
  prompts: Prompts<Response> | undefined,
  parse: (value: unknown) => Response,
  nothing: object,
): void {
  const changes: Source | undefined = prompts && ((listener) => prompts.subscribe(listener));
  channels.handlePlainly(names.snapshot, () => prompts?.snapshot() ?? nothing);
  channels.handlePlainly(names.respond, async (value) => {
    if (prompts) await prompts.respond(parse(value));
  });
  channels.follow(names.changed, changes);
}
