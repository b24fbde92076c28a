/*
 * Checks what a received item needs and, on request, sets it up on behalf of the active member. A
 * command reads the item's current definition from the library, checks it against the catalogue
 * and workspaces, and installs only when no row needs the member. An installation is followed by a
 * refresh, a second check and a second read of the definition. The definition's hash ties these
 * steps together: a hash that differs from the expected one ends the command with a conflict. No
 * result is kept between calls.
 */
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import type { DiagnosticAttributes } from '../../contracts/diagnostics/events.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import type { CommitReceipt } from '../../contracts/product/result.ts';
import type {
  DependencyCommand,
  DependencyReport,
  DependencyTarget,
} from '../../contracts/work-items/received-dependencies.ts';
import type { LibraryRepository } from '../../repositories/library.ts';
import { sha256 } from '../../support/digest.ts';
import {
  checkDependencies,
  workspaceIdentity,
  type DependencyCatalogue,
  type DependencyCheck,
  type DependencyWorkspaces,
} from './check.ts';
import { parseReceivedDependencySource, type ReceivedDependencySource } from './source.ts';

/**
 * Caps the evidence lines copied for each check, so an error carries at most six of them: three
 * from the final check and three from the one before setup.
 */
const EVIDENCE_ROWS = 3;
/**
 * Translates a target kind into the resource name that the commit receipt uses. The two library
 * kinds are the ones whose names differ.
 */
const RESOURCES = {
  task: 'task',
  workflow: 'workflow',
  library_share: 'share',
  library_branch: 'library',
} as const;

interface Member {
  readonly scope: LocalDataScope;
  readonly userId: string;
  readonly organizationId: string;
}

interface DependencyServiceOptions {
  readonly context: {
    active(): Promise<Member>;
    assertSameMember(member: Member): Promise<unknown>;
    refreshAfterMutation(
      receipt: CommitReceipt,
      targets: { readonly taskIds: string[]; readonly workflowIds: string[] } | undefined,
      options: { readonly awaitStore: boolean },
    ): Promise<void>;
  };
  readonly library: Pick<LibraryRepository, 'receivedDependencySource' | 'installReceivedDependencies'>;
  readonly catalogue: DependencyCatalogue;
  readonly workspaces: DependencyWorkspaces;
}

/** The check that ended a command, and the one before its setup if that ran. */
type Outcome = DependencyCheck & { readonly before?: DependencyCheck };

/**
 * Thrown by ensure when the item is still not ready after its install command, whether setup ran
 * or was held back by a row that needs the member.
 */
export class DependencySetupIncompleteError extends ProductBoundaryError {
  readonly revision: number;
  /** Which rows failed and why; the message names none. */
  readonly diagnosticAttributes: DiagnosticAttributes;

  constructor({ report, evidence, before }: Outcome) {
    super('unavailable', 'Dependencies need attention. Open Check and repair to finish setup.', true);
    // Turns lines into numbered attributes. With the prefix "dependency", four lines give
    // dependency1 to dependency3 and the fourth is dropped. The empty default covers an outcome
    // without an earlier check.
    const numbered = (prefix: string, lines: readonly string[] = []) =>
      Object.fromEntries(lines.slice(0, EVIDENCE_ROWS).map((line, index) => [`${prefix}${index + 1}`, line]));
    this.revision = report.revision;
    // An earlier check exists only if setup ran, so its presence separates a failed verification
    // from a failed first check. The two counts cover the full lists, even where the numbered
    // lines below are cut off.
    this.diagnosticAttributes = {
      dependencyPhase: before ? 'verify' : 'check',
      dependencyChanged: before !== undefined && before.report.hash !== report.hash,
      dependencyRows: report.rows.length,
      dependencyNotReady: evidence.length,
      ...numbered('dependency', evidence),
      ...numbered('dependencyBefore', before?.evidence),
    };
  }
}

/** Checks the folders, connectors and skills that a received item needs, and sets up those that need no member. */
export class ReceivedDependencyService {
  readonly #options: DependencyServiceOptions;

  constructor(options: DependencyServiceOptions) {
    this.#options = options;
  }

