/*
 * Assembles what a plan tool needs to run, either for a single call or for a whole turn. Both
 * start from `#surroundings`, which yields the environment and working directory, and both hold a
 * lease on the tool until the caller runs `release`. A turn also opens a tool session, whose
 * shell, roots and prompt sections are merged into the result. Without a session, the agent's own
 * tools are left and the member is asked about them.
 */
import type { HostSystem } from '../../../platform/ports.ts';
import type { PlanCliId } from '../../contracts/ipc/plan-providers.ts';
import { PlanCliUnavailableError } from '../errors.ts';
import { planConfigFolder, type PlanAccount } from '../folders.ts';
import {
  environmentKey,
  environmentValue,
  planCliEnvironment,
  type Environment,
} from '../process/environment.ts';
import { findGitBash } from '../process/git-bash.ts';
import type { PlanAuthorizeRequest } from '../runners/runner.ts';
import { planSystemPrompt } from '../text/system-prompt.ts';
import type { PlanToolSession } from '../tool-host/types.ts';
import type { PlanChat, PreparedCall, PreparedTurn } from '../transport/options.ts';
import { planFilesystem } from './filesystem.ts';

interface LeasableTool {
  /** Refuses unless the tool is ready, and keeps it from being removed while `work` runs. */
  use(signal: AbortSignal, work: (binary: string) => Promise<void>): Promise<void>;
}

export interface PreparerOptions {
  readonly userDataPath: string;
  readonly ambient: Environment;
  readonly loginShell: () => Promise<Environment>;
  readonly tools: Readonly<Record<PlanCliId, LeasableTool>>;
  readonly system: HostSystem;
}

export interface PreparationPorts {
  workingDirectory(sessionId: string): Promise<string>;
  /** True for the chat of an agent task. */
  unattended(sessionId: string): Promise<boolean>;
  /** Null when the product's tools are not available. */
  toolSession(
    chat: { readonly sessionId: string; readonly directory: string },
    signal: AbortSignal,
  ): Promise<PlanToolSession | null>;
  askApproval(
    request: PlanAuthorizeRequest & { readonly sessionId: string },
    signal: AbortSignal,
  ): Promise<{ readonly allowed: boolean }>;
}

interface Preparation extends PlanChat {
  readonly account: PlanAccount;
  readonly ports: PreparationPorts;
  readonly signal: AbortSignal;
}

/** Decides what an outside agent is given: its program, environment, folders, prompt and tools. */
export class PlanPreparer {
  readonly #options: PreparerOptions;

  constructor(options: PreparerOptions) {
    this.#options = options;
  }

