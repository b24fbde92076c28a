/*
 * Answers each search call with at most one time-limited slice of work on a record that outlives
 * the call. `call` joins a repeated delivery to the run under way; `#answer` loads the record,
 * settles the cases that need no scan, then scans and saves the result with a receipt. What is
 * kept in memory between slices may be lost, as the search goes on from the record. The order of
 * the checks matters: a repeated call must find its receipt before its token is compared with the
 * revision.
 */
import path from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { ToolContext, ToolResult } from '../../contracts/engine/tool.ts';
import { RecentMap } from '../../contracts/values/recent-map.ts';
import { SearchQuerySchema, type SearchCheckpoint, type SearchQuery } from '../../governance/bridge.ts';
import type { AskApproval, OstrelToolPolicy } from '../../governance/policy.ts';
import { deadlineSignal } from '../../support/deadline.ts';
import { sha256 } from '../../support/digest.ts';
import { anySignal } from '../../support/wait.ts';
import type { RequestCapability } from '../bridge/client.ts';
import type { ChatPolicies } from '../policy/chat-policies.ts';
import { parseToolArguments } from '../tools/adapt.ts';
import { DEFAULT_TIMEOUT_MS, newSearchCheckpoint, parseContinuation, StoredSearch } from './checkpoints.ts';
import { searchAnswer } from './output.ts';
import { progressReporter } from './progress.ts';
import type { Ripgrep } from './ripgrep.ts';
import { SearchSlice, type SliceOptions } from './slice.ts';
import type { SearchSlots } from './slots.ts';

const MAX_CALLS = 1024;
const MAX_RECEIPTS = 64;
const MAX_TIMEOUT_MS = 120_000;
const MAX_KEPT_LISTINGS = 8;

type SearchTool = 'glob' | 'grep';

interface SearchArguments {
  readonly pattern?: string | undefined;
  readonly continuation?: string | undefined;
  readonly inspect?: boolean | undefined;
  readonly path?: string | undefined;
  readonly include?: string | undefined;
  readonly timeout_ms?: number | undefined;
}

interface FileSearchOptions {
  readonly directory: string;
  readonly policies: ChatPolicies;
  readonly ask: AskApproval;
  readonly request: RequestCapability | undefined;
  /** Of the tool policy: a search cannot be continued under another one. */
  readonly stamp: string;
  readonly ripgrep: Ripgrep;
  readonly slots: SearchSlots;
  readonly lifetime: AbortSignal;
}

interface Call {
  readonly id: string;
  readonly tool: SearchTool;
  readonly args: SearchArguments;
  readonly context: ToolContext;
  readonly signal: AbortSignal;
}

/** The searches of one folder. Each call does one slice and can be continued, repeated or looked at again. */
export class FileSearches {
  readonly #options: FileSearchOptions;
  /**
   * Holds calls only while they run. A repeat that comes later is answered from the saved receipt.
   */
  readonly #running = new Map<
    string,
    { readonly args: SearchArguments; readonly result: Promise<ToolResult> }
  >();
  readonly #listings = new RecentMap<SliceOptions['memory']>(MAX_KEPT_LISTINGS);

  constructor(options: FileSearchOptions) {
    this.#options = options;
  }

  async call(tool: SearchTool, args: SearchArguments, context: ToolContext): Promise<ToolResult> {
    const { sessionID, messageID, callID } = context;
    if (!callID) throw new Error('Search requires trusted native call identity.');
    // The arguments are not part of the id, so a redelivery with different ones is noticed below.
    // Serializing an array keeps the parts apart: "a", "bc" and "ab", "c" give different ids.
    const id = sha256(JSON.stringify([sessionID, messageID, callID, tool === 'grep']));
    const running = this.#running.get(id);
    if (running && !isDeepStrictEqual(running.args, args)) {
      throw new Error('Search arguments changed during redelivery.');
    }
    if (running) return running.result;
    if (this.#running.size >= MAX_CALLS)
      throw new Error('Search call capacity reached. Start a new runtime.');

    // Aborted when the call is over, so that whatever still waits on the signal, such as a
    // progress report, stops too.
    const ended = new AbortController();
    const signal = anySignal(context.abort, this.#options.lifetime, ended.signal);
    const result = this.#answer({ id, tool, args, context, signal }).finally(() => {
      this.#running.delete(id);
      ended.abort();
    });
    // No `await` lies between the lookup above and this line, so two deliveries cannot both start
    // a scan. The cleanup in `finally` runs later, even if the answer fails at once.
    this.#running.set(id, { args, result });
    return result;
  }

  async #answer(call: Call): Promise<ToolResult> {
    const { id, tool, args, context, signal } = call;
    const { policies, request, ask } = this.#options;
    const { sessionID: sessionId, callID: callId } = context;
    const policy = await policies.of(sessionId);
    if (!request) throw new Error('Private search checkpoints are unavailable. Restart Ostrel.');
    const continued = args.continuation === undefined ? undefined : parseContinuation(args.continuation);
    // A first call gives the record its own id as a name. Continuations take the name from their
    // token, so all slices of a search share one record.
    const operation = continued?.operation ?? id;
    const stored = new StoredSearch(request, sessionId, operation, signal);
    // A first call loads as well, because an earlier delivery of it may already have saved
    // something.
    const checkpoint = await this.#checkpointFor(call, policy, await stored.load());
    // The default revision is read when the answer is built, so after a save the token carries the
    // new one. A receipt passes its own instead.
    const answer = (record: SearchCheckpoint, revision = stored.revision) =>
      searchAnswer(record, `${operation}.${revision}`);

