import type { LibraryUsageEvent } from '../contracts/agents/library-usage.ts';
import * as branches from './library/branches.ts';
import { browseAdminLibrary } from './library/catalogue.ts';
import * as materialization from './library/materialization.ts';
import * as replacements from './library/replacements.ts';
import * as shares from './library/shares.ts';
import * as skills from './library/skills.ts';
import * as templates from './library/templates.ts';
import { enqueueUsageFacts, type LibraryUsageOutbox } from './library/usage-facts.ts';
import { operationsOver, type RepositoryTransport } from './shared/transport.ts';

export type * from './library/branches.ts';
export type * from './library/materialization.ts';
export type * from './library/replacements.ts';
export type * from './library/shares.ts';
export type * from './library/skills.ts';
export type * from './library/templates.ts';
export type { LibraryUsageOutbox } from './library/usage-facts.ts';
export type * from './mappers/library.ts';

/** The organization's skills and templates, and how members share them. */
export class LibraryRepository {
  readonly #transport: RepositoryTransport;
  readonly #on = operationsOver(() => this.#transport);
  readonly #usageOutbox: LibraryUsageOutbox | null;

  constructor(transport: RepositoryTransport, usageOutbox: LibraryUsageOutbox | null = null) {
    this.#transport = transport;
    this.#usageOutbox = usageOutbox;
  }

  readonly loadBranch = this.#on(branches.loadBranch);
  readonly listBranches = this.#on(branches.listBranches);
  readonly loadBranchCreationTimes = this.#on(branches.loadBranchCreationTimes);
  readonly loadFamilyVersions = this.#on(branches.loadFamilyVersions);
  readonly loadUsageCounts = this.#on(branches.loadUsageCounts);
  readonly setBranchArchived = this.#on(branches.setBranchArchived);
  readonly browseAdminCatalogue = this.#on(browseAdminLibrary);
  readonly receivedDependencySource = this.#on(branches.receivedDependencySource);
  readonly installReceivedDependencies = this.#on(branches.installReceivedDependencies);
  readonly listAchievements = this.#on(branches.listAchievements);
  readonly unlockDesktopAchievement = this.#on(branches.unlockDesktopAchievement);
  readonly listShares = this.#on(shares.listShares);
  readonly loadShareRecipientEmails = this.#on(shares.loadShareRecipientEmails);
  readonly shareBranch = this.#on(shares.shareBranch);
  readonly respondToShare = this.#on(shares.respondToShare);
  readonly revokeShare = this.#on(shares.revokeShare);
  readonly previewWorkflowShares = this.#on(shares.previewWorkflowShares);
  readonly resolveWorkflowShare = this.#on(shares.resolveWorkflowShare);
  readonly loadTaskTemplate = this.#on(templates.loadTaskTemplate);
  readonly loadTaskTemplateByBranch = this.#on(templates.loadTaskTemplateByBranch);
  readonly loadTaskTemplatesByBranches = this.#on(templates.loadTaskTemplatesByBranches);
  readonly loadWorkflowTemplate = this.#on(templates.loadWorkflowTemplate);
  readonly loadWorkflowTemplateByBranch = this.#on(templates.loadWorkflowTemplateByBranch);
  readonly loadWorkflowTemplatesByBranches = this.#on(templates.loadWorkflowTemplatesByBranches);
  readonly resolveDefaultWorkflowTemplateBranch = this.#on(templates.resolveDefaultWorkflowTemplateBranch);
  readonly createTaskTemplate = this.#on(templates.createTaskTemplate);
  readonly createWorkflowTemplate = this.#on(templates.createWorkflowTemplate);
  readonly updateTaskTemplate = this.#on(templates.updateTaskTemplate);
  readonly updateWorkflowTemplate = this.#on(templates.updateWorkflowTemplate);
  readonly saveWorkflowTemplateDraft = this.#on(templates.saveWorkflowTemplateDraft);
  readonly saveTaskAsTemplate = this.#on(templates.saveTaskAsTemplate);
  readonly saveWorkflowAsTemplate = this.#on(templates.saveWorkflowAsTemplate);
  readonly materializeWorkflowTemplate = this.#on(materialization.materializeWorkflowTemplate);
  readonly materializeTaskTemplate = this.#on(materialization.materializeTaskTemplate);
  readonly applyTaskTemplate = this.#on(materialization.applyTaskTemplate);
  readonly loadSkill = this.#on(skills.loadSkill);
  readonly loadSkills = this.#on(skills.loadSkills);
  readonly loadGovernedSkills = this.#on(skills.loadGovernedSkills);
  readonly downloadSkillPackage = this.#on(skills.downloadSkillPackage);
  readonly reserveSkillPackageUpload = this.#on(skills.reserveSkillPackageUpload);
  readonly publishSkillPackage = this.#on(skills.publishSkillPackage);
  readonly forkBranch = this.#on(skills.forkBranch);
  readonly standardizeBranch = this.#on(skills.standardizeBranch);
  readonly listEligibleStandardReplacementSources = this.#on(
    replacements.listEligibleStandardReplacementSources,
  );
  readonly previewStandardReplacement = this.#on(replacements.previewStandardReplacement);
  readonly replaceStandard = this.#on(replacements.replaceStandard);

  enqueueUsageFacts(facts: readonly LibraryUsageEvent[]) {
    return enqueueUsageFacts(this.#usageOutbox, facts);
  }

  enqueueUsageFact(fact: LibraryUsageEvent) {
    return this.enqueueUsageFacts([fact]);
  }
}
