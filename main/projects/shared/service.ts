/*
 * Carries out shared-workspace operations for the member who is signed in. A call takes the
 * current `Member`, and work that changes links passes through `#enqueue`, one step at a time,
 * with the account checked again as the step starts. A command that needs a folder from the member
 * leaves the queue while the picker is open and then runs its step a second time with the folder.
 * The whole-disk search is likewise awaited outside the queue, and what it found is applied by a
 * queued step.
 */
import { randomUUID } from 'node:crypto';
import type { CloudFolderLocation } from '../../contracts/links/cloud-folder.ts';
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import { ListenerSet, type Listener } from '../../contracts/values/listeners.ts';
import { BoundedSet } from '../../contracts/values/recent-map.ts';
import type { WorkspaceSelection } from '../../contracts/work-items/execution-preferences.ts';
import type { WorkspaceRecoverySnapshot } from '../../contracts/workspaces/recovery.ts';
import type { SharedWorkspaceCommand } from '../../contracts/workspaces/shared-workspace-commands.ts';
import { emptySharedWorkspaceResult } from '../../contracts/workspaces/shared-workspace-results.ts';
import { SerialQueue } from '../../support/serial-queue.ts';
import { isLocalWorkspaceFailure, WorkspaceFileError } from '../markers/failures.ts';
import { discover } from './discovery.ts';
import { FolderNeeded } from './folder-needed.ts';
import * as folders from './folder-commands.ts';
import { invite, listRecipients, resolveInvitation, showInvitation } from './invitations.ts';
import { shareFolder } from './linking.ts';
import { MarkerLookups } from './lookup.ts';
import { Member, signedOut } from './member.ts';
import type { SharedWorkspaceOptions } from './options.ts';
import { folderFailureResult, type Command, type Result } from './results.ts';
import { identityOf, linkedWorkspace, localSelection, resolveDependency } from './selections.ts';
import { checkAccept, checkSend } from './task-commands.ts';
import * as tasks from './task-folders.ts';
import type { WorkspaceTask } from './task-folders.ts';

const MAX_OBSERVED_TASKS = 1000;

/**
 * The three excluded kinds are answered in `execute` before `#run` is reached, so the switch there
 * need not handle them.
 */
type QueuedCommand = Exclude<SharedWorkspaceCommand, Command<'list' | 'recovery_status' | 'retry_recovery'>>;

