/*
 * Assembles the engine from its store, folder instances, sessions, snapshots and runs, and gives
 * callers one entry point. A call is refused once the engine is stopping; otherwise its input is
 * parsed and its folder resolved before the handler of that name runs. Events go the other way:
 * the parts publish them with a folder, listeners receive them, and session events also go to that
 * folder's plugins. Construction ends by closing answers that were left open in the store, and
 * shutdown goes from the runs to the plugins and processes, and last to the store.
 */
import { homedir } from 'node:os';
import path from 'node:path';
import process from 'node:process';
import { z } from 'zod';
import { ENGINE_CALLS, EngineRefusal } from '../main/contracts/engine/calls.ts';
import type { EngineGlobalEvent } from '../main/contracts/engine/events.ts';
import { ListenerSet } from '../main/contracts/values/listeners.ts';
import { GitSandbox } from '../main/support/snapshots/git-sandbox.ts';
import { execGit, gitEnvironment } from '../main/support/snapshots/git.ts';
import { WorkTreeSnapshots } from '../main/support/snapshots/snapshots.ts';
import { homeTrashFolder, moveToTrash } from '../main/support/trash.ts';
import { settlesWithin } from '../main/support/wait.ts';
import { resolveAgents } from './agents.ts';
import { callHandlers, type CallHandlers } from './calls.ts';
import type { Configuration } from './configuration.ts';
import { Instances } from './instances/instances.ts';
import type { EngineCall } from './instances/plugin-client.ts';
import { logFailure } from './log.ts';
import type { ModelCatalogue } from './models/catalogue.ts';
import { ABORTED } from './models/failures.ts';
import { Interactions } from './permissions/interactions.ts';
import { lastWrittenAt } from './sessions/chat.ts';
import { Reverts } from './sessions/reverts.ts';
import { Sessions, type Publish } from './sessions/sessions.ts';
import { Store } from './sessions/store.ts';
import { ToolOutputs } from './tools/output.ts';
import { Commands } from './tools/processes.ts';
import { Toolbox } from './tools/toolbox.ts';
import { Runs } from './turns/runs.ts';

/** The member's own: XDG_DATA_HOME is the engine's here. */
async function trashFile(file: string): Promise<void> {
  if (process.platform !== 'linux') throw new Error('The Trash is out of reach on this system.');
  await moveToTrash(file, homeTrashFolder(process.env['HOME'] ?? homedir(), {}));
}

const DISPOSE_TIMEOUT_MS = 2_000;

export interface EngineOptions {
  readonly configuration: Configuration;
  readonly catalogue: ModelCatalogue;
  readonly databasePath: string;
  readonly dataFolder: string;
  /** The folder of calls that name none. */
  readonly homeFolder: string;
  readonly webSearch: boolean;
}

/** Puts the engine together. Calls come in through `call`, from the runtime and from plugins alike. */
export class Engine {
  readonly events = new ListenerSet<EngineGlobalEvent>();
  readonly #homeFolder: string;
  readonly #store: Store;
  readonly #instances: Instances;
  readonly #commands = new Commands();
  readonly #runs: Runs;
  readonly #handlers: CallHandlers;
  #isClosing = false;

  constructor({ configuration, catalogue, databasePath, dataFolder, homeFolder, webSearch }: EngineOptions) {
    const store = new Store(databasePath, homeFolder);
    // Class fields are set before the constructor body runs, so `call` is already bound and can be
    // handed on here. The handlers it looks up are assigned further down, so nothing may use it
    // before then.
    const instances = new Instances(configuration, catalogue, this.call);
    const publish: Publish = (directory, payload) => {
      this.events.notify({ directory, payload });
      // A 'message.updated' event stops at the listeners, while a type that starts with 'session.'
      // goes on to the plugins loaded for the folder.
      if (payload.type.startsWith('session.')) instances.notify(directory, payload);
    };
    const interactions = new Interactions(publish);
    const outputs = new ToolOutputs(dataFolder, configuration.tool_output);
    const sessions = new Sessions(store, publish);
    const git = execGit(gitEnvironment(process.env));
    // The first plugin judges the tool calls.
    const gitSandbox = new GitSandbox(() => configuration.plugin[0]?.[1]);
    const snapshots = new WorkTreeSnapshots(path.join(dataFolder, 'snapshots'), git, trashFile, gitSandbox);
    const reverts = new Reverts(sessions, snapshots, store);
    const services = {
      sessions,
      reverts,
      agents: resolveAgents(configuration, dataFolder),
      toolbox: new Toolbox({ outputs, commands: this.#commands, interactions, webSearch }),
      outputs,
      interactions,
      maxImageBase64Bytes: configuration.attachment.image.max_base64_bytes,
    };
    const runs = new Runs({ services, instances, store, publish, defaultModel: configuration.model });
    this.#homeFolder = homeFolder;
    this.#store = store;
    this.#instances = instances;
    this.#runs = runs;
    this.#handlers = callHandlers({ ...services, store, instances, runs });

    // What an earlier process was writing when it ended.
    for (const message of store.openMessages()) {
      const { info } = message;
      // Open messages of other roles stay as they are; what follows needs the `parentID` of an
      // answer.
      if (info.role !== 'assistant') continue;
      const chat = runs.chat(info.sessionID);
      chat.close(info, ABORTED, lastWrittenAt(message));
      // A constructor cannot await, so this goes on while the engine already takes calls. A
      // failure is logged and does not keep the engine from starting.
      reverts
        .recoverStep(chat, info.parentID)
        .catch((error: unknown) => logFailure('end of a lost turn', error));
    }
    outputs.removeOld().catch((error: unknown) => logFailure('removing old tool output', error));
  }

  readonly call: EngineCall = async (name, input, directory) => {
    // Checked once on entry: a call that is already past this line when `close` begins goes on.
    if (this.#isClosing) throw new EngineRefusal('UnavailableError', 'The engine is stopping.');
    const { data, error } = ENGINE_CALLS[name].input.safeParse(input);
    if (error) throw new EngineRefusal('BadRequestError', z.prettifyError(error));
    // TypeScript cannot tie the handler of a generic name to its input type. The cast holds
    // because the schema was looked up under the same name.
    return this.#handlers[name](data as never, this.folder(directory));
  };

  folder(directory: string | undefined): string {
    // Only a missing folder falls back to the home folder. An empty string is not an absolute path
    // and is refused below.
    if (directory === undefined) return this.#homeFolder;
    if (!path.isAbsolute(directory))
      throw new EngineRefusal('BadRequestError', 'The directory must be absolute.');
    return directory;
  }

  async close(): Promise<void> {
    // Set before the first await, so that no new call can start work while the runs are ending.
    this.#isClosing = true;
    await this.#runs.close();
    await settlesWithin(
      Promise.all([this.#instances.disposeAll(), this.#commands.stopAll()]),
      DISPOSE_TIMEOUT_MS,
    );
    // Last, because the steps above may still need the store while they finish.
    this.#store.close();
  }
}
