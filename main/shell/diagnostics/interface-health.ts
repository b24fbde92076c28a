/*
 * Keeps track of the product window's page and regularly measures the main, renderer and GPU
 * processes. Page events move a single phase, while a timer and power events add samples to a
 * short history. When the renderer goes, that history is copied into the last crash, so the run-up
 * stays available after newer samples have replaced it. Changes, samples and crashes are also
 * passed to the record callback, and snapshot gives the current state. Call start once for the
 * sampling and attach for each new page.
 */
import type { DiagnosticLevel, DiagnosticRequest } from '../../contracts/diagnostics/events.ts';
import type { MetricsPort, Page, PowerPort, ProcessMetric } from '../../../platform/ports.ts';
import { systemClock, timestamp, type Clock } from '../../support/clock.ts';

const COMPONENT = 'interface-health';
const SAMPLE_EVERY_MS = 10_000;
/**
 * At one sample every 10 seconds, 60 of them cover about ten minutes, and less when power events
 * add samples in between.
 */
const KEPT_SAMPLES = 60;

/**
 * Most phases double as the code of the event that #enter records. 'not-created' holds until the
 * first attach, and 'crashed' is set directly because its event has another code and level.
 */
type InterfacePhase =
  | 'not-created'
  | 'loading'
  | 'document-loaded'
  | 'responsive'
  | 'unresponsive'
  | 'crashed'
  | 'closed';

/**
 * Null means that there was no reading: the process was not found or, for the processor share, it
 * was not in the sample before.
 */
interface ResourceSample {
  readonly recordedAt: string;
  readonly mainResidentKiB: number | null;
  readonly rendererResidentKiB: number | null;
  readonly gpuResidentKiB: number | null;
  readonly mainCpuPercent: number | null;
  readonly rendererCpuPercent: number | null;
  readonly gpuCpuPercent: number | null;
}

interface RendererCrash {
  readonly recordedAt: string;
  readonly reason: string;
  readonly exitCode: number;
  readonly samples: readonly ResourceSample[];
}

export interface InterfaceHealthSnapshot {
  readonly phase: InterfacePhase;
  readonly crashDumpsEnabled: boolean;
  readonly samples: readonly ResourceSample[];
  /**
   * Nothing resets this, so it outlives the closing of the page and the attaching of a new one.
   */
  readonly lastCrash: RendererCrash | null;
}

interface InterfaceHealthOptions {
  readonly crashDumpsEnabled: boolean;
  readonly readMetrics: MetricsPort['processes'];
  readonly record: (request: DiagnosticRequest) => void;
  readonly power: Pick<PowerPort, 'on'>;
  readonly now?: Clock;
}

/** Follows the product window's page and what the processes behind it use, so that a hang or a crash can be explained. */
export class InterfaceHealthMonitor {
  readonly #options: InterfaceHealthOptions;
  readonly #now: Clock;
  #phase: InterfacePhase = 'not-created';
  #samples: ResourceSample[] = [];
  #lastCrash: RendererCrash | null = null;
  #page: Page | null = null;
  /**
   * Does nothing until a page is attached, so attach and the stop function can call it at any
   * time.
   */
  #detach: () => void = () => undefined;
  /**
   * The processes of the latest sample, by pid and creation time. Only a process found here gets a
   * processor share in the next sample.
   */
  #known: ReadonlySet<string> = new Set();

  constructor(options: InterfaceHealthOptions) {
    this.#options = options;
    this.#now = options.now ?? systemClock;
  }

