import type { DesktopEnvironment, DesktopMode } from '../cloud/configuration.ts';
import type { BrowserSignInPresentation } from '../cloud/sign-in.ts';
import type { RecordDiagnostic } from '../contracts/diagnostics/events.ts';
import type { StartupSnapshot } from '../contracts/desktop/startup.ts';
import type { DesktopLocalDataRefreshLifecycle } from '../local-data/runtime.ts';
import { createProductApplication, type CloudDesktopProductApplication } from '../product/application.ts';
import { DesktopRuntimeHealthAdapter } from '../product/runtime-health.ts';
import type { HostSystem, SecretsPort } from '../../platform/ports.ts';
import { createDesktopCloudComposition, type CloudComposition } from './cloud.ts';
import { createFileServices } from './files.ts';
import { keepLocalDataFresh } from './local-data.ts';

export interface ProductionApplicationOptions {
  readonly appVersion: string;
  readonly platform: HostSystem;
  readonly mode: DesktopMode;
  readonly environment: DesktopEnvironment;
  readonly userDataPath: string;
  readonly downloadsPath: string;
  readonly allowDevelopmentSignIn: boolean;
  readonly desktopAuthCallbackUrl: string;
  readonly browserSignInPresentation: BrowserSignInPresentation;
  readonly secretCipher: SecretsPort;
  /** Opens an address with the system's browser. */
  readonly openExternalUrl: (address: string) => Promise<void>;
  readonly startup: {
    readonly snapshot: StartupSnapshot;
    subscribe(listener: () => void): () => void;
  };
  readonly record: RecordDiagnostic;
}

/** Everything that belongs to the signed-in member, assembled once and stopped once. */
export class ProductionDesktopApplication {
  readonly cloud: CloudComposition;
  readonly product: CloudDesktopProductApplication;
  readonly productDataRefresh: DesktopLocalDataRefreshLifecycle;
  readonly files: ReturnType<typeof createFileServices>;
  readonly #followSession: () => void;
  #shutdown: Promise<void> | undefined;

  private constructor(
    cloud: CloudComposition,
    product: CloudDesktopProductApplication,
    files: ProductionDesktopApplication['files'],
    record: RecordDiagnostic,
  ) {
    this.cloud = cloud;
    this.files = files;
    this.product = product;
    this.productDataRefresh = keepLocalDataFresh(cloud.localData, record, () => product.recheckDisplayData());
    // The local copy follows whoever is signed in.
    this.#followSession = cloud.session.subscribe(() => void product.prepareLocalData());
    void product.prepareLocalData();
    product.startDisplayChecks();
  }

  static async create(
    options: ProductionApplicationOptions,
    signal: AbortSignal,
  ): Promise<ProductionDesktopApplication> {
    signal.throwIfAborted();
    const { record, startup, appVersion, platform } = options;
    const cloud = createDesktopCloudComposition(options);
    try {
      await cloud.initialize(signal);
      const { localData, session } = cloud;
      const files = createFileServices(cloud, options);
      const product = createProductApplication({
        cloud: cloud.cloud,
        localData,
        session,
        runtime: new DesktopRuntimeHealthAdapter({ appVersion, platform, localData, session, startup }),
        taskCommentAttachments: files.commentUpload,
        taskCommentDownloads: files.commentDownloads,
        onOperationDiagnostic: record,
      });
      return new ProductionDesktopApplication(cloud, product, files, record);
    } catch (error) {
      await cloud.shutdown().catch(() => undefined);
      throw error;
    }
  }

  shutdown(): Promise<void> {
    this.#shutdown ??= this.#stop();
    return this.#shutdown;
  }

  async #stop(): Promise<void> {
    this.#followSession();
    this.productDataRefresh.stop();
    this.product.stopDisplayChecks();
    await this.files.dispose().catch(() => undefined);
    await this.cloud.shutdown();
  }
}
