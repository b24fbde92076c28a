/*
 * Turns the state calls of a harness into named requests over one private channel, and parses each
 * answer with the schema of its operation before handing it back. Failures with a counterpart
 * among the harness's own codes are rethrown as harness errors, the rest as a private port error.
 * The clock and the tool names are answered on this side without a request. For the names, the
 * whole tool list is held in one table, which each prompt authorization empties and then loads
 * afresh.
 */
import type { z } from 'zod';
import { OpenCodeHarnessError, type HarnessErrorCode } from '../../contracts/harness/failures.ts';
import type { HarnessStatePorts, OpenCodeHarnessAdapterOptions } from '../../harness/ports.ts';
import { timestamp } from '../../support/clock.ts';
import type { PrivateInvoker } from './invoker.ts';
import {
  PRIVATE_OPERATIONS,
  privateChannel,
  PrivateResultSchema,
  type PrivateFailureCode,
  type PrivateOperations,
} from './operations.ts';
import type { ExecutionFinishedEvent } from './options.ts';
import { ToolTable } from './tool-entries.ts';

/** A failure that means nothing to the harness, which then reports itself unavailable. */
class PrivateHarnessPortError extends Error {
  override readonly name = 'PrivateHarnessPortError';
  /**
   * The code the other end reported, or `invalid-response` when no usable result came back.
   */
  readonly code: PrivateFailureCode | 'invalid-response';

  constructor(code: PrivateHarnessPortError['code'], options?: ErrorOptions) {
    super('A private harness application port failed.', options);
    this.code = code;
  }
}

/**
 * A code that is absent here reaches the harness as a `PrivateHarnessPortError`, so a new private
 * code needs a row if the harness must tell it apart.
 */
const HARNESS_CODES: ReadonlyMap<PrivateFailureCode, HarnessErrorCode> = new Map([
  ['conflict', 'conflict'],
  ['connector-not-ready', 'connector_not_ready'],
  ['model-not-ready', 'model_not_ready'],
  ['skill-not-ready', 'skill_not_ready'],
  ['not-found', 'not_found'],
  ['not-authorized', 'permission_denied'],
  ['runtime-rotated', 'runtime_rotated'],
]);

type BindingProposal = Parameters<OpenCodeHarnessAdapterOptions['recoverBinding']>[0];
type AnswerOf<Name extends keyof PrivateOperations> = z.output<PrivateOperations[Name]['answer']>;

/** The calling end of the private operations, in the shape that a harness takes. */
export function createPrivateHarnessApplicationPorts(invoke: PrivateInvoker) {
  // The fields of `request` are spread after `schemaVersion`, so a request that carries its own
  // version keeps it.
  async function call<Name extends keyof PrivateOperations>(
    name: Name,
    request: object,
  ): Promise<AnswerOf<Name>> {
    // Declared outside the `try` because the mapped error is thrown after it; thrown inside, it
    // would be caught and turned into `invalid-response`.
    let code: PrivateFailureCode;
    try {
      const result = PrivateResultSchema.parse(
        await invoke(privateChannel(name), { schemaVersion: 1, ...request }),
      );
      if (result.ok) return PRIVATE_OPERATIONS[name].answer.parse(result.value) as AnswerOf<Name>;
      code = result.error.code;
    } catch (cause) {
      // A rejected call, a malformed envelope and an answer that breaks its schema all end here,
      // with the first error kept as the cause.
      throw new PrivateHarnessPortError('invalid-response', { cause });
    }
    const known = HARNESS_CODES.get(code);
    throw known ? new OpenCodeHarnessError(known) : new PrivateHarnessPortError(code);
  }
  // Drops the answer but still waits for it, so a failed save or delete rejects for the caller.
  const tell = async (name: keyof PrivateOperations, request: object) => {
    await call(name, request);
  };

  // Empty until the first load, so a lookup before then finds nothing.
  let tools = new ToolTable();
  const loadTools = async (organizationId: string) => {
    // The table is swapped only once the answer has come; when the call fails, the one in place
    // stays.
    tools = new ToolTable(await call('tool-list', { organizationId }));
  };

  const state: HarnessStatePorts = {
    bindings: {
      get: (sessionId) => call('binding-get', { sessionId }),
      list: (filter) => call('binding-list', filter),
      save: (binding) => tell('binding-save', { binding }),
      delete: (sessionId) => tell('binding-delete', { sessionId }),
    },
    workspaceStore: {
      list: (request) => call('workspace-list', request),
      save: (request) => call('workspace-save', request),
      setLifecycle: (request) => call('workspace-lifecycle', request),
      setPinned: (request) => call('workspace-pinned', request),
      reorder: (request) => call('workspace-reorder', request),
    },
    workspaceResolver: { resolve: (input) => call('workspace-resolve', input) },
    workspaceReferences: {
      search: (request) => call('workspace-reference-search', request),
      resolve: (input) => call('workspace-reference-resolve', input),
    },
    promptSnapshots: {
      get: (input) => call('prompt-snapshot-get', input),
      save: (snapshot) => tell('prompt-snapshot-save', { snapshot }),
      deleteSession: (input) => tell('prompt-snapshot-delete-session', input),
    },
    attachments: {
      resolveInput: (input) => call('attachment-input-resolve', input),
      resolveMessageFile: (input) => call('attachment-output-resolve', input),
    },
    clock: { now: () => timestamp() },
    promptPolicy: {
      async authorize(input) {
        // Emptied first, so that a refused prompt leaves no names from an earlier list behind.
        tools = new ToolTable();
        const authorization = await call('prompt-authorize', input);
        // Awaited before the authorization is returned, so lookups made after that use the new
        // list.
        await loadTools(input.organizationId);
        return authorization;
      },
    },
    tools: { findByOpenCodeName: (name) => tools.find(name) },
  };
  return {
    state,
    /** Names the tools of runs that go on without a new prompt. */
    prepare: loadTools,
    // The generation is spread last and wins over one in the proposal.
    recoverNativeBinding: (proposal: BindingProposal, generation: number) =>
      call('binding-recover', { ...proposal, generation }),
    reportExecutionFinished: (event: ExecutionFinishedEvent, generation: number) =>
      tell('execution-finished-report', { event, generation }),
  };
}