  /**
   * Samples at once, then on the timer and on power events. The returned function undoes all of it
   * and also lets go of the page.
   */
  start(): () => void {
    const sample = () => void this.sample();
    const timer = setInterval(sample, SAMPLE_EVERY_MS);
    // The timer alone must not keep the process running.
    timer.unref();
    const removals = (['suspend', 'resume', 'unlock-screen'] as const).map((event) =>
      this.#options.power.on(event, () => {
        // The power event is recorded before its sample, so readings taken around a sleep can be
        // told apart from ordinary ones.
        this.#record('info', event);
        sample();
      }),
    );
    sample();
    return () => {
      clearInterval(timer);
      for (const remove of removals) remove();
      this.#detach();
    };
  }

  /** Follows this page from now on, and the one before no more. */
  attach(page: Page): void {
    // The listeners of the old page go first; otherwise its late events would change the phase of
    // the new one.
    this.#detach();
    this.#page = page;
    this.#phase = 'loading';
    const removals = [
      page.on('load-started', () => this.#enter('loading')),
      page.on('load-finished', () => this.#enter('document-loaded')),
      page.on('unresponsive', () => this.#enter('unresponsive')),
      page.on('responsive', () => this.#enter('responsive')),
      page.on('renderer-gone', ({ reason, exitCode }) => {
        // Phase and crash are stored before the event is recorded, so a snapshot taken while it is
        // being recorded already shows them.
        this.#phase = 'crashed';
        this.#lastCrash = {
          recordedAt: timestamp(this.#now),
          reason,
          exitCode,
          samples: [...this.#samples],
        };
        this.#record('error', 'renderer-gone', { reason, exitCode });
      }),
      page.on('destroyed', () => {
        // Lets go of the page first, so later samples look for no renderer. 'closed' replaces even
        // 'crashed', but the last crash remains.
        this.#detach();
        this.#enter('closed');
      }),
    ];
    this.#detach = () => {
      // Puts the empty function back first, so that a second call does not remove the listeners
      // twice.
      this.#detach = () => undefined;
      this.#page = null;
      for (const remove of removals) remove();
    };
  }

  async sample(): Promise<void> {
    // Held in a local variable because attach or #detach can change the field while the process id
    // is awaited. If the id cannot be had, the sample is still taken, without a renderer.
    const page = this.#page;
    const rendererPid = page && !page.destroyed ? await page.rendererProcessId().catch(() => null) : null;
    const metrics = this.#readMetrics();
    const usage = (metric: ProcessMetric | undefined) => ({
      resident: metric?.workingSetKiB ?? null,
      // The first reading of a process has no earlier one to count from.
      cpu: metric && this.#known.has(identify(metric)) ? metric.cpuPercent : null,
    });
    const main = usage(metrics.find(({ kind }) => kind === 'main'));
    const renderer = usage(metrics.find(({ pid }) => pid === rendererPid));
    const gpu = usage(metrics.find(({ kind }) => kind === 'gpu'));
    const sample: ResourceSample = {
      recordedAt: timestamp(this.#now),
      mainResidentKiB: main.resident,
      rendererResidentKiB: renderer.resident,
      gpuResidentKiB: gpu.resident,
      mainCpuPercent: main.cpu,
      rendererCpuPercent: renderer.cpu,
      gpuCpuPercent: gpu.cpu,
    };
    // Replaced only after the usage was worked out. Done earlier, it would make every process look
    // known at first sight: one first seen at 0 s has a null share there and a real one at 10 s.
    this.#known = new Set(metrics.map(identify));
    this.#samples = [...this.#samples, sample].slice(-KEPT_SAMPLES);
    this.#record('info', 'resource-sample', { ...sample });
  }

  snapshot(): InterfaceHealthSnapshot {
    return {
      phase: this.#phase,
      crashDumpsEnabled: this.#options.crashDumpsEnabled,
      samples: [...this.#samples],
      lastCrash: this.#lastCrash,
    };
  }

  #enter(phase: InterfacePhase): void {
    this.#phase = phase;
    this.#record('info', phase);
  }

  #record(level: DiagnosticLevel, code: string, attributes?: DiagnosticRequest['attributes']): void {
    this.#options.record({ level, component: COMPONENT, code, ...(attributes && { attributes }) });
  }

  #readMetrics(): readonly ProcessMetric[] {
    try {
      return this.#options.readMetrics();
    } catch {
      // Without metrics the sample is still recorded, with null in all its readings. The known
      // processes are then empty too, so the next sample has no processor shares either.
      return [];
    }
  }
}

/**
 * The system can give a pid again to a new process; the creation time keeps the two apart.
 */
function identify({ pid, createdAt }: ProcessMetric): string {
  return `${pid}:${createdAt}`;
}
