import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import {
  SKILL_AUTHORING_SCHEMAS,
  type SkillAuthoringRequest,
  type SkillAuthoringResult,
} from '../../governance/bridge.ts';
import type { LibraryBranch, LibraryRepository } from '../../repositories/library.ts';
import { invocationKey } from '../../support/invocation-key.ts';
import type { AgentSkillEdits } from './agent-edits.ts';
import { DesktopSkillPackageServiceError, fail } from './error.ts';
import { SkillFileConflict } from './merge.ts';
import { prepareDirectory } from './packages.ts';
import type { SkillPublisher } from './publisher.ts';

const MAX_DIAGNOSTICS = 30;

interface SkillAuthoringOptions {
  readonly scope: LocalDataScope;
  readonly catalog: {
    readonly effectiveConfiguration: { readonly organizationId: string; readonly userId: string };
    readonly skills: readonly { readonly id: string; readonly name: string }[];
  };
  readonly edits: AgentSkillEdits;
  readonly publisher: SkillPublisher;
  readonly library: Pick<LibraryRepository, 'loadBranch'>;
  /** Rejects when the chat may no longer act. */
  readonly authorize: () => Promise<void>;
  /** True once the local copy shows the change. */
  readonly refresh: () => Promise<boolean>;
  readonly onSaved?: (branchId: string) => Promise<void> | void;
}

type Failure = Extract<SkillAuthoringResult, { ok: false }>;

/** Answers one of the three skill tools. It never throws: the agent must always learn whether anything was saved. */
export async function executeSkillAuthoring(
  options: SkillAuthoringOptions,
  request: SkillAuthoringRequest,
  signal: AbortSignal,
): Promise<SkillAuthoringResult> {
  const call = new AuthoringCall(options, request, signal);
  return call.run().catch((error: unknown) => failureOf(error, call.isPublishing));
}

class AuthoringCall {
  isPublishing = false;
  readonly #options: SkillAuthoringOptions;
  readonly #request: SkillAuthoringRequest;
  readonly #signal: AbortSignal;
  readonly #idempotencyKey: string;

  constructor(options: SkillAuthoringOptions, request: SkillAuthoringRequest, signal: AbortSignal) {
    this.#options = options;
    this.#request = request;
    this.#signal = signal;
    this.#idempotencyKey = invocationKey(request.sessionId, request.callId, request.tool);
  }

  async run(): Promise<SkillAuthoringResult> {
    const { scope, catalog } = this.#options;
    const { organizationId, userId } = catalog.effectiveConfiguration;
    await this.#authorize();
    if (organizationId !== scope.organizationId || userId !== scope.accountId) {
      return failure('permission_denied', 'The skill catalogue belongs to another account or organization.');
    }
    switch (this.#request.tool) {
      case 'ostrel_skills_get':
        return this.#get();
      case 'ostrel_skills_create':
        return this.#create();
      case 'ostrel_skills_update':
        return this.#update();
    }
  }

