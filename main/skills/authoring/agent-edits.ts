import path from 'node:path';
import { CloudSupabaseError } from '../../cloud/errors.ts';
import { assertLocalDataScope, type LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { isUuid } from '../../contracts/values/identifiers.ts';
import type { LibraryBranch } from '../../repositories/library.ts';
import { removeTree } from '../../support/remove-tree.ts';
import { KeyedQueue } from '../../support/serial-queue.ts';
import { NATIVE_SKILL_PACKAGE_LIMITS as LIMITS } from '../package/limits.ts';
import { sourceOfFiles, type ValidatedSkillPackage } from '../package/model.ts';
import { materializeSkillPackage } from '../package/write-folder.ts';
import {
  readEditJournal,
  saveEditJournal,
  snapshotChanges,
  type EditJournal,
  type RequestedChanges,
} from './edit-journal.ts';
import type { CloudEditableSkillPackageResolver } from './editable.ts';
import { fail } from './error.ts';
import { mergeSkillFiles } from './merge.ts';
import { editedSource, validPackage } from './packages.ts';
import type { SkillPublisher } from './publisher.ts';
import type { SkillWorkspaces } from './workspaces.ts';

const MAX_PASSES = 3;

type Branch = Pick<LibraryBranch, 'id' | 'revision' | 'contentHash'>;
type MergeResult = NonNullable<EditJournal['result']>;

interface EditOptions {
  readonly editablePackages: CloudEditableSkillPackageResolver;
  readonly publisher: SkillPublisher;
  readonly workspaces: SkillWorkspaces;
}

interface PackageRequest {
  readonly scope: LocalDataScope;
  readonly branch: Branch;
  readonly authorize: () => Promise<unknown>;
}

interface MergeRequest {
  readonly scope: LocalDataScope;
  readonly branchId: string;
  readonly changes: RequestedChanges;
  readonly sourcePaths: readonly string[];
  readonly idempotencyKey: string;
  /** Returns the branch as it is now; rejects when the agent may not edit it. */
  readonly authorize: () => Promise<Branch>;
}

/** Reads and changes Library skills for agents. A journal makes each tool call happen once, also across a crash. */
export class AgentSkillEdits {
  readonly #options: EditOptions;
  readonly #calls = new KeyedQueue();

  constructor(options: EditOptions) {
    this.#options = options;
  }

  /** The copy stays for the agent to read. */
  async exportAuthoringPackage(request: PackageRequest, signal: AbortSignal) {
    const skill = await this.#load(request, signal);
    const workspace = await this.#options.workspaces.create();
    try {
      const directory = path.join(workspace, skill.packageName);
      await materializeSkillPackage({ destination: directory, limits: LIMITS, package: skill, signal });
      await request.authorize();
      return { directory, files: skill.files.map((file) => ({ path: file.path, size: file.size })) };
    } catch (error) {
      await removeTree(workspace).catch(() => undefined);
      throw error;
    }
  }

  async mergeAuthoringPackage(request: MergeRequest, signal: AbortSignal): Promise<MergeResult> {
    const { scope, idempotencyKey } = request;
    assertLocalDataScope(scope);
    if (!isUuid(idempotencyKey)) fail('input_invalid', 'Invalid native mutation identity.');
    const identity = `${scope.organizationId}-${scope.accountId}-${idempotencyKey}`;
    return this.#calls.run(identity, async () => {
      await request.authorize();
      return this.#merge(request, await this.#options.workspaces.journalFolder(identity), signal);
    });
  }

  async #merge(call: MergeRequest, folder: string, signal: AbortSignal): Promise<MergeResult> {
    const { branchId, changes, sourcePaths } = call;
    const request = JSON.stringify({ branchId, changes });
    const save = (next: EditJournal) => saveEditJournal(folder, next);
    let journal =
      (await readEditJournal(folder)) ??
      (await save({ request, files: await snapshotChanges(changes, sourcePaths, signal) }));
    if (journal.request !== request) {
      fail('input_invalid', 'This native call identity was used for different changes.');
    }
    for (let pass = 0; pass < MAX_PASSES && !journal.result; pass += 1) {
      if (!journal.attempt) journal = await save(await this.#prepare(call, journal, signal));
      if (journal.attempt) journal = await save(await this.#publish(call, journal, journal.attempt, signal));
    }
    return (
      journal.result ??
      fail(
        'input_invalid',
        'The Library kept changing during publication. Reread and reconcile the same before/after changes.',
      )
    );
  }

  /** Merges into the Library's present state. Returns the journal with an attempt, with a result, or as it was. */
  async #prepare({ scope, branchId, authorize }: MergeRequest, journal: EditJournal, signal: AbortSignal) {
    const branch = await authorize();
    const { revision, contentHash: hash } = branch;
    const current = await this.#load({ scope, branch, authorize }, signal);
    const files = mergeSkillFiles(current.files, journal.files ?? []);
    if (files) {
      const { packageName } = validPackage(editedSource(current, files));
      return {
        ...journal,
        attempt: { revision, hash, number: journal.nextAttempt ?? 0, packageName, files },
      };
    }
    const now = await authorize();
    if (now.revision !== revision || now.contentHash !== hash) return journal;
    return { request: journal.request, result: { branchId, unchanged: true as const } };
  }

  /** An attempt keeps its keys, so one that is taken up after a crash is the same command to the backend. */
  async #publish(
    { scope, branchId, idempotencyKey, authorize }: MergeRequest,
    { request, files }: EditJournal,
    attempt: NonNullable<EditJournal['attempt']>,
    signal: AbortSignal,
  ): Promise<EditJournal> {
    const publication = {
      scope,
      package: validPackage(sourceOfFiles(attempt.packageName, attempt.files)),
      base: { branchId, expectedBranchRevision: attempt.revision, expectedBranchContentHash: attempt.hash },
      idempotencyKey: `${idempotencyKey}-attempt-${attempt.number}`,
      authorize,
    };
    try {
      return { request, result: await this.#options.publisher.publishPreparedPackage(publication, signal) };
    } catch (error) {
      if (!(error instanceof CloudSupabaseError) || error.code !== 'stale_revision') throw error;
      return { request, files, nextAttempt: attempt.number + 1 };
    }
  }

  async #load(
    { scope, branch, authorize }: PackageRequest,
    signal: AbortSignal,
  ): Promise<ValidatedSkillPackage> {
    await authorize();
    const { source, packageHash } = await this.#options.editablePackages.resolve(
      {
        scope,
        branchId: branch.id,
        expectedBranchRevision: branch.revision,
        expectedBranchContentHash: branch.contentHash,
      },
      signal,
    );
    const skill = validPackage(source);
    if (skill.packageHash !== packageHash)
      fail('publication_invalid', 'The editable package changed during its read.');
    await authorize();
    return skill;
  }
}
