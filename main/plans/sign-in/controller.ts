/*
 * Keeps the sign-in state of one tool for the member who is signed in now, as a snapshot whose
 * revision grows with each change. Public calls go through #current, which replaces the binding
 * when the configuration folder has changed. Asynchronous work holds on to the binding it began
 * with, and #publish drops what comes from an older one. A sign-in turns the tool's output into
 * patches while it runs; if it ends without a failure, the tool is asked for its status, and that
 * answer becomes the snapshot.
 */
import type { Writable } from 'node:stream';
import type { PlanAuthSnapshot } from '../../contracts/ipc/plan-view.ts';
import { deadlineSignal, type Scheduler } from '../../support/deadline.ts';
import { PendingOperations } from '../../support/pending-operations.ts';
import { PlanCliUnavailableError } from '../errors.ts';
import { runAuthCommand, type AuthCommand, type AuthTool } from './commands.ts';
import {
  failed,
  NO_GUIDE,
  readLoginLine,
  readStatus,
  SIGNED_OUT,
  signInFailure,
  type AuthFailure,
  type AuthPatch,
} from './output.ts';

export const LOGIN_DEADLINE_MS = 15 * 60_000;
/**
 * Also the limit for a sign-out, which goes through #run as well.
 */
export const STATUS_DEADLINE_MS = 30_000;
/**
 * Stands until the first read of a binding has answered.
 */
const UNKNOWN = { ...SIGNED_OUT, state: 'unknown' } as const;

interface PlanAuthControllerOptions extends AuthTool {
  /** Of whoever is signed in to Ostrel now. */
  readonly configDirectory: () => string | null;
  readonly openExternal: (address: string) => Promise<void>;
  readonly onChange: () => void;
  readonly signal: AbortSignal;
  readonly scheduler?: Scheduler | undefined;
}

interface SignIn {
  readonly controller: AbortController;
  /**
   * Null until the tool runs. #waiting refuses a code or a page request before that.
   */
  input: Writable | null;
  prompted: boolean;
  /**
   * The code field needs both this and `prompted`, which may become true in either order.
   */
  codeChosen: boolean;
}

/** One member's time at this computer. What it started may end later, and then tells the next member nothing. */
interface Binding {
  readonly folder: string | null;
  signIn: SignIn | null;
  /**
   * The latest read only. An earlier one finds out that it was replaced by comparing itself with
   * this.
   */
  read: Promise<void> | null;
}

/** Signs one tool in and out by its own commands. The tool keeps the credentials; this never reads them. */
export class PlanAuthController {
  readonly #options: PlanAuthControllerOptions;
  /**
   * Holds sign-in attempts, status reads and sign-outs until they settle, so that stop can wait
   * for them.
   */
  readonly #commands = new PendingOperations();
  #binding: Binding;
  #snapshot: PlanAuthSnapshot;

  constructor(options: PlanAuthControllerOptions) {
    this.#options = options;
    this.#binding = { folder: options.configDirectory(), signIn: null, read: null };
    this.#snapshot = { revision: 0, id: options.id, ...UNKNOWN };
  }

  /** Always of the member who is signed in now. */
  snapshot(): PlanAuthSnapshot {
    this.#current();
    return this.#snapshot;
  }