  async execute(command: DependencyCommand): Promise<DependencyReport> {
    return (await this.#run(command)).report;
  }

  /** Resolves only when everything is ready. Setting up an offered task also accepts it. */
  async ensure(
    target: DependencyTarget,
    expectedRevision?: number,
    requireRevision = false,
  ): Promise<DependencyReport> {
    const report = await this.execute({ target, action: 'check' });
    // A differing revision matters only while the item is pending, unless the caller insists. With
    // 4 expected and 5 reported, an item that is no longer pending passes by default, but fails
    // when requireRevision is true.
    if (
      expectedRevision !== undefined &&
      (requireRevision || report.pending) &&
      report.revision !== expectedRevision
    ) {
      throw conflict('This task changed. Check it again.');
    }
    // A ready item that is still pending must go on to the install command, because that command
    // is also what accepts it.
    if (report.ready && !report.pending) return report;
    // Passing on the hash just checked makes the command fail with a conflict if the definition
    // changes between the two reads.
    const outcome = await this.#run({ target, action: 'install', expectedHash: report.hash });
    if (!outcome.report.ready) throw new DependencySetupIncompleteError(outcome);
    return outcome.report;
  }

  /**
   * Runs one command from a fresh read of the definition. The result has a before check only if
   * installation took place; otherwise the first check is the final one.
   */
  async #run({ target, action, expectedHash, workspaceId }: DependencyCommand): Promise<Outcome> {
    const member = await this.#options.context.active();
    const source = await this.#source(member, target);
    if (expectedHash !== undefined && expectedHash !== source.hash) {
      throw conflict('This item changed. Check its dependencies again.');
    }
    // The folder is looked up among the item's own tasks by its identity, so a workspace id that
    // belongs to none of them ends in not_found. Resolving comes before the check below, which can
    // then take its effect into account.
    if (action === 'locate') {
      const folder = source.tasks.find(
        ({ workspace }) => workspace && workspaceIdentity(workspace) === workspaceId,
      )?.workspace;
      if (!folder) throw new ProductBoundaryError('not_found', 'This workspace is unavailable.');
      await this.#options.workspaces.resolveDependency(folder, true);
    }
    const before = await this.#check(member, target, source, false);
    // One row with a status other than ready or install holds back the whole installation. With
    // two installable rows and one that needs the member, nothing is installed and the first check
    // is returned.
    const needsMember = before.report.rows.some(({ status }) => status !== 'ready' && status !== 'install');
    if (action !== 'install' || needsMember) return before;

    const installed = await this.#install(member, before);
    // The second check uses the definition that the installation returned, not the one read at the
    // start.
    const after = await this.#check(member, target, installed, true);
    // The definition is read once more because it may change while the second check runs. A
    // mismatch throws, but does not undo the installation.
    if ((await this.#source(member, target)).hash !== installed.hash) {
      throw conflict('This item changed during setup. Check it again.');
    }
    return { ...after, before };
  }

  async #install(member: Member, { report: { target, hash }, choices }: DependencyCheck) {
    const { context, library } = this.#options;
    const { accountId, organizationId } = member.scope;
    const { kind, id } = target;
    // The command key is a digest of the account, target, hash and choices, so repeating the same
    // request gives the same key, and a change to one of them gives another. The order inside the
    // array is part of the key.
    const answer = await library.installReceivedDependencies({
      organizationId,
      kind,
      id,
      expectedHash: hash,
      workspaceChoices: choices,
      commandKey: sha256(JSON.stringify([accountId, target, hash, choices])),
    });
    await context.assertSameMember(member);
    const changed = { taskIds: kind === 'task' ? [id] : [], workflowIds: kind === 'workflow' ? [id] : [] };
    // Library targets name no changed tasks or workflows, while a task or workflow passes its own
    // id. Only a share asks the refresh to wait for the store.
    await context.refreshAfterMutation(
      { resource: RESOURCES[kind], id },
      kind.startsWith('library') ? undefined : changed,
      {
        awaitStore: kind === 'library_share',
      },
    );
    return parseReceivedDependencySource(answer, organizationId, target);
  }

  async #source(member: Member, target: DependencyTarget): Promise<ReceivedDependencySource> {
    const { organizationId } = member.scope;
    const answer = await this.#options.library.receivedDependencySource(
      organizationId,
      target.kind,
      target.id,
    );
    // Awaited before the answer is parsed, so if the member check rejects, an answer fetched for
    // the earlier member is never used.
    await this.#options.context.assertSameMember(member);
    return parseReceivedDependencySource(answer, organizationId, target);
  }

  async #check(
    member: Member,
    target: DependencyTarget,
    source: ReceivedDependencySource,
    afterSetup: boolean,
  ) {
    const { context, catalogue, workspaces } = this.#options;
    const check = await checkDependencies({
      catalogue,
      workspaces,
      scope: member.scope,
      target,
      source,
      afterSetup,
    });
    // The check can take time too, so its result is handed out only once the member has been
    // confirmed again.
    await context.assertSameMember(member);
    return check;
  }
}

function conflict(message: string): ProductBoundaryError {
  return new ProductBoundaryError('conflict', message, true);
}
