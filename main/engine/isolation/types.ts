export type IsolationPlatform = 'macos' | 'windows';

export interface OpenCodeIsolationRequest {
  readonly organizationId: string | null;
  readonly executablePath: string;
  readonly executableSha256: string;
  readonly runtimeDirectory: string;
  readonly workingDirectory: string;
  readonly configurationDirectory: string;
  readonly configurationFilePath: string;
  readonly databasePath: string;
  /** The application's folders that the engine reads and runs programs from. */
  readonly appPrivateReadExecuteRoots: readonly string[];
  readonly gatewayUrls: readonly string[];
  readonly approvedLoopbackUrls: readonly string[];
  readonly signal: AbortSignal;
}

export interface SidecarLaunchSpecification {
  readonly executablePath: string;
  readonly workingDirectory: string;
  readonly arguments: readonly string[];
  readonly environment: Readonly<Record<string, string>>;
}

export interface IsolatedProcessSpecification extends SidecarLaunchSpecification {
  readonly isolation: {
    readonly kind: `${IsolationPlatform}-user-mode-supervised`;
    readonly executableSha256: string;
    readonly launchSha256: string;
  };
}

/** The right to one launch. Each of the three operations spends it. */
export interface OpenCodeIsolationLease {
  readonly platform: IsolationPlatform;
  consume(specification: SidecarLaunchSpecification): IsolatedProcessSpecification;
  revoke(): void;
  release(): void;
}

export interface OpenCodeHostIsolation {
  /** Null when the request fails a check. */
  prepare(request: OpenCodeIsolationRequest): Promise<OpenCodeIsolationLease | null>;
}
