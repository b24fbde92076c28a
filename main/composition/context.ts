/*
 * Declares the bundle of services that later composition steps take as their argument for what
 * already exists, so each of them can pick out the parts it needs.
 */
import type { RecordDiagnostic } from '../contracts/diagnostics/events.ts';
import type { DesktopOpenCodeRuntime } from '../engine/runtime.ts';
import type { CloudDesktopProductApplication } from '../product/application.ts';
import type { CloudComposition } from './cloud.ts';
import type { createFileServices } from './files.ts';
import type { ProductionApplicationOptions } from './options.ts';
import type { Previews } from './previews.ts';
import type { Voice } from './voice.ts';

/** What stands before the window opens. Everything that loads later is built on it. */
export interface ApplicationContext {
  readonly options: ProductionApplicationOptions;
  readonly cloud: CloudComposition;
  /**
   * Taken from the factory's return type, so a new file service appears here without a second
   * declaration.
   */
  readonly files: ReturnType<typeof createFileServices>;
  readonly previews: Previews;
  readonly product: CloudDesktopProductApplication;
  readonly engine: DesktopOpenCodeRuntime;
  readonly voice: Voice;
  readonly record: RecordDiagnostic;
}
