// A stand-in for the agent library: it starts the executable, feeds it the prompts and yields its messages.
import { once } from 'node:events';
import { PassThrough } from 'node:stream';
import { fieldsOf, type PlainRecord } from '../../../main/contracts/values/records.ts';
import { SupervisedProcess } from '../../../main/support/child-process.ts';
import { settlesWithin } from '../../../main/support/wait.ts';
import { RpcPeer } from '../rpc.ts';
import { PermissionSchema, SessionOptionsSchema, UserMessageSchema, type Permission } from './options.ts';

const OUTPUT_DRAIN_MS = 2_000;

type Hook = (input: PlainRecord, id: string, options: { signal: AbortSignal }) => Promise<PlainRecord>;

interface QueryOptions {
  readonly pathToClaudeCodeExecutable: string;
  readonly cwd: string;
  readonly env: NodeJS.ProcessEnv;
  readonly abortController: AbortController;
  readonly stderr?: (chunk: string) => void;
  readonly hooks?: { readonly PreToolUse: readonly { readonly hooks: readonly Hook[] }[] };
  readonly canUseTool: (
    name: string,
    input: PlainRecord,
    options: { signal: AbortSignal; toolUseID: string },
  ) => Promise<unknown>;
}

export async function* query({ prompt, options }: { prompt: AsyncIterable<unknown>; options: QueryOptions }) {
  const {
    pathToClaudeCodeExecutable,
    cwd,
    env,
    abortController,
    stderr,
    hooks: _,
    canUseTool: __,
    ...rest
  } = options;
  // The schema is strict, so the members that only this side uses are taken out first, and an
  // unknown option throws before any process starts.
  const settings = SessionOptionsSchema.parse(rest);
  const agent = await SupervisedProcess.start(pathToClaudeCodeExecutable, ['--session'], {
    cwd,
    env,
    stdin: 'pipe',
  });
  const { child } = agent;
  const closed = once(child, 'close');
  const messages = new PassThrough({ objectMode: true });
  const ended = new AbortController();
  let failure: Error | undefined;
  const end = (error?: Error) => {
    // The first ending wins. Later ones are ignored, so an exit that follows an abort or garbage
    // does not replace the reason.
    if (messages.writableEnded) return;
    failure = error;
    messages.end();
  };
  const abort = () => end(new Error('Claude Code process aborted by user'));

  const peer = new RpcPeer(child.stdout, child.stdin!, {
    handle(method, params) {
      if (method === 'permission') return permit(options, fieldsOf(params), ended.signal);
      return messages.writable && messages.write(params);
    },
    onGarbage() {
      end(new Error('Claude Code printed something that is no message.'));
      child.stdout.destroy();
    },
  });
  // The stream is read even when no stderr callback was given; a full pipe would block the
  // program.
  child.stderr.setEncoding('utf8').on('data', (chunk: string) => stderr?.(chunk));
  void agent.exited.then(async ({ code, signal }) => {
    // The process may exit before its last output has been read. The wait for close is bounded,
    // since a descendant that inherited the pipes can hold them open.
    await settlesWithin(closed, OUTPUT_DRAIN_MS);
    end(code === 0 ? undefined : new Error(`Claude Code process exited with ${signal ?? `code ${code}`}`));
  });
  abortController.signal.addEventListener('abort', abort);
  // A signal that was aborted before the listener was added fires no event.
  if (abortController.signal.aborted) abort();

  async function feed() {
    peer.notify('start', settings);
    for await (const message of prompt) peer.notify('user', UserMessageSchema.parse(message));
    peer.notify('end', {});
  }
  // Not awaited, since answers must flow while prompts are still coming in. A prompt that fails
  // its schema ends the query with that error.
  feed().catch(end);

  try {
    yield* messages;
    // Messages received before the failure are yielded first, then the error is thrown.
    if (failure) throw failure;
  } finally {
    abortController.signal.removeEventListener('abort', abort);
    // This runs as well when the consumer leaves its loop early. It signals the permission
    // questions still open, whose hooks and callback hold this signal.
    ended.abort();
    await agent.stop();
  }
}

/** Asks the hooks and then the callback too, the order in which a client is most likely to ask the member twice. */
async function permit(
  { hooks, canUseTool }: QueryOptions,
  call: PlainRecord,
  signal: AbortSignal,
): Promise<Permission> {
  const [name, id] = [String(call['name']), String(call['id'])];
  let input = fieldsOf(call['input']);
  for (const hook of hooks?.PreToolUse.flatMap((entry) => entry.hooks) ?? []) {
    const event = { hook_event_name: 'PreToolUse', tool_name: name, tool_input: input, tool_use_id: id };
    const output = fieldsOf((await hook(event, id, { signal }))['hookSpecificOutput']);
    // The first denial settles the matter: later hooks and the callback are not asked.
    if (output['permissionDecision'] === 'deny') {
      return PermissionSchema.parse({ behavior: 'deny', message: output['permissionDecisionReason'] });
    }
    // The next hook and the callback see the changed input, and a hook that changes nothing passes
    // it on as it was.
    input = fieldsOf(output['updatedInput'] ?? input);
  }
  return PermissionSchema.parse(await canUseTool(name, input, { signal, toolUseID: id }));
}
