/*
 * Connects the services of the main process to the channels of the product window. One
 * `WindowChannels` and one `record` function are created first and handed to the registering
 * functions, each of which gets the services it needs. Product requests are opened last, through
 * an object that is closed on its own. The caller gets back a function that stops the achievement
 * recovery, the product handlers and the channels, in that order.
 */
import type { ProductApplication } from '../contracts/product-api/application.ts';
import { productCancelled } from '../contracts/product/result.ts';
import type { RecordDiagnostic } from '../contracts/diagnostics/events.ts';
import type { ChannelsPort } from '../../platform/ports.ts';
import { achievementRecovery, memberRelay } from './handlers/achievements.ts';
import { registerBrowserIpc, type BrowserServices } from './handlers/browser.ts';
import { WindowChannels } from './handlers/channels.ts';
import { serveConnectorPrompts, type ConnectorPromptServices } from './handlers/connector-prompts.ts';
import { serveConnectorSetup, type LocalConnectorSetup } from './handlers/connector-setup.ts';
import { serveDesktop, type DesktopFacts } from './handlers/desktop.ts';
import { serveHarness } from './handlers/harness.ts';
import { registerLearningGuideIpc, type LearningGuide } from './handlers/learning-guide.ts';
import { serveMailAndMeetings, type MailAndMeetings } from './handlers/mail-and-meetings.ts';
import { registerNativeChatIpc, type NativeChatServices } from './handlers/native-chat.ts';
import { servePermissions, type DevicePermissionsController } from './handlers/permissions.ts';
import { servePickers, type PickerServices } from './handlers/pickers.ts';
import { servePlanProviders, type PlanProviders } from './handlers/plan-providers.ts';
import {
  serveArtifacts,
  serveInteractivePreviews,
  type ArtifactPreviewService,
  type InteractivePreviewService,
} from './handlers/previews.ts';
import { ProductHandlers, type SignInRecovery } from './handlers/product.ts';
import { serveReports } from './handlers/reports.ts';
import { serveVoice, type VoiceServices } from './handlers/voice.ts';
import type { HarnessServices } from './harness-services.ts';
import type { ScopedRecorder } from './intake/chat-scope.ts';
import { DESKTOP_IPC_CHANNELS } from '../contracts/ipc/channels.ts';
import { ipcSuccess } from '../contracts/ipc/envelope.ts';
import type { TrustedWindow } from './trusted-sender.ts';

/** What stands behind the window's channels. */
export interface DesktopIpcOptions
  extends
    TrustedWindow,
    DesktopFacts,
    ConnectorPromptServices,
    PickerServices,
    VoiceServices,
    MailAndMeetings,
    BrowserServices {
  readonly channels: ChannelsPort;
  /**
   * The harness gets this recorder itself, since it needs scopes; channels, reports and product
   * requests get the plain `record` function made from it.
   */
  readonly diagnostics: ScopedRecorder;
  readonly recovery: SignInRecovery;
  readonly preview: InteractivePreviewService;
  readonly product: ProductApplication;
  readonly permissions: DevicePermissionsController;
  readonly artifactPreviews: ArtifactPreviewService;
  readonly planProviders: PlanProviders;
  readonly connectorSetup: LocalConnectorSetup;
  readonly nativeChat: NativeChatServices;
  readonly learningGuide: LearningGuide;
  /**
   * These services are not passed on as they are: the relay is wrapped on the way to
   * `serveHarness`.
   */
  readonly harness: HarnessServices;
}

/** Opens the product window's channels and returns the function that closes them all. */
export function registerDesktopIpc(options: DesktopIpcOptions): () => void {
  const { harness, product, recovery } = options;
  // Calls the recorder as a method of `diagnostics`, which keeps its `this`, and drops the result
  // to fit the plain type.
  const record: RecordDiagnostic = (request) => void options.diagnostics.record(request);
  // `options` goes in as a whole because it also describes the trusted window to which the
  // channels belong.
  const channels = new WindowChannels(options.channels, options, record);
  // Its signal goes to the achievement recovery below, so that work begun there can be told to
  // stop when the channels close.
  const achievements = new AbortController();

  // Everything from here on is registered on the same `channels` object, which is why one `close`
  // at the end is enough for all of them. A new group of channels should use it too, or it would
  // outlive the window's other channels.
  serveConnectorPrompts(channels, options);
  serveConnectorSetup(channels, options.connectorSetup);
  registerNativeChatIpc(channels, options.nativeChat);
  registerLearningGuideIpc(channels, options.learningGuide);
  registerBrowserIpc(channels, options);
  serveDesktop(channels, options);
  // Reports from the page go straight to `record`, marked with the application's version.
  serveReports(channels, record, options.appVersion);
  serveInteractivePreviews(channels, options.preview);
  serveArtifacts(channels, options.artifactPreviews);
  servePickers(channels, options);
  servePermissions(channels, options.permissions);
  serveVoice(channels, options);
  servePlanProviders(channels, options.planProviders);
  serveMailAndMeetings(channels, options);
  // The spread copies the services and replaces only `relay`, so `options.harness` stays
  // unchanged. The harness channels use the relay wrapped by `memberRelay`, while the recovery
  // below is given the original one.
  serveHarness(
    channels,
    { ...harness, relay: memberRelay(product, harness.relay) },
    {
      recorder: options.diagnostics,
      // The arrow function keeps `product` as the receiver of the call; passing the bare method
      // would lose it.
      observeEvent: (event) => product.observeAchievementHarnessEvent(event),
      onChatsRead: achievementRecovery(product, harness.relay, achievements.signal),
    },
  );
  // Kept in a variable because the closing function needs it again.
  const products = new ProductHandlers({ product, recovery, record });
  products.open(channels);

  // Until this is called the channels stay open, so the caller has to keep it.
  return () => {
    // Aborting comes first, so the recovery has its signal before the product handlers and the
    // channels go away.
    achievements.abort();
    products.close();
    // Calls still waiting for the product fail.
    channels.close({ [DESKTOP_IPC_CHANNELS.productRequest]: ipcSuccess(productCancelled()) });
  };
}
