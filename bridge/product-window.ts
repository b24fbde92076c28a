/*
 * Publishes five APIs to the page under fixed names, all built on the one shared `bridge`. The
 * schema setup is imported first because modules run in import order, and a later import may make
 * schemas while it loads. The first locale and palette come from the bridge's own arguments.
 */
import './without-evaluation.ts';
import { browserApi } from './browser.ts';
import { connectorAuthApi, localConnectorCredentialApi } from './connector-prompts.ts';
import { localConnectorSetupApi } from './connector-setup.ts';
import { createDesktopApi } from './desktop-api.ts';
import { ProductWindowHarnessClient } from './harness-client.ts';
import { readInitialLocalePreference, readInitialPalettePreference } from './ipc.ts';

bridge.publish('ostrelBrowser', browserApi(bridge));
bridge.publish(
  'ostrelDesktop',
  createDesktopApi(bridge, {
    harnessClient: new ProductWindowHarnessClient(bridge),
    initialLocalePreference: readInitialLocalePreference(bridge.arguments),
    initialPalettePreference: readInitialPalettePreference(bridge.arguments),
  }),
);
bridge.publish('ostrelConnectorAuthentication', connectorAuthApi(bridge));
bridge.publish('ostrelLocalConnectorCredentials', localConnectorCredentialApi(bridge));
bridge.publish('ostrelLocalConnectorSetup', localConnectorSetupApi(bridge));