  async prepareCall(preparation: Preparation): Promise<PreparedCall> {
    const { environment, workingDirectory } = await this.#surroundings(preparation);
    const filesystem = await planFilesystem({ ...this.#folders(), workingDirectory });
    // Taken last, so no later step can fail and leave the tool held. The lease brings both
    // `binary` and `release` into the result.
    const lease = await leaseTool(this.#options.tools[preparation.cli], preparation.signal);
    return { ...lease, filesystem, environment, workingDirectory };
  }

  async prepareTurn(preparation: Preparation, attachments: readonly string[]): Promise<PreparedTurn> {
    const { sessionId, cli, account, ports, signal } = preparation;
    const { workingDirectory, gitBashPath, environment: base } = await this.#surroundings(preparation);
    // Outside the `try`, since a refused lease leaves nothing to give back. From here on, each
    // failure has to pass through `release`.
    const lease = await leaseTool(this.#options.tools[cli], signal);
    let session: PlanToolSession | null = null;
    // Reads `session` when it runs, so it serves both a failure before the session opened and the
    // regular end of a turn. A session that fails to close must not keep the tool held, hence the
    // swallowed error.
    const release = async () => {
      await session?.close().catch(() => undefined);
      await lease.release();
    };
    try {
      session = await ports.toolSession({ sessionId, directory: workingDirectory }, signal);
      // A chat with a member present can go on without a session, because that member can approve
      // calls. An agent task has nobody to ask, so it stops here.
      if (!session && (await ports.unattended(sessionId))) {
        throw Object.assign(new Error("Ostrel's tools are not ready"), { code: 'tools_unavailable' });
      }
      // Optional: if the sections cannot be had, the turn runs with the plain prompt.
      const sections = await session?.systemPromptSections(signal).catch(() => '');
      // Also optional. On failure the base environment stays as it is and no shell roots are
      // added.
      const shell = await session?.shellEnvironment(environmentValue(base, 'PATH'), signal).catch(() => null);
      const environment = overlayEnvironment(base, shell?.environment ?? {});
      // Claude Code runs its commands through the session whenever there is one, the other tool
      // only if the session confines commands. The prompt is told the outcome further down.
      const commandHost = cli === 'claude-code' || session?.confinesCommands ? session : null;
      // Must follow the overlay, so that hosted commands get the same environment as the agent.
      commandHost?.useShell({ environment, windowsBash: gitBashPath ?? null });
      const { protectedRoots = [], readOnlyRoots = [], scratchRoots = [] } = session?.policyRoots ?? {};
      const filesystem = await planFilesystem({
        ...this.#folders(),
        workingDirectory,
        protectedRoots,
        read: [...readOnlyRoots, ...(shell?.readableRoots ?? []), ...attachments],
        write: [...scratchRoots, ...(shell?.writableRoots ?? [])],
      });
      const { userName } = account;
      const prompt = planSystemPrompt({
        cli,
        userName,
        productTools: session !== null,
        hostsCommands: commandHost !== null,
      });
      return {
        ...(session ? productTools(session) : builtInToolsOnly(sessionId, ports)),
        binary: lease.binary,
        environment,
        filesystem,
        workingDirectory,
        systemPrompt: sections ? `${prompt}\n${sections}` : prompt,
        release,
      };
    } catch (error) {
      // The caller gets no `release` when this throws, so the session and the lease are given back
      // here.
      await release();
      throw error;
    }
  }

  async #surroundings({ sessionId, cli, account, ports }: Preparation) {
    const { userDataPath, system: platform } = this.#options;
    // A login shell that fails is no reason to stop; the ambient variables are used alone.
    const login = await this.#options.loginShell().catch(() => null);
    // Just the path and the shell are taken over, and an empty or missing value leaves the ambient
    // one in place.
    const ambient = overlayEnvironment(this.#options.ambient, {
      ...(login?.['PATH'] && { PATH: login['PATH'] }),
      ...(login?.['SHELL'] && { SHELL: login['SHELL'] }),
    });
    // Searched for with the login shell's path already applied, and just where Claude Code runs on
    // Windows.
    const gitBashPath =
      platform === 'win32' && cli === 'claude-code' ? await findGitBash(ambient) : undefined;
    const configDirectory = planConfigFolder(userDataPath, account.accountId, cli);
    return {
      gitBashPath,
      environment: planCliEnvironment({ id: cli, configDirectory, ambient, gitBashPath, platform }),
      workingDirectory: await ports.workingDirectory(sessionId),
    };
  }

  #folders() {
    const { userDataPath, ambient } = this.#options;
    // Without either variable `home` is undefined, and the deny list has no personal credential
    // paths.
    return { userDataPath, home: ambient['HOME'] ?? ambient['USERPROFILE'] };
  }
}

type TurnTools = Omit<PreparedTurn, keyof PreparedCall | 'systemPrompt'>;

function productTools(session: PlanToolSession): TurnTools {
  return {
    tools: { url: session.url, bearerToken: session.bearerToken },
    authorize: ({ tool: toolName, ...call }, signal) =>
      session.authorizeBuiltInTool({ ...call, toolName }, signal),
    beginTurn: (messageId) => session.beginTurn({ messageId }),
    prepareMessage: (messageId, text, signal) => session.prepareMessage({ messageId, text }, signal),
    toolResults: (listener) => session.onToolResult(listener),
    toolProgress: (listener) => session.onToolProgress(listener),
  };
}

/** No policy judges the agent's own tools then, so the member decides on each call. */
function builtInToolsOnly(sessionId: string, ports: PreparationPorts): TurnTools {
  return {
    tools: null,
    // The chat's id is added here, because the agent's request does not carry it.
    authorize: (request, signal) => ports.askApproval({ ...request, sessionId }, signal),
    beginTurn: () => undefined,
    prepareMessage: async () => undefined,
  };
}

/** Holds the tool until `release`, whatever the signal does after it was handed over. */
function leaseTool(tool: LeasableTool, signal: AbortSignal) {
  return new Promise<{ binary: string; release: () => Promise<void> }>((resolve, reject) => {
    // Stays pending for as long as the tool is held, since `use` keeps the tool while its
    // callback's promise is open.
    const held = Promise.withResolvers<void>();
    // If `use` ends without calling back, the promise is rejected and the caller does not wait
    // forever. After a handover the same rejection has no effect.
    const use: Promise<void> = tool
      .use(signal, (binary) => {
        // Returns `use`, so whoever awaits `release` also waits until the tool has finished its
        // own clean-up. Both outcomes of `use` are handled, so this does not reject.
        resolve({ binary, release: () => (held.resolve(), use) });
        return held.promise;
      })
      .then(() => reject(new PlanCliUnavailableError('Tool released')), reject);
  });
}

/** A variable keeps the spelling that it has, or Windows would get both "Path" and "PATH". */
function overlayEnvironment<Base extends Environment>(
  base: Base,
  overlay: Readonly<Record<string, string>>,
): Base {
  // With "Path" in the base, an overlay of "PATH" set to "/login" gives "Path" set to "/login". A
  // name that the base lacks is added in capitals.
  const entries = Object.entries(overlay).map(([name, value]) => [
    environmentKey(base, name) ?? name.toUpperCase(),
    value,
  ]);
  // The overlay is spread last, so its values win over the base.
  return { ...base, ...Object.fromEntries(entries) };
}
