import {
  CONNECTOR_AUTH_CHANNELS,
  LOCAL_CONNECTOR_CREDENTIAL_CHANNELS,
} from '../main/contracts/ipc/channels.ts';
import {
  parseConnectorAuthResponse,
  parseConnectorAuthSnapshot,
} from '../main/contracts/ipc/connector-auth.ts';
import {
  LocalConnectorCredentialResponseSchema,
  parseLocalConnectorCredentialSnapshot,
} from '../main/contracts/ipc/connector-credentials.ts';
import { subscribe, type Messaging, type Parser } from './ipc.ts';

interface PromptRecords<Snapshot, Response> {
  readonly channels: { readonly snapshot: string; readonly changed: string; readonly respond: string };
  readonly parseSnapshot: Parser<Snapshot>;
  readonly parseResponse: Parser<Response>;
}

/** Connectors that wait for the member to sign in. */
export function connectorAuthApi(messaging: Messaging) {
  return promptsApi(messaging, {
    channels: CONNECTOR_AUTH_CHANNELS,
    parseSnapshot: parseConnectorAuthSnapshot,
    parseResponse: parseConnectorAuthResponse,
  });
}

/** Connectors on this computer that wait for a login. */
export function localConnectorCredentialApi(messaging: Messaging) {
  return promptsApi(messaging, {
    channels: LOCAL_CONNECTOR_CREDENTIAL_CHANNELS,
    parseSnapshot: parseLocalConnectorCredentialSnapshot,
    parseResponse: LocalConnectorCredentialResponseSchema.parse,
  });
}

function promptsApi<Snapshot extends { readonly revision: number }, Response>(
  messaging: Messaging,
  { channels, parseSnapshot, parseResponse }: PromptRecords<Snapshot, Response>,
) {
  return {
    /** Tells the current snapshot and every newer one, each once. */
    subscribe(listener: (snapshot: Snapshot) => void): () => void {
      let latest = -1;
      let ended = false;
      const tell = (snapshot: Snapshot) => {
        if (ended || snapshot.revision <= latest) return;
        latest = snapshot.revision;
        listener(snapshot);
      };
      // Listens before it asks, so that no change falls between the two.
      const stop = subscribe(messaging, channels.changed, parseSnapshot, tell);
      messaging
        .ask(channels.snapshot)
        .then((value) => tell(parseSnapshot(value)))
        .catch(() => undefined);
      return () => {
        ended = true;
        stop();
      };
    },
    /** Settles once the answer has been taken; fails when it is none or could not be saved. */
    async respond(response: Response): Promise<void> {
      await messaging.ask(channels.respond, parseResponse(response));
    },
  };
}
