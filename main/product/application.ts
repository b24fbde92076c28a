/*
 * Assembles the services of the product into one object for the window and for the rest of the
 * main process. `createProductServices` builds them together; the window's operations are spread
 * in from `productOperations`, and the members written out here mostly forward to a single
 * service. The main process has duties of its own: it prepares the local data at the start and
 * after each change of session, starts and stops the display checks, and rechecks names and usage
 * from time to time.
 */
import type { HarnessEvent } from '../contracts/harness/events.ts';
import type { AchievementView } from '../contracts/product-api/achievements/achievements.ts';
import type { ProductApplication, ReadMessages } from '../contracts/product-api/application.ts';
import type { Listener } from '../contracts/values/listeners.ts';
import type { ProjectMoveProgress } from '../contracts/product-api/projects/moves.ts';
import type { DeviceSettingsView } from '../contracts/product-api/settings/device-settings.ts';
import type { RuntimeHealth } from '../contracts/product-api/system/runtime-health.ts';
import type { UpdaterView } from '../contracts/product-api/system/updater.ts';
import type { TaskLaunchNotice } from '../contracts/ipc/task-launch-notice.ts';
import type { ProjectCopyNotice } from '../contracts/workspaces/project-copy-notice.ts';
import type { WorkspaceRecoverySnapshot } from '../contracts/workspaces/recovery.ts';
import type { UnlockNotice } from './achievements/service.ts';
import { productOperations } from './facade/operations.ts';
import { createProductServices, type ProductApplicationOptions } from './facade/services.ts';
import { DisplayChecks } from './facade/display-checks.ts';
import { copyNoticeView } from './projects/copy-notices.ts';

export { AchievementSyncScheduler } from './achievements/sync.ts';
export type { ProductApplicationOptions } from './facade/services.ts';

/**
 * Inferred from the factory, so a member added to the object below appears here without a second
 * declaration.
 */
export type CloudDesktopProductApplication = ReturnType<typeof createProductApplication>;

/** The one object behind the product window's requests, and what the rest of the main process asks of it. */
export function createProductApplication(options: ProductApplicationOptions) {
  const services = createProductServices(options);
  const { context, signIn, device, projects, usage, taskExecution, workspaces, achievements } = services;
  // Passed as functions, so building the application asks for neither people nor usage. These two
  // rechecks take other arguments than those in `recheckDisplayData`, so the two paths do not
  // replace each other.
  const displayChecks = new DisplayChecks(options.localData, [
    () => context.people.recheckPeople('placeholders'),
    () => usage.recheck('unavailable'),
  ]);
  // The window's operations come first in the object: a member below with the same name would
  // silently replace one of them.
  const application = {
    ...productOperations(services),
    /** For everybody else who sends commands. */
    productSync: context.sync,
    /** For the task executor, before each launch. */
    dependencies: services.dependencies,
    // `operation` is passed unstarted so that it runs within the command id; its answer comes back
    // with its type intact.
    withCommandId: <Answer>(commandId: string, operation: () => Promise<Answer>) =>
      services.commands.withCommandId(commandId, operation),
    achievementService: achievements,
    // The arrow keeps `achievements` as the receiver; handing out the bare method would lose
    // `this`. The same holds for the other forwarding members.
    subscribeAchievements: (listener: Listener<readonly AchievementView[]>) =>
      achievements.subscribe(listener),
    subscribeAchievementUnlocked: (listener: Listener<UnlockNotice>) =>
      achievements.subscribeUnlocked(listener),
    observeAchievementHarnessEvent: (event: HarnessEvent) => achievements.observe(event),
    // Takes the sending as a function, not as a running promise, so the achievement service is in
    // place before the prompt goes out.
    whileMemberWrites: <Result>(sessionId: string, send: () => Promise<Result>) =>
      achievements.whileMemberWrites(sessionId, send),
    recoverAchievementRuns: (read: ReadMessages, signal: AbortSignal) => achievements.recover(read, signal),
    /** To be called at the start and whenever the session changes. */
    prepareLocalData: () => signIn.prepareLocalData(),
    startDisplayChecks: () => displayChecks.start(),
    stopDisplayChecks: () => displayChecks.stop(),
    /** To be called now and then: names and usage counts change without a trace in the organization's data. */
    recheckDisplayData: async () => {
      // Waits for both and ignores a rejection of either, so names are refreshed even when usage
      // cannot be. The caller does not learn of such a failure.
      await Promise.allSettled([context.people.recheckPeople('directory'), usage.recheck('served')]);
    },
    /** Settles once what the window has handed over of its templates is on the disk. */
    templateDraftsKept: () => services.templates.draftsKept(),
    shareProjectFolder: (projectId: string) => projects.shareProjectFolder(projectId),
    // The parameter type is taken from the service and follows it when the folder's shape changes.
    createFolderProject: (folder: Parameters<typeof projects.createFolderProject>[0]) =>
      projects.createFolderProject(folder),
    projectFileLocation: (projectId: string, path: readonly string[]) =>
      projects.projectFileLocation(projectId, path),
    subscribeProjectMoveProgress: (listener: Listener<ProjectMoveProgress>) =>
      projects.subscribeProjectMoveProgress(listener),
    subscribeTaskLaunchNotices: (listener: Listener<TaskLaunchNotice>) =>
      taskExecution.subscribeTaskLaunchNotices(listener),
    subscribeWorkspaceRecovery: (listener: Listener<WorkspaceRecoverySnapshot>) =>
      workspaces.subscribeRecovery(listener),
    // The source is the option handed in, not one of the services, and each notice is converted to
    // its view form before the listener sees it.
    subscribeProjectCopyNotices: (listener: Listener<ProjectCopyNotice>) =>
      options.projectCopies.subscribe((notice) => listener(copyNoticeView(notice))),
    subscribeRuntime: (listener: Listener<RuntimeHealth>) => device.subscribeRuntime(listener),
    subscribeUpdater: (listener: Listener<UpdaterView>) => device.subscribeUpdater(listener),
    subscribeSettings: (listener: Listener<DeviceSettingsView>) => device.subscribeSettings(listener),
  };
  // `satisfies` checks the object against the window's contract yet keeps the wider type. A return
  // type of `ProductApplication` would hide the additional members from the main process.
  return application satisfies ProductApplication;
}