  /** Asks the tool, unless a sign-in is running. Callers share a read in flight. */
  async status(): Promise<void> {
    const binding = this.#current();
    if (!binding.signIn) await (binding.read ?? this.#read(binding));
  }

  /** Resolves as soon as the tool runs, or when it could not be started. */
  async signIn({ device = false } = {}): Promise<void> {
    const binding = this.#current();
    if (binding.signIn) return;
    if (binding.folder === null) return this.#publish(binding, failed('no-account'));
    const signIn: SignIn = {
      controller: new AbortController(),
      input: null,
      prompted: false,
      codeChosen: false,
    };
    // Set before anything is awaited, so a second call returns early and status starts no read
    // meanwhile.
    binding.signIn = signIn;
    this.#publish(binding, { state: 'signing-in', failure: 'none', ...NO_GUIDE });
    const started = Promise.withResolvers<void>();
    const attempt = this.#attempt(binding, binding.folder, signIn, device, started.resolve).then(
      async (failure) => {
        // Must come before the read below, because #read publishes nothing while a sign-in is set.
        binding.signIn = null;
        if (failure === 'none') await this.#read(binding);
        else this.#publish(binding, failed(failure));
      },
    );
    // A tool that cannot be started never calls `started`; the end of the attempt then settles the
    // race.
    await Promise.race([started.promise, this.#commands.track(attempt)]);
  }

  async submitCode(code: string): Promise<void> {
    const { input } = this.#waiting('claude-code');
    if (!input?.writable) throw new Error('The sign-in has ended');
    // Resolves when the line is written, not when the tool has accepted the code. The tool's
    // answer shows in the snapshot later.
    await new Promise<void>((resolve, reject) => {
      input.write(`${code}\n`, (error) => (error ? reject(error) : resolve()));
    });
  }

  /** Opens the page that ends on a code for the member to paste. */
  async useCode(): Promise<void> {
    const binding = this.#current();
    const signIn = this.#waiting('claude-code');
    // Goes first: if the page cannot be opened, the choice is not recorded and no code field
    // appears.
    await this.#openPage();
    signIn.codeChosen = true;
    this.#offerCodeField(binding, signIn);
  }

  async openSignInPage(): Promise<void> {
    this.#waiting('codex');
    await this.#openPage();
  }

  cancel(): void {
    // The attempt then ends with "none", so a status read follows instead of an error.
    this.#current().signIn?.controller.abort();
  }

  /** Cancels, and resolves when no sign-in or status read holds the tool any more. */
  async stop(): Promise<void> {
    this.cancel();
    await this.#commands.drain();
  }

  async signOut(): Promise<void> {
    // Taken before the wait, so the sign-out applies to the folder it was asked for even if the
    // member changes meanwhile.
    const binding = this.#current();
    // A sign-in that still ran could undo the sign-out.
    await this.stop();
    if (binding.folder === null) return;
    await this.#commands.track(this.#run('sign-out', binding.folder));
    await this.#read(binding);
  }

  #current(): Binding {
    const folder = this.#options.configDirectory();
    if (folder !== this.#binding.folder) {
      this.#binding.signIn?.controller.abort();
      // Replaced before publishing, since #publish calls #current again and would otherwise find
      // the same difference without end.
      this.#binding = { folder, signIn: null, read: null };
      this.#publish(this.#binding, UNKNOWN);
    }
    return this.#binding;
  }

  #publish(binding: Binding, patch: AuthPatch): void {
    if (binding !== this.#current()) return;
    // The revision also carries on across a change of member: it is never reset to 0.
    this.#snapshot = { ...this.#snapshot, ...patch, revision: this.#snapshot.revision + 1 };
    this.#options.onChange();
  }

  /** Takes the place of a read in flight, whose answer may be out of date. */
  #read(binding: Binding): Promise<void> {
    const read: Promise<void> = this.#askStatus(binding).then((patch) => {
      // If read B replaces read A, A's answer is dropped and A waits for B, so those who awaited A
      // also see the newer state. When B is already done, the field is null and there is nothing
      // to wait for.
      if (binding.read !== read) return binding.read ?? undefined;
      binding.read = null;
      // A sign-in that began during the read keeps its own state in the snapshot.
      return binding.signIn ? undefined : this.#publish(binding, patch);
    });
    binding.read = read;
    return this.#commands.track(read);
  }

  async #askStatus(binding: Binding): Promise<AuthPatch> {
    // No process is started for a binding without a folder or one that was replaced. In the second
    // case #publish discards this answer anyway.
    if (binding.folder === null || binding !== this.#current()) return SIGNED_OUT;
    try {
      return readStatus(this.#options.id, await this.#run('status', binding.folder));
    } catch (error) {
      return error instanceof PlanCliUnavailableError
        ? { ...SIGNED_OUT, failure: 'tool-missing' }
        : failed('failed');
    }
  }

  #run(command: AuthCommand, folder: string) {
    const { signal, scheduler } = this.#options;
    const finished = new AbortController();
    const deadline = deadlineSignal(STATUS_DEADLINE_MS, [signal, finished.signal], scheduler);
    return runAuthCommand(this.#options, command, folder, deadline).finally(() => finished.abort());
  }

  /** "none" also for a cancelled attempt: what the folder holds then is for the tool to say. */
  async #attempt(
    binding: Binding,
    folder: string,
    signIn: SignIn,
    device: boolean,
    onStarted: () => void,
  ): Promise<AuthFailure> {
    const { id, signal, scheduler } = this.#options;
    // Kept apart from the deadline so that the catch below can tell a cancellation from time
    // running out.
    const cancellations = [signIn.controller.signal, signal];
    const deadline = deadlineSignal(LOGIN_DEADLINE_MS, cancellations, scheduler);
    try {
      const result = await runAuthCommand(
        this.#options,
        device ? 'sign-in-device' : 'sign-in',
        folder,
        deadline,
        {
          started(input) {
            signIn.input = input;
            onStarted();
          },
          heard: (line, isWhole) => {
            // Output can still arrive after a change of member or an abort; it must not touch the
            // snapshot.
            if (binding !== this.#current() || deadline.aborted) return;
            const { address, deviceCode, promptsForCode } = readLoginLine(id, line);
            // An unfinished line could hold only the front of an address. The first accepted
            // address stays for the whole attempt, since NO_GUIDE cleared the field at its start.
            if (isWhole && address && this.#snapshot.authorizationUrl === null) {
              this.#publish(binding, { authorizationUrl: address });
              if (device) this.#openPage().catch(() => undefined);
            }
            if (isWhole && deviceCode && this.#snapshot.deviceCode === null)
              this.#publish(binding, { deviceCode });
            // Unfinished lines count here, because a prompt waits without a line end. Once true,
            // it stays true for this attempt.
            signIn.prompted ||= promptsForCode;
            this.#offerCodeField(binding, signIn);
          },
        },
      );
      return signInFailure(id, result);
    } catch (error) {
      if (error instanceof PlanCliUnavailableError) return 'tool-missing';
      // Tested before the deadline, which a cancellation aborts too; in the other order a
      // cancelled attempt would be reported as a timeout.
      if (cancellations.some(({ aborted }) => aborted)) return 'none';
      return deadline.aborted ? 'timeout' : 'failed';
    } finally {
      // Ends the deadline's timer.
      signIn.controller.abort();
    }
  }

  #offerCodeField(binding: Binding, signIn: SignIn): void {
    // The last condition keeps later lines of output from publishing the same patch again.
    if (binding.signIn === signIn && signIn.prompted && signIn.codeChosen && !this.#snapshot.acceptsCode) {
      this.#publish(binding, { acceptsCode: true });
    }
  }

  #waiting(id: AuthTool['id']): SignIn {
    const { signIn } = this.#current();
    // Also throws while the tool is still starting, when a sign-in exists but has no input yet.
    if (!signIn?.input || id !== this.#options.id) throw new Error('No sign-in is waiting');
    return signIn;
  }

  async #openPage(): Promise<void> {
    const { authorizationUrl } = this.#snapshot;
    if (authorizationUrl === null) throw new Error('No sign-in is waiting');
    await this.#options.openExternal(authorizationUrl);
  }
}
