import path from 'node:path';
import { ensureEnvironment, isPrepared } from './environment.ts';
import { workspacePythonLayout, type Variables, type WorkspaceLayout } from './layouts.ts';
import { installOfficePackages, linkSharedOffice, pointAtSharedOffice } from './office-packages.ts';
import { REAL_SYSTEM, type EnvironmentPaths, type PythonSystem } from './paths.ts';
import { PythonPreparationError, type Preparations } from './preparations.ts';
import { commandUsesPython } from './python-commands.ts';
import { buildVariables, type Build, type Confine } from './steps.ts';
import { chatLaunchers, launcherFolder, linkWindowsEnvironment } from './windows-launchers.ts';

/** Keeps a command that reaches some other Python from changing it. */
const PYTHON_GUARD = {
  PYTHONHOME: '',
  PYTHONPATH: '',
  PYTHONNOUSERSITE: '1',
  PYTHONDONTWRITEBYTECODE: '1',
  PIP_REQUIRE_VIRTUALENV: 'true',
  PIP_BREAK_SYSTEM_PACKAGES: '0',
  UV_PYTHON_DOWNLOADS: 'never',
};

interface WorkspacePythonOptions {
  readonly directory: string;
  /** The engine's environment, which tells where Python lies. */
  readonly variables: Variables;
  readonly preparations: Preparations;
  /** Resolves when the application has its base ready. */
  readonly prepareAppBase: () => Promise<unknown>;
  readonly system?: PythonSystem;
  readonly confine?: Confine | undefined;
}

/** The Python environment of one chat folder, made when it is first needed. */
export class WorkspacePython {
  readonly #options: WorkspacePythonOptions;

  constructor(options: WorkspacePythonOptions) {
    this.#options = options;
  }

  /** What to add to a shell command's variables. A command that is not known counts as one that needs Python. */
  async shellVariables(command: string | undefined, own: Variables): Promise<Record<string, string>> {
    const layout = await this.#layout();
    if (!layout) return {};
    const { variables, preparations, confine } = this.#options;
    const full = chatVariables(layout, own['PATH'] ?? variables['PATH'] ?? variables['Path']);
    if (command !== undefined && !commandUsesPython(command))
      return (await isPrepared(layout.chat, layout.python)) ? full : PYTHON_GUARD;
    const build = { ...layout, env: { ...variables, ...own, ...full }, confine };
    await preparations.prepare(layout.chat.environment, () => this.#prepareChat(build, layout));
    return full;
  }

  /**
   * The interpreter that has the Office packages and none of the chat's own; undefined without a managed Python. It
   * runs outside the sandbox of commands, and so never comes from a folder that they can change.
   */
  async officeInterpreter(): Promise<string | undefined> {
    const layout = await this.#layout();
    if (!layout) return undefined;
    const { variables } = this.#options;
    const build = { ...layout, env: buildVariables(variables, path.join(layout.state, 'cache')) };
    await this.#prepareBase(build, layout);
    return layout.shared.interpreter;
  }

  #layout() {
    const { directory, variables, system = REAL_SYSTEM } = this.#options;
    return workspacePythonLayout(directory, variables, system);
  }

  async #prepareChat(build: Build, layout: WorkspaceLayout): Promise<void> {
    const { chat, shared, python, portable } = layout;
    if (layout.isLegacy) return ensureLegacy(build, chat);
    await this.#prepareBase(build, layout);
    const isWindows = layout.system === 'win32';
    // The application looks after the launchers of its own base.
    if (isWindows && !layout.usesAppBase) {
      await this.#options.preparations.prepareOnce(launcherFolder(shared), () =>
        chatLaunchers(build, shared).catch(failPreparation),
      );
    }
    await ensureEnvironment(build, chat, {
      create: isWindows ? () => linkWindowsEnvironment(chat, shared, python) : undefined,
      seed: () => linkSharedOffice(build, chat, shared.sitePackages),
      refresh: () => pointAtSharedOffice(chat, shared.sitePackages),
      helper: true,
      withoutPip: true,
      portable,
    });
  }

  #prepareBase(build: Build, { usesAppBase, portable, shared: base }: WorkspaceLayout) {
    const { preparations, prepareAppBase } = this.#options;
    return preparations.prepare(base.environment, async () => {
      const seed = () => installOfficePackages(build, base);
      if (usesAppBase) await prepareAppBase().catch(failPreparation);
      else await ensureEnvironment(build, base, { seed, helper: false, portable });
    });
  }
}

function failPreparation(cause: unknown): never {
  throw PythonPreparationError.of(cause);
}

function ensureLegacy(build: Build, paths: EnvironmentPaths): Promise<void> {
  const seed = () => installOfficePackages(build, paths);
  return ensureEnvironment(build, paths, { seed, helper: true, python3: true });
}

function chatVariables({ chat, state, uvBin }: WorkspaceLayout, searchPath: string | undefined) {
  return {
    ...PYTHON_GUARD,
    // The engine decodes output as UTF-8; a pipe on Windows would carry the ANSI code page.
    PYTHONIOENCODING: 'utf-8',
    PIP_CACHE_DIR: path.join(state, 'cache', 'pip'),
    UV_CACHE_DIR: path.join(state, 'cache', 'uv'),
    UV_TOOL_DIR: path.join(state, 'tools'),
    UV_TOOL_BIN_DIR: path.join(state, 'tool-bin'),
    UV_PYTHON_INSTALL_DIR: path.join(state, 'python-installations'),
    VIRTUAL_ENV: chat.environment,
    UV_PROJECT_ENVIRONMENT: chat.environment,
    UV_PYTHON: chat.interpreter,
    // An empty entry would mean the agent's current folder.
    PATH: [chat.bin, uvBin, searchPath].filter(Boolean).join(path.delimiter),
  };
}
