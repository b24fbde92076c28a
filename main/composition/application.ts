/*
 * Assembles the services of the signed-in member around the cloud connection and serves as the
 * context from which the agents are built. `create` does the asynchronous part (updates, cloud,
 * voice) and cleans up if it fails; the private constructor then wires the rest synchronously.
 * Files, previews and product depend on each other in that order, with closures over `this` for
 * what is assigned later. The agents come in through `LateAgents` and are loaded on demand.
 * `shutdown` hands the whole object to `stopApplication` once.
 */
import type { DesktopOpenCodeRuntime } from '../engine/runtime.ts';
import type { DesktopLocalDataRefreshLifecycle } from '../local-data/runtime.ts';
import {
  AchievementSyncScheduler,
  createProductApplication,
  type CloudDesktopProductApplication,
} from '../product/application.ts';
import { DesktopRuntimeHealthAdapter } from '../product/runtime-health.ts';
import { recordUnreadableEntries } from '../support/readable-entries.ts';
import { productPorts } from './agent-ports.ts';
import { createDesktopCloudComposition, type CloudComposition } from './cloud.ts';
import type { ApplicationContext } from './context.ts';
import { createFileServices } from './files.ts';
import { LateAgents } from './late-agents.ts';
import { keepLocalDataFresh, reportAchievementFailure } from './local-data.ts';
import type { ProductionApplicationOptions } from './options.ts';
import { createPreviews, type Previews } from './previews.ts';
import { relayValue } from './relay-value.ts';
import { stopApplication, type StopOptions } from './shutdown.ts';
import { startUpdates, type Updates } from './updates.ts';
import { startVoice, type Voice } from './voice.ts';

/** Everything that belongs to the signed-in member, assembled once and stopped once. Only the order stands here. */
export class ProductionDesktopApplication implements ApplicationContext {
  readonly options: ProductionApplicationOptions;
  readonly record: ApplicationContext['record'];
  readonly cloud: CloudComposition;
  readonly engine: DesktopOpenCodeRuntime;
  readonly files: ApplicationContext['files'];
  readonly previews: Previews;
  /**
   * Field initializers run before the constructor's body, so `options`, `cloud` and the other
   * fields are still unset when `LateAgents` receives `this`. It may keep the reference, but has
   * to wait before reading from it.
   */
  readonly agents: LateAgents = new LateAgents(this);
  readonly product: CloudDesktopProductApplication;
  readonly productDataRefresh: DesktopLocalDataRefreshLifecycle;
  readonly updates: Updates;
  readonly voice: Voice;
  readonly achievementSync: AchievementSyncScheduler;
  readonly stopFollowingSession: () => void;
  readonly stopRecordingEntries: () => void;
  /**
   * Undefined until the first call of `shutdown`, then the one promise that later callers share.
   */
  #shutdown: Promise<void> | undefined;

  /**
   * Private, so that outside code has to go through `create`, which has already initialized the
   * cloud and started updates and voice.
   */
  private constructor(
    options: ProductionApplicationOptions,
    cloud: CloudComposition,
    updates: Updates,
    voice: Voice,
  ) {
    const { appVersion, harnessRuntime: engine, platform, record, startup } = options;
    const { localData, proxy, session } = cloud;
    this.options = options;
    this.record = record;
    this.cloud = cloud;
    this.engine = engine;
    this.updates = updates;
    this.voice = voice;
    const files = createFileServices(cloud, {
      ...options,
      // `this.previews` is assigned further down, because the previews need `files.resources`. The
      // arrow reads the field at the time of a snapshot, when construction is over.
      snapshotPage: (source, assertCurrent) => this.previews.snapshot(source, assertCurrent),
      // An export is what may cause the agents to load here; building the file services does not
      // wait for them.
      loadSessionExport: async (sessionId) => {
        const { harness } = await this.agents.load();
        return relayValue(harness.relay, 'sessions.export', { schemaVersion: 1, sessionId });
      },
    });
    this.files = files;
    this.previews = createPreviews(options, session, files.resources);
    const diagnostic = (code: string, cause: unknown) => reportAchievementFailure(record, code, cause);
    // The agents' ports are spread in before `updater` and the two diagnostic callbacks, so these
    // win if a key occurs twice. `this.agents` is passed unloaded.
    const product = createProductApplication({
      cloud: cloud.cloud,
      localData,
      session,
      runtime: new DesktopRuntimeHealthAdapter({
        appVersion,
        platform,
        engine,
        localData,
        proxy,
        session,
        startup,
      }),
      taskCommentAttachments: files.commentUpload,
      taskCommentDownloads: files.commentDownloads,
      workspaceCatalogue: files.workspaceCatalogue,
      ...productPorts(this.agents),
      updater: updates.product,
      onOperationDiagnostic: record,
      onAchievementDiagnostic: diagnostic,
    });
    this.product = product;
    const { achievementService: achievements } = product;
    const delivery = cloud.cloud.achievements;
    this.achievementSync = new AchievementSyncScheduler({
      achievements,
      localData,
      session,
      delivery,
      diagnostic,
    });

    // Set up ahead of the starts below, so that recording is in place before they begin to work on
    // local data.
    this.stopRecordingEntries = recordUnreadableEntries(record);
    achievements.start();
    product.startDisplayChecks();
    this.achievementSync.start();
    // The local copy follows whoever is signed in.
    this.stopFollowingSession = session.subscribe(() => void product.prepareLocalData());
    // The subscription is there for later changes of the session; this call covers the state it is
    // in now. Neither is awaited, so the constructor finishes while the preparation may still be
    // running.
    void product.prepareLocalData();
    const onRefusal = () => void session.accessRefused();
    this.productDataRefresh = keepLocalDataFresh(localData, { record, onRefusal }, () =>
      product.recheckDisplayData(),
    );
  }

  static async create(
    options: ProductionApplicationOptions,
    signal: AbortSignal,
  ): Promise<ProductionDesktopApplication> {
    // Checked before anything is built, so a signal that is already aborted leaves nothing to
    // clean up.
    signal.throwIfAborted();
    const cloud = createDesktopCloudComposition(options);
    // Declared outside the `try` so that the `catch` can see it. It stays undefined when
    // `startUpdates` itself fails, and `updates?.stop()` is then skipped.
    let updates: Updates | undefined;
    try {
      updates = await startUpdates(options);
      await cloud.initialize(signal);
      // The voice is awaited as an argument, so the constructor does not run until it is ready. An
      // error from the constructor also lands in the `catch`.
      return new ProductionDesktopApplication(options, cloud, updates, await startVoice(options, signal));
    } catch (error) {
      // `allSettled` waits for both stops and swallows their rejections, so the caller sees the
      // error that broke the start and not one from the cleanup.
      await Promise.allSettled([updates?.stop(), cloud.shutdown()]);
      throw error;
    }
  }

  /** An install needs the updater to the very end: it is what quits the application. */
  shutdown(options?: StopOptions): Promise<void> {
    // The first call decides: its `options` are used, and a second call gets the same promise with
    // its own `options` ignored. `shutdown()` followed by `shutdown(options)` therefore stops
    // once, without those options.
    this.#shutdown ??= stopApplication(this, options);
    return this.#shutdown;
  }
}