/** Links the organization's shared folders to this device. Whatever changes its state runs alone, on one queue. */
export class SharedWorkspaceService {
  readonly #options: SharedWorkspaceOptions;
  readonly #queue = new SerialQueue();
  readonly #linkListeners = new ListenerSet<void>();
  readonly #recoveryListeners = new ListenerSet<WorkspaceRecoverySnapshot>();
  readonly #observed = new BoundedSet<string>(MAX_OBSERVED_TASKS);
  /**
   * The callback has no caller to report to, so a failure is dropped here, for instance when the
   * account changed before the step got its turn.
   */
  readonly #lookups: MarkerLookups = new MarkerLookups((member) => {
    this.#enqueue(() => this.#applyLookup(member), member).catch(() => undefined);
  });
  /** A list that has not started yet, and so can answer later requests too. */
  readonly #queuedLists = new WeakMap<Member, Promise<Result>>();
  /**
   * Reused while it is current, so that links, choices and recovery rows held in memory last from
   * one call to the next.
   */
  #latestMember: Member | undefined;

  constructor(options: SharedWorkspaceOptions) {
    this.#options = options;
  }

  /** The listener is called when a folder was linked, or a linked one has moved. */
  subscribeLinks(listener: () => void): () => void {
    return this.#linkListeners.add(listener);
  }

  subscribeRecovery(listener: Listener<WorkspaceRecoverySnapshot>): () => void {
    return this.#recoveryListeners.add(listener);
  }

  /**
   * The member is taken outside the try block, so being signed out rejects the call instead of
   * becoming a result.
   */
  async execute(command: SharedWorkspaceCommand): Promise<Result> {
    const member = this.#member();
    try {
      // Answered from memory, without waiting behind queued commands.
      if (command.kind === 'recovery_status')
        return { ...emptySharedWorkspaceResult('listed'), ...member.recovery.latest };
      // The `await` matters: returning the bare promise would let its rejection get past the catch
      // below.
      if (command.kind === 'list') return await this.#list(member);
      if (command.kind === 'retry_recovery') return await this.#retryRecovery(member, command);
      const step = (folder?: string) => this.#run(member, command, folder);
      return (await this.#withFolder(member, step)) ?? emptySharedWorkspaceResult('cancelled');
    } catch (error) {
      return folderFailureResult(command.kind, error);
    }
  }

  /** Shares a folder of the catalogue, and returns it as a project records it. */
  shareFolder(handle: string): Promise<WorkspaceSelection> {
    return this.#enqueue(async (member) => {
      try {
        // Undefined for a folder that is not linked yet; a linked one keeps its shared id.
        const sharedId = member.state.linkOfHandle(handle)?.marker.workspaceId;
        await shareFolder(member, { folder: await member.folderOf(handle), handle, sharedId });
        return await localSelection(member, handle);
      } catch (error) {
        // Only folder failures get the message below. Others, such as an expired sign-in, keep
        // their own error.
        if (!isLocalWorkspaceFailure(error)) throw error;
        const message = "The folder couldn't be shared. Check that it exists and that you can write to it.";
        throw new ProductBoundaryError('workspace_unavailable', message, true);
      }
    });
  }

  sharedIdentity(handle: string): string | null {
    return this.#member().state.linkOfHandle(handle)?.marker.workspaceId ?? null;
  }

  isLinked(sharedId: string): boolean {
    return this.#member().state.link(sharedId) !== undefined;
  }

  /** The linked folder's handle, whether it can be reached now or not. */
  linkedWorkspaceId(selection: WorkspaceSelection): string | null {
    return this.#member().state.link(identityOf(selection))?.localId ?? null;
  }

  linkedWorkspace(selection: WorkspaceSelection): Promise<WorkspaceSelection | null> {
    return this.#enqueue((member) => linkedWorkspace(member, selection));
  }

  async cloudLocations(sharedId: string): Promise<CloudFolderLocation[]> {
    return this.#member().cloud.locationsOf(sharedId);
  }

  /** Looks up the cloud ids that linked folders still lack. Not queued: it changes nothing on this device. */
  async completeLocations(): Promise<void> {
    await this.#member().cloud.completeLocations();
  }

  async resolveDependency(selection: WorkspaceSelection, locate = false): Promise<WorkspaceSelection> {
    const member = this.#member();
    // The step holds on to this member, so a second run after the picker belongs to the same
    // account as the first.
    const step = (folder?: string) => resolveDependency(member, selection, locate, folder);
    const resolved = await this.#withFolder(member, step);
    if (resolved === null) throw new WorkspaceFileError('missing');
    return resolved;
  }

  resolveTask(task: WorkspaceTask, fallback = false): Promise<WorkspaceSelection | null> {
    return this.#enqueue((member) => tasks.resolveTask(member, task, fallback));
  }

  /** Resolves with fallback, and writes this device's folder into a task that came from another member. */
  async resolveBeforeLaunch(task: WorkspaceTask): Promise<WorkspaceTask> {
    const { scope } = this.#member();
    // This runs before the checks below, so a folder that cannot be resolved fails the call even
    // for a task that would be returned unchanged.
    const workspace = await this.resolveTask(task, true);
    const saved = tasks.savedSelection(task);
    if (!saved || saved.owner_id === scope.accountId || !task.sharingSenderId) return task;
    // The update names the revision the caller passed in, and each call has a new key, so calling
    // again counts as a separate request.
    return this.#options.cloud.updateTask(scope.organizationId, {
      taskId: task.id,
      expectedRevision: task.revision,
      idempotencyKey: randomUUID(),
      patch: { agentConfiguration: tasks.withWorkspace(task, workspace) },
    });
  }

  async acceptanceChoice(task: WorkspaceTask) {
    return tasks.acceptanceChoice(this.#member(), task);
  }

  /** The task with the folder that this device has chosen for it. */
  displayTask<Task extends WorkspaceTask>(task: Task): Task {
    // Reads memory only and returns a copy when there is a choice; the given task is not modified.
    // The comparison with undefined lets a null choice through as a choice.
    const member = this.#member();
    if (!tasks.isOwnTask(member, task) || tasks.savedSelection(task) === null) return task;
    const choice = member.state.shownChoice(tasks.choiceKey(task));
    return choice === undefined ? task : { ...task, agentConfiguration: tasks.withWorkspace(task, choice) };
  }

  /** Finds the folders of shared tasks ahead of their launch, once for each revision. */
  async observeTasks(listed: readonly WorkspaceTask[]): Promise<void> {
    const member = this.#member();
    const { accountId, organizationId } = member.scope;
    // The account is part of the key, so a task seen under one account is looked at again under
    // another. Revision 4 of a task is likewise fresh after revision 3.
    const key = ({ id, revision }: WorkspaceTask) => `${accountId}:${id}:${revision}`;
    const fresh = listed.filter(
      (task) =>
        task.organizationId === organizationId &&
        (task.sharingSenderId || task.sharingRecipientId === accountId) &&
        tasks.agentSelection(task) !== null &&
        !this.#observed.has(key(task)),
    );
    if (fresh.length === 0) return;
    // Marked before the queue is entered, so the same list arriving while this pass still waits
    // finds nothing fresh.
    for (const task of fresh) this.#observed.add(key(task));
    await this.#enqueue(async () => {
      // One discovery serves the whole batch, which is why each task below is resolved with
      // `discovery: false`.
      await discover(member);
      for (const task of fresh) {
        // Tasks owned by others and pending ones still cause the discovery above, but no folder is
        // resolved for them.
        if (task.ownerId !== accountId || task.assignmentStatus === 'pending') continue;
        await tasks.resolveTaskFolder(member, task, { discovery: false });
      }
    }, member);
  }

  /** Ends the whole-disk search for good. Queued commands still settle. */
  stop(): void {
    this.#lookups.stop();
  }

  /** Resolves once no search runs and the queue is empty. */
  async settled(): Promise<void> {
    // The two waits feed each other: a search can end in a queued step, and a queued step can
    // start another search. The loop repeats while one runs, and the last wait takes in work
    // queued meanwhile.
    do {
      await this.#lookups.current?.ended;
      await this.#queue.idle();
    } while (this.#lookups.current?.isRunning);
    await this.#queue.idle();
  }

  /**
   * A new `Member` is made on the first call after an account change, not at the change itself.
   * Work begun earlier keeps its old member and fails its checks.
   */
  #member(): Member {
    if (this.#latestMember?.isCurrent) return this.#latestMember;
    const { access } = this.#options.localData;
    if (access === null) throw signedOut();
    this.#latestMember = new Member(this.#options, access, {
      onLinked: () => this.#linkListeners.notify(),
      onRecovery: (snapshot) => this.#recoveryListeners.notify(snapshot),
    });
    return this.#latestMember;
  }

  /**
   * The member is fixed when the step is queued, not when it runs. If the account changes while
   * the step waits, the assertion stops it before it does anything.
   */
  async #enqueue<Value>(step: (member: Member) => Promise<Value>, caller?: Member): Promise<Value> {
    const member = caller ?? this.#member();
    return this.#queue.run(() => {
      member.assert();
      return step(member);
    });
  }

  /** Null when the member picks no folder. Nothing waits for an open picker but the step itself. */
  async #withFolder<Value>(
    member: Member,
    step: (folder?: string) => Promise<Value | FolderNeeded>,
  ): Promise<Value | null> {
    // The first run gets no folder and either finishes or returns a `FolderNeeded`, whose request
    // is passed to the picker.
    const first = await this.#enqueue(() => step(), member);
    if (!(first instanceof FolderNeeded)) return first;
    const folder = await member.chooseFolder(first.request);
    if (folder === null) return null;
    // The cast holds only if a step that is given a folder does not ask for one again; nothing
    // here would handle a second `FolderNeeded`.
    return this.#enqueue(() => step(folder) as Promise<Value>, member);
  }

  #list(member: Member): Promise<Result> {
    const list =
      this.#queuedLists.get(member) ??
      this.#enqueue(() => {
        // Removed before the listing starts, so a request that comes in during it gets a new list
        // and cannot miss changes made after the start.
        this.#queuedLists.delete(member);
        return folders.list(member, this.#lookups);
      }, member);
    this.#queuedLists.set(member, list);
    return list;
  }

  /** Gives the queue up while the disk is searched. */
  async #retryRecovery(member: Member, command: Command<'retry_recovery'>): Promise<Result> {
    const lookups = this.#lookups;
    const started = await this.#enqueue(async () => {
      // Remembered to tell whether the discovery below started a search. If `current` is still the
      // same object, there is nothing to wait for or apply.
      const before = lookups.current;
      await folders.describeAtRevision(member, command);
      // `applyOnFinish` is off because this method applies the outcome itself further down, before
      // it reads the folder's availability.
      await discover(member, {
        recoveryOnly: true,
        lookup: { lookups, mode: 'restart', applyOnFinish: false },
      });
      return lookups.current === before ? undefined : lookups.current;
    }, member);
    // Other commands may run during this wait, so the next step checks the account and reads the
    // workspace afresh.
    await started?.ended;
    return this.#enqueue(async () => {
      if (started) await this.#applyLookup(member);
      const { id: workspaceHandleId, availability = 'unavailable' } = await member.describe(
        command.workspaceId,
      );
      // The reason is null only for a ready folder. An absent availability counts as "unavailable"
      // through the default above.
      const reason = availability === 'ready' ? null : availability;
      return { ...emptySharedWorkspaceResult(), workspaceHandleId, reason, ...member.recovery.latest };
    }, member);
  }

  /**
   * Shared by the lookup callback and `#retryRecovery`. It takes no queue slot of its own, so both
   * call it from inside a queued step.
   */
  #applyLookup(member: Member) {
    return discover(member, { recoveryOnly: true, lookup: { lookups: this.#lookups, mode: 'apply' } });
  }

  /**
   * Runs inside the queue, and twice for a command that needed a picker. Only the kinds that pass
   * `folder` on can make use of the second run.
   */
  async #run(member: Member, command: QueuedCommand, folder?: string): Promise<Result | FolderNeeded> {
    switch (command.kind) {
      case 'search':
        return folders.search(member, command, this.#lookups, folder);
      case 'create':
        return folders.create(member, command);
      case 'verify_link':
        return folders.verifyLink(member, command);
      case 'add':
        return folders.add(member, command);
      case 'open':
        return folders.open(member, command);
      case 'locate_hint':
      case 'locate_company':
        return folders.locate(member, command, folder);
      case 'propose_company':
        return folders.proposeCompany(member, command);
      case 'recover':
        return folders.recover(member, command, folder);
      case 'permissions':
        await this.#options.openPermissions();
        return emptySharedWorkspaceResult();
      case 'recipients':
        return listRecipients(member, command);
      case 'invite':
        return invite(member, command);
      case 'invitation':
        return showInvitation(member, command, folder);
      case 'resolve_invitation':
        return resolveInvitation(member, command);
      case 'check_send':
        return checkSend(member, command);
      case 'check_accept':
      case 'fallback':
        return checkAccept(member, command, folder);
    }
  }
}
