/*
 * Puts together the one object through which the page reaches the runtime. createDesktopApi makes
 * a ProductClient and a set of calls over the given messaging and passes them to the builders of
 * the areas, which therefore share them, while the harness client comes ready from the caller.
 * Most areas sit under a name of their own; desktopMethods and productNews are spread into the top
 * level, where a later key replaces an equal earlier one.
 */
import type { DesktopLocale } from '../main/contracts/desktop/locales.ts';
import type { Palette } from '../main/contracts/desktop/palettes.ts';
import {
  productOperations,
  type ProductOperationName,
} from '../main/contracts/product-api/operations/index.ts';
import type { ProductPayload } from '../main/contracts/product-api/requests.ts';
import { desktopMethods } from './areas/desktop.ts';
import { permissionMethods, planMethods, voiceMethods } from './areas/device.ts';
import { fileMethods } from './areas/files.ts';
import { engineMethods, harnessMethods, localChatMethods } from './areas/harness.ts';
import { learningMethods } from './areas/learning.ts';
import { mailMethods, meetingMethods } from './areas/mail-and-meetings.ts';
import { artifactMethods, previewMethods } from './areas/previews.ts';
import { productNews } from './areas/product-news.ts';
import type { FileMessaging } from './attachments.ts';
import type { ProductWindowHarnessClient } from './harness-client.ts';
import { desktopCalls } from './ipc.ts';
import { ProductClient, type ProductReply } from './product-client.ts';

/** One method for each product operation, by its name. */
export type ProductMethods = {
  /**
   * Mapped over the operation names, so each method takes the payload and gives the reply of its
   * own operation, and a new operation appears here without an edit.
   */
  readonly [Name in ProductOperationName]: (
    payload: ProductPayload<Name>,
    commandId?: string,
  ) => ProductReply<Name>;
};

/**
 * Taken from the value that is returned, so a method added to or removed from that object changes
 * this type with it.
 */
export type DesktopApi = ReturnType<typeof createDesktopApi>;

/** Everything that the page can ask of the runtime. Every answer is checked here before the page sees it. */
export function createDesktopApi(
  messaging: FileMessaging,
  options: {
    readonly harnessClient: ProductWindowHarnessClient;
    readonly initialLocalePreference: DesktopLocale | null;
    readonly initialPalettePreference: Palette | null;
  },
) {
  const { harnessClient, initialLocalePreference, initialPalettePreference } = options;
  const product = new ProductClient(messaging);
  const calls = desktopCalls(messaging);
  return {
    initialLocalePreference,
    initialPalettePreference,
    ...desktopMethods(messaging, calls),

    product: createProductMethods(product),
    // Wrapped in an arrow function because a method handed over bare would lose its client as
    // this.
    collectDirectory: (kind: ProductPayload<'directory.list'>['kind']) => product.collectDirectory(kind),
    loadTemplateMaterializationContext: () => product.loadTemplateMaterializationContext(),
    ...productNews(calls),

    harness: harnessMethods(harnessClient),
    engine: engineMethods(harnessClient, calls),
    localChats: localChatMethods(messaging),
    files: fileMethods(messaging, calls),
    previews: previewMethods(calls),
    artifacts: artifactMethods(calls),
    permissions: permissionMethods(calls),
    voice: voiceMethods(calls),
    plans: planMethods(calls),
    mail: mailMethods(messaging, product, calls),
    meetings: meetingMethods(messaging, product, calls),
    learning: learningMethods(messaging, calls),
  };
}

function createProductMethods(client: ProductClient): ProductMethods {
  // The methods follow the keys of productOperations at run time, the same names that
  // ProductMethods covers in types.
  const names = Object.keys(productOperations) as ProductOperationName[];
  // Object.fromEntries forgets which name goes with which payload, hence the cast. Inside, the
  // payload is typed never because that fits the parameter of any operation; callers see the exact
  // types of ProductMethods.
  return Object.fromEntries(
    names.map((name) => [
      name,
      (payload: never, commandId?: string) => client.request(name, payload, commandId),
    ]),
  ) as ProductMethods;
}