    if (args.inspect) {
      if (!continued) throw new Error('Inspection requires a continuation.');
      const { progress } = checkpoint;
      // A record last saved in the middle of a slice still says "running", though an inspection
      // runs nothing. The change is shown but not saved.
      const stopped = { ...progress, stage: 'stopped', outcome: 'incomplete' } as const;
      return answer({ ...checkpoint, progress: progress.outcome === 'running' ? stopped : progress });
    }
    const receipt = checkpoint.receipts.find((known) => known.call === id);
    if (receipt) {
      const { count, progress, warnings, finished, revision } = receipt;
      // With a count of 40 and 55 rows by now, the first 40 are given back. This holds only as
      // long as later slices add rows at the end and leave earlier ones in place.
      return answer(
        { ...checkpoint, results: checkpoint.results.slice(0, count), progress, warnings, finished },
        revision,
      );
    }
    // Inspections and repeats have returned by now, so a record full of receipts can still be
    // read.
    if (checkpoint.receipts.length >= MAX_RECEIPTS) {
      throw new Error(
        'Search continuation limit reached. Inspect saved results and start a narrower search.',
      );
    }
    // A token for revision 5 is refused once the record stands at 7; otherwise two calls could go
    // on from the same point.
    if (continued && continued.revision !== stored.revision) {
      throw new Error(
        'Search continuation is stale. Inspect with the same continuation and inspect:true to obtain its current revision.',
      );
    }
    if (checkpoint.finished) return answer(checkpoint);
    // A first call was judged before it got here.
    if (continued) await policy.enforce({ sessionId, callId, ask }, tool, checkpoint.query);

    const record = await this.#scan(call, operation, {
      policy,
      checkpoint,
      onProgress: progressReporter(request, context, signal),
      // Saves during the scan ignore the revision they are given; only the last save needs it, for
      // its receipt.
      save: (reached) => stored.save(() => reached),
    });
    const { results, progress, warnings, finished } = record;
    // The receipt keeps the revision that this save is to get, so a repeat offers the same token
    // as the first answer. The save must end before the answer below is built, which reads that
    // revision.
    await stored.save((revision) => ({
      ...record,
      receipts: [
        ...record.receipts,
        { call: id, revision, count: results.length, progress, warnings, finished },
      ],
    }));
    return answer(record);
  }

  async #checkpointFor(call: Call, policy: OstrelToolPolicy, saved: SearchCheckpoint | undefined) {
    const { directory, stamp } = this.#options;
    const { continuation, pattern, path: root, include } = call.args;
    if (continuation !== undefined && !saved) {
      throw new Error('Search continuation expired or is unavailable. Start a new search explicitly.');
    }
    // One given argument is enough to refuse, since `??` yields the first that is not missing.
    if (continuation !== undefined && (pattern ?? root ?? include) !== undefined) {
      throw new Error('Continue the saved query without new pattern/path/include arguments.');
    }
    // A continuation takes the saved query, so the comparison of queries below can only fail for a
    // first call whose record already exists.
    const query = continuation !== undefined && saved ? saved.query : await this.#query(call, policy);
    const checkpoint = saved ?? newSearchCheckpoint(directory, stamp, query);
    const isSame =
      checkpoint.directory === directory &&
      checkpoint.policy === stamp &&
      query.contents === (call.tool === 'grep') &&
      isDeepStrictEqual(checkpoint.query, query);
    if (!isSame) throw new Error('Search scope or query changed. Start a new search.');
    return checkpoint;
  }

  async #query({ tool, args }: Call, policy: OstrelToolPolicy): Promise<SearchQuery> {
    // The policy gets a copy, which leaves the properties of `args` as they came for the
    // comparison in `call`. A missing path ends up as `directory` itself.
    const { path: root = '' } = (await policy.normalizeWorkspaceNavigation(tool, {
      ...args,
    })) as SearchArguments;
    return parseToolArguments(tool, SearchQuerySchema, {
      pattern: args.pattern,
      path: path.resolve(this.#options.directory, root),
      ...(tool === 'grep' && args.include && { include: args.include }),
      contents: tool === 'grep',
    });
  }

  async #scan(
    { args, signal: callSignal }: Call,
    operation: string,
    options: Pick<SliceOptions, 'policy' | 'checkpoint' | 'onProgress' | 'save'>,
  ): Promise<SearchCheckpoint> {
    const { slots, ripgrep } = this.#options;
    // Without a value the slice gets 30 seconds; a request for 300,000 ms is cut to 120,000.
    const timeoutMs = Math.min(args.timeout_ms ?? DEFAULT_TIMEOUT_MS, MAX_TIMEOUT_MS);
    const signal = deadlineSignal(timeoutMs, [callSignal]);
    // The same object goes to the slice and, if the search is unfinished, back into the map for
    // the next call.
    const memory = this.#listings.get(operation) ?? {};
    // Passed as a function, so that no slice is made for a root that `slots` refuses.
    const start = () => new SearchSlice({ ...options, ripgrep, memory, timeoutMs, signal });
    const record = await slots.run(options.checkpoint.query.path, signal, start);
    // Only the call's own signal counts here. Reaching the deadline is a normal result that is
    // saved and can be continued, while an aborted call must not get a receipt.
    callSignal.throwIfAborted();
    if (record.finished) this.#listings.delete(operation);
    else this.#listings.touch(operation, memory);
    return record;
  }
}
