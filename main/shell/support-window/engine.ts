/** The agent engine as far as its state is told. */
export interface EngineState {
  readonly snapshot: {
    readonly phase: string;
    readonly reasonCode?: string;
    readonly enteredAt: string;
    readonly sequence: number;
  };
  readonly diagnostics: {
    readonly generation: number;
    readonly sidecarGeneration?: number | null;
    readonly nativeTools?: 'unverified' | 'checking' | 'ready' | 'failed';
    readonly cliVersion: string | null;
    readonly sdkVersion: string | null;
  };
}

/** Keeps the agent engine running for the signed-in organization. */
export interface HarnessCoordinator {
  restart(): Promise<unknown>;
  reconcile(): Promise<unknown>;
}