  async #get(): Promise<SkillAuthoringResult> {
    const { scope, catalog, edits } = this.#options;
    const { id } = SKILL_AUTHORING_SCHEMAS.ostrel_skills_get.parse(this.#request.arguments);
    const [skill, twin] = catalog.skills.filter((known) => `skill:${known.id}` === id);
    if (!skill || twin) {
      return failure(
        'skill_unavailable',
        'Find the skill with search_capabilities and pass its exact skill:<UUID> ID.',
      );
    }
    const branch = await this.#loadSkillBranch(skill.id);
    if (!branch) return failure('skill_unavailable', 'The Library skill is unavailable.');
    const copy = await edits.exportAuthoringPackage(
      { scope, branch, authorize: this.#authorize },
      this.#signal,
    );
    const editable = this.#isOwned(branch);
    return {
      ok: true,
      data: { name: skill.name, branch_id: branch.id, ...copy, editable, running_version_unchanged: true },
    };
  }

  async #create(): Promise<SkillAuthoringResult> {
    const { scope, publisher } = this.#options;
    const { directory } = SKILL_AUTHORING_SCHEMAS.ostrel_skills_create.parse(this.#request.arguments);
    const allowed = new Set(this.#request.sourcePaths);
    if (allowed.size === 0)
      return failure('permission_denied', 'The runtime did not authorize the skill source files.');
    const skill = await prepareDirectory(directory, this.#signal, (place) => {
      if (allowed.has(place)) return;
      fail('input_invalid', 'The skill folder changed after file authorization. Save the folder again.');
    });
    await this.#authorize();
    this.isPublishing = true;
    const { branchId } = await publisher.publishPreparedPackage(
      { scope, package: skill, base: null, idempotencyKey: this.#idempotencyKey, authorize: this.#authorize },
      this.#signal,
    );
    await this.#reportSaved(branchId);
    const { packageName: name, packageHash, manifest } = skill;
    const data = { name, package_hash: packageHash, files: manifest.files, branch_id: branchId };
    return { ok: true, saved: true, data, ...(await this.#refresh('creation')) };
  }

  async #update(): Promise<SkillAuthoringResult> {
    const { scope, edits } = this.#options;
    const { arguments: given, sourcePaths = [] } = this.#request;
    const { branch_id: branchId, files: changes } = SKILL_AUTHORING_SCHEMAS.ostrel_skills_update.parse(given);
    const authorize = async () => {
      await this.#authorize();
      const branch = await this.#loadSkillBranch(branchId);
      if (branch && this.#isOwned(branch)) return branch;
      return fail('input_invalid', 'Only an existing owned personal skill may be edited.');
    };
    await authorize();
    this.isPublishing = true;
    const { unchanged } = await edits.mergeAuthoringPackage(
      { scope, branchId, changes, sourcePaths, idempotencyKey: this.#idempotencyKey, authorize },
      this.#signal,
    );
    if (!unchanged) await this.#reportSaved(branchId);
    const data = { branch_id: branchId, outcome: unchanged ? 'already_applied' : 'updated' };
    return { ok: true, saved: !unchanged, data, ...(await this.#refresh('the mutation')) };
  }

  readonly #authorize = async (): Promise<void> => {
    this.#signal.throwIfAborted();
    await this.#options.authorize();
    this.#signal.throwIfAborted();
  };

  async #loadSkillBranch(branchId: string): Promise<LibraryBranch | null> {
    const { organizationId } = this.#options.scope;
    const branch = await this.#options.library.loadBranch(organizationId, branchId, this.#signal);
    await this.#authorize();
    const isSkill = branch?.componentType === 'skill' && branch.deletedAt === null;
    return isSkill && (branch.organizationId ?? organizationId) === organizationId ? branch : null;
  }

  #isOwned({ organizationId, branchKind, ownerUserId }: LibraryBranch): boolean {
    const { scope } = this.#options;
    return (
      organizationId === scope.organizationId && branchKind === 'personal' && ownerUserId === scope.accountId
    );
  }

  async #reportSaved(branchId: string): Promise<void> {
    try {
      await this.#options.onSaved?.(branchId);
    } catch {
      // The skill is saved all the same.
    }
  }

  async #refresh(deed: string): Promise<{ warnings?: string[] }> {
    if (await this.#options.refresh().catch(() => false)) return {};
    return { warnings: [`The skill was saved. Library refresh is pending; do not repeat ${deed}.`] };
  }
}

function failure(code: string, message: string, more: Partial<Failure['error']> = {}): Failure {
  return { ok: false, error: { code, message, commit_state: 'not_committed', ...more } };
}

function failureOf(error: unknown, wasPublishing: boolean): Failure {
  if (error instanceof SkillFileConflict) {
    const message = 'Concurrent file changes conflict. No files were saved; reconcile the reported paths.';
    return failure('file_conflict', message, { conflicts: error.conflicts });
  }
  if (error instanceof DesktopSkillPackageServiceError) {
    return failure(error.code, error.message, {
      commit_state: wasPublishing && !error.isRefusal ? 'unknown' : 'not_committed',
      diagnostics: error.diagnostics.slice(0, MAX_DIAGNOSTICS),
    });
  }
  if (wasPublishing) {
    const message =
      'Publication could not be confirmed. Inspect the Library before a new mutation; do not repeat creation with a fresh call.';
    return failure('unavailable', message, { commit_state: 'unknown' });
  }
  return failure(
    'unavailable',
    'Skill authoring is unavailable or the folder could not be validated. Check the active session and package, then retry.',
  );
}
