import * as automations from './projects/automations.ts';
import * as commands from './projects/commands.ts';
import * as reads from './projects/reads.ts';
import { loadUpgradeReport } from './projects/upgrade-report.ts';
import { operationsOver, type RepositoryTransport } from './shared/transport.ts';

export type { AutomationRunner, ProjectAutomation } from './projects/automations.ts';
export type * from './projects/commands.ts';
export { projectRoleRefusal } from './projects/role-refusal.ts';

/** Projects with their members, folder, automations and Build list. */
export class ProjectsRepository {
  readonly #transport: RepositoryTransport;
  readonly #on = operationsOver(() => this.#transport);

  constructor(transport: RepositoryTransport) {
    this.#transport = transport;
  }

  readonly createProject = this.#on(commands.createProject);
  readonly moveToNewProject = this.#on(commands.moveToNewProject);
  readonly updateProject = this.#on(commands.updateProject);
  readonly setProjectMember = this.#on(commands.setProjectMember);
  readonly shareProjectFolder = this.#on(commands.shareProjectFolder);
  readonly linkProjectFolder = this.#on(commands.linkProjectFolder);
  readonly setBuildList = this.#on(commands.setBuildList);
  readonly leaveProject = this.#on(commands.leaveProject);
  readonly archiveProject = this.#on(commands.archiveProject);
  readonly explainRoleRefusal = this.#on(reads.explainRoleRefusal);
  readonly loadProject = this.#on(reads.loadProject);
  readonly previewHandover = this.#on(reads.previewHandover);
  readonly previewArchive = this.#on(reads.previewArchive);
  readonly listWorkspaceLinks = this.#on(reads.listWorkspaceLinks);
  readonly listAutomations = this.#on(automations.listAutomations);
  readonly setAutomationRunner = this.#on(automations.setAutomationRunner);
  readonly loadUpgradeReport = this.#on(loadUpgradeReport);
}
