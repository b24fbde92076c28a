/*
 * Connects two kinds of connector prompts to window channels through one shared routine. For each
 * kind the window can ask for the present snapshot, send a response that is parsed before the
 * service gets it, and follow changes through the service's own subscription. The kinds differ
 * only in their channel names, service and parser.
 */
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
import type { WindowChannels } from './channels.ts';

/**
 * Snapshots stay `unknown` because they are only passed through here, while `Response` ties what
 * the parser returns to what the service accepts.
 */
interface Prompts<Response> {
  snapshot(): unknown;
  respond(response: Response): unknown;
  subscribe(listener: (snapshot: unknown) => void): () => void;
}

export interface ConnectorPromptServices {
  readonly connectorPrompts: Prompts<ConnectorAuthResponse>;
  readonly localConnectorPrompts: Prompts<LocalConnectorCredentialResponse>;
}

/** The questions that connectors have for the member: a sign-in, or a login for a service in their own network. */
export function serveConnectorPrompts(channels: WindowChannels, services: ConnectorPromptServices): void {
  servePrompts(channels, CONNECTOR_AUTH_CHANNELS, services.connectorPrompts, parseConnectorAuthResponse);
  servePrompts(channels, LOCAL_CONNECTOR_CREDENTIAL_CHANNELS, services.localConnectorPrompts, (value) =>
    LocalConnectorCredentialResponseSchema.parse(value),
  );
}

function servePrompts<Response>(
  channels: WindowChannels,
  names: { readonly snapshot: string; readonly changed: string; readonly respond: string },
  prompts: Prompts<Response>,
  parse: (value: unknown) => Response,
): void {
  channels.handlePlainly(names.snapshot, () => prompts.snapshot());
  channels.handlePlainly(names.respond, async (value) => {
    // A malformed response throws in the parser, so `respond` is not called with it. The service's
    // return value is dropped after the wait.
    await prompts.respond(parse(value));
  });
  channels.follow(names.changed, (listener) => prompts.subscribe(listener));
}
