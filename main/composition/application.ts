import type { DesktopOpenCodeRuntime } from '../engine/runtime.ts';
import type { DesktopLocalDataRefreshLifecycle } from '../local-data/runtime.ts';
import { createProductApplication, type CloudDesktopProductApplication } from '../product/application.ts';
import { DesktopRuntimeHealthAdapter } from '../product/runtime-health.ts';
import { runEveryStep } from '../support/run-steps.ts';
import { productPorts } from './agent-ports.ts';
import { createDesktopCloudComposition, type CloudComposition } from './cloud.ts';
import type { ApplicationContext, ProductionApplicationOptions } from './context.ts';
import { createFileServices } from './files.ts';
import { LateAgents } from './late-agents.ts';
import { keepLocalDataFresh } from './local-data.ts';
import { relayValue } from './relay-value.ts';

/** Everything that belongs to the signed-in member, assembled once and stopped once. Only the order stands here. */
export class ProductionDesktopApplication implements ApplicationContext {
  readonly options: ProductionApplicationOptions;
  readonly record: ApplicationContext['record'];
  readonly cloud: CloudComposition;
  readonly engine: DesktopOpenCodeRuntime;
  readonly files: ApplicationContext['files'];
  readonly agents: LateAgents = new LateAgents(this);
  readonly product: CloudDesktopProductApplication;
  readonly productDataRefresh: DesktopLocalDataRefreshLifecycle;
  readonly #followSession: () => void;
  #shutdown: Promise<void> | undefined;

  private constructor(options: ProductionApplicationOptions, cloud: CloudComposition) {
    const { appVersion, harnessRuntime: engine, platform, record, startup } = options;
    const { localData, session } = cloud;
    this.options = options;
    this.record = record;
    this.cloud = cloud;
    this.engine = engine;
    const files = createFileServices(cloud, {
      ...options,
      loadSessionExport: async (sessionId) => {
        const { harness } = await this.agents.load();
        return relayValue(harness.relay, 'sessions.export', { schemaVersion: 1, sessionId });
      },
    });
    this.files = files;
    const product = createProductApplication({
      cloud: cloud.cloud,
      localData,
      session,
      runtime: new DesktopRuntimeHealthAdapter({ appVersion, platform, engine, localData, session, startup }),
      taskCommentAttachments: files.commentUpload,
      taskCommentDownloads: files.commentDownloads,
      workspaceCatalogue: files.workspaceCatalogue,
      ...productPorts(this.agents),
      // Absent: skills, shared workspaces, mail, meetings and the updater.
      onOperationDiagnostic: record,
    });
    this.product = product;

    product.startDisplayChecks();
    // The local copy follows whoever is signed in.
    this.#followSession = session.subscribe(() => void product.prepareLocalData());
    void product.prepareLocalData();
    this.productDataRefresh = keepLocalDataFresh(localData, record, () => product.recheckDisplayData());
  }

  static async create(
    options: ProductionApplicationOptions,
    signal: AbortSignal,
  ): Promise<ProductionDesktopApplication> {
    signal.throwIfAborted();
    const cloud = createDesktopCloudComposition(options);
    try {
      await cloud.initialize(signal);
      return new ProductionDesktopApplication(options, cloud);
    } catch (error) {
      await cloud.shutdown().catch(() => undefined);
      throw error;
    }
  }

  shutdown(): Promise<void> {
    this.#shutdown ??= runEveryStep('Production desktop application shutdown failed.', [
      () => this.productDataRefresh.stop(),
      () => this.product.stopDisplayChecks(),
      () => this.#followSession(),
      () => this.agents.stop(),
      () => this.files.dispose(),
      () => this.cloud.shutdown(),
    ]);
    return this.#shutdown;
  }
}
