import type { DesktopLocale } from '../main/contracts/desktop/locales.ts';
import {
  productOperations,
  type ProductOperationName,
} from '../main/ipc/product-contract/operations/index.ts';
import type { ProductPayload } from '../main/ipc/product-contract/requests.ts';
import { parseRuntimeHealth } from '../main/ipc/product-contract/system/runtime-health.ts';
import { parseUpdaterView } from '../main/ipc/product-contract/system/updater.ts';
import { DESKTOP_IPC_CHANNELS as CHANNELS } from '../main/ipc/records/channels.ts';
import { parseAuthEmailPreference } from '../main/ipc/records/desktop-requests.ts';
import { DesktopContractError, parseNull } from '../main/ipc/records/fields.ts';
import { parseDesktopBootstrap } from './answers/bootstrap.ts';
import { parseStartupSnapshot } from './answers/startup.ts';
import { invokeAndValidate, PLAIN_REQUEST, subscribe, type Messaging, type Parser } from './ipc.ts';
import { ProductClient, type ProductReply } from './product-client.ts';

/** One method for each product operation, by its name. */
export type ProductMethods = {
  readonly [Name in ProductOperationName]: (
    payload: ProductPayload<Name>,
    commandId?: string,
  ) => ProductReply<Name>;
};

export type DesktopApi = ReturnType<typeof createDesktopApi>;

/** Everything that the page can ask of the runtime. Every answer is checked here before the page sees it. */
export function createDesktopApi(messaging: Messaging, initialLocalePreference: DesktopLocale | null) {
  const product = new ProductClient(messaging);
  const ask = <Value>(channel: string, parse: Parser<Value>, fields: object = {}) =>
    invokeAndValidate(messaging, channel, { ...PLAIN_REQUEST, ...fields }, parse);
  const hear =
    <Value>(channel: string, parse: Parser<Value>) =>
    (listener: (value: Value) => void) =>
      subscribe(messaging, channel, parse, listener);

  return {
    initialLocalePreference,
    product: createProductMethods(product),
    collectDirectory: (kind: ProductPayload<'directory.list'>['kind']) => product.collectDirectory(kind),

    getBootstrap: () => ask(CHANNELS.getBootstrap, parseDesktopBootstrap),
    saveLocalePreference: (locale: DesktopLocale) =>
      ask(CHANNELS.localePreferenceSave, parseNull, { locale }),
    loadAuthEmailPreference: () => ask(CHANNELS.authEmailPreferenceLoad, parseAuthEmailPreference),
    saveAuthEmailPreference: (email: string) => ask(CHANNELS.authEmailPreferenceSave, parseNull, { email }),
    setWindowChromeAppearance: (appearance: 'light' | 'dark') =>
      ask(CHANNELS.windowChromeAppearanceSet, parseNull, { appearance }),
    rendererMounted: () => messaging.tell(CHANNELS.rendererMounted, null),
    cancelAuthRecovery: () => invokeAndValidate(messaging, CHANNELS.authRecoveryCancel, null, parseNull),

    onStartupChanged: hear(CHANNELS.startupChanged, parseStartupSnapshot),
    onRuntimeChanged: hear(CHANNELS.productRuntimeChanged, parseRuntimeHealth),
    onUpdaterChanged: hear(CHANNELS.productUpdaterChanged, parseUpdaterView),
    onAuthRecoveryChanged: hear(CHANNELS.authRecoveryChanged, parseFlag),
  };
}

function createProductMethods(client: ProductClient): ProductMethods {
  const names = Object.keys(productOperations) as ProductOperationName[];
  return Object.fromEntries(
    names.map((name) => [
      name,
      (payload: never, commandId?: string) => client.request(name, payload, commandId),
    ]),
  ) as ProductMethods;
}

function parseFlag(value: unknown): boolean {
  if (typeof value !== 'boolean') throw new DesktopContractError('flag is invalid');
  return value;
}
