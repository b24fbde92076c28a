import { z } from 'zod';
import { browserApi } from './browser.ts';
import { connectorAuthApi, localConnectorCredentialApi } from './connector-prompts.ts';
import { localConnectorSetupApi } from './connector-setup.ts';
import { createDesktopApi } from './desktop-api.ts';
import { ProductWindowHarnessClient } from './harness-client.ts';
import { readInitialLocalePreference } from './ipc.ts';

// The page's policy refuses evaluated code, which schemas would otherwise try to make of themselves.
z.config({ jitless: true });

bridge.publish('ostrelBrowser', browserApi(bridge));
bridge.publish(
  'ostrelDesktop',
  createDesktopApi(bridge, {
    harnessClient: new ProductWindowHarnessClient(bridge),
    initialLocalePreference: readInitialLocalePreference(bridge.arguments),
  }),
);
bridge.publish('ostrelConnectorAuthentication', connectorAuthApi(bridge));
bridge.publish('ostrelLocalConnectorCredentials', localConnectorCredentialApi(bridge));
bridge.publish('ostrelLocalConnectorSetup', localConnectorSetupApi(bridge));
