/*
 * Gathers what a member can hand to the agent of a task: skills, connectors, models and
 * workspaces. A plain load starts the slow sources together and turns a failed one into an empty
 * list, while models come from what was last loaded. A load that refreshes models asks only for
 * those and lets a failure through. In both cases the member is resolved first and checked again
 * at the end.
 */
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import type { ProductResult } from '../../contracts/product/result.ts';
import type { LocalDataScope } from '../../contracts/cloud/local-data.ts';
import { hiddenFromModelPicker, type ChatModel } from '../../contracts/product-api/chat/catalogue.ts';
import type { TaskAgentResources } from '../../contracts/product-api/library/agent-resources.ts';
import type { LibraryRepository } from '../../repositories/library.ts';
import type { ActiveMember, CloudProductContext } from '../context/context.ts';
import { loadLibraryCatalogue } from './catalogue.ts';

type Freshness = 'cached' | 'refresh';

/**
 * Lists only the fields that are read here, so any catalogue entry with at least these fits.
 */
interface IntegrationEntry {
  readonly id: string;
  readonly name: string;
  readonly description: string;
  readonly serverKey: string;
  readonly faviconUrl?: string | null;
  readonly connection: { readonly status: string };
  readonly tools?: readonly { readonly name: string; readonly risk?: string | undefined }[];
}

/** What the member's policy lets their agents use. */
export interface AgentCatalogue {
  loadCatalog(
    scope: LocalDataScope,
    signal: AbortSignal | undefined,
    freshness: Freshness,
  ): Promise<{ readonly models: readonly ChatModel[] } | null>;
  /** The models as they were last loaded. */
  cachedModelDisplay(scope: LocalDataScope): readonly ChatModel[] | null;
  loadIntegrationCatalog(
    scope: LocalDataScope,
    signal: AbortSignal | undefined,
    freshness: Freshness,
  ): Promise<readonly IntegrationEntry[]>;
  loadDefaultModelId(scope: LocalDataScope): Promise<string | null>;
}

type Workspaces = NonNullable<TaskAgentResources['workspaces']>;

interface AgentResourceOptions {
  readonly context: CloudProductContext;
  readonly library: Pick<LibraryRepository, 'listBranches' | 'loadSkills'>;
  readonly catalogue: AgentCatalogue;
  readonly workspaces: () => Promise<Workspaces>;
}

/** What a member may give the agent of a task. One source that fails leaves the others usable. */
export class CloudTaskAgentResourceService {
  readonly #options: AgentResourceOptions;

  constructor(options: AgentResourceOptions) {
    this.#options = options;
  }

  load({ models }: { readonly models?: 'refresh' } = {}): Promise<ProductResult<TaskAgentResources>> {
    const { context } = this.#options;
    return context.run(async () => {
      const active = await context.active();
      // The two ways exclude each other: a refresh of the models does not bring skills, connectors
      // or workspaces along.
      const resources = await (models === 'refresh' ? this.#refreshModels(active) : this.#resources(active));
      // Comes after the waiting, so that resources gathered for one member are not handed out once
      // another is active.
      await context.assertSameMember(active);
      return resources;
    });
  }

  async loadSkills({ organizationId }: ActiveMember): Promise<TaskAgentResources['skills']> {
    const { library } = this.#options;
    const label = 'Skill catalog';
    const skills = await loadLibraryCatalogue(library, organizationId, {
      componentType: 'skill',
      label,
      offers(branch) {
        // A branch without an organization counts as belonging to the member's own. One of another
        // type or another organization makes the whole catalogue fail, because the answer
        // contradicts the question, while a deleted one is merely left out.
        if (
          branch.componentType === 'skill' &&
          (branch.organizationId ?? organizationId) === organizationId
        ) {
          return branch.deletedAt === null;
        }
        throw new ProductBoundaryError('unavailable', `${label} is inconsistent.`);
      },
      load: (branchIds) => library.loadSkills(organizationId, branchIds),
      // Compares the raw values, so a skill of a branch without an organization must have none
      // either.
      matches: (skill, branch) => skill.organizationId === branch.organizationId,
    });
    // Skills whose content is not ready are dropped silently and do not count as a failure. The
    // token is the slug behind a slash, so the slug 'report' gives '/report'.
    return skills
      .filter(({ detail }) => detail.status === 'ready')
      .map(({ branch, detail }) => ({
        libraryBranchId: branch.id,
        lineageRootId: branch.lineageRootId,
        revision: branch.revision,
        contentHash: branch.contentHash,
        storageObjectPath: detail.storageObjectPath,
        displayName: detail.displayName,
        description: detail.description,
        slug: detail.slug,
        branchKind: branch.branchKind as TaskAgentResources['skills'][number]['branchKind'],
        token: `/${detail.slug}`,
      }));
  }

  async #refreshModels({ scope }: ActiveMember): Promise<TaskAgentResources> {
    const { catalogue } = this.#options;
    const fresh = await catalogue.loadCatalog(scope, undefined, 'refresh');
    // Nothing is put in place of a missing catalogue here, unlike in the plain load, where an
    // empty cache gives an empty list.
    if (!fresh) throw new ProductBoundaryError('unavailable', 'Model catalogue is unavailable.', true);
    const models = shownModels(fresh.models);
    // A default that cannot be loaded costs only the preselection, not the list of models.
    const defaultId = await catalogue.loadDefaultModelId(scope).catch(() => null);
    // The default must be among the models shown. With a and b shown and c as the default, the
    // result is null, so no hidden model is preselected.
    const defaultModelId = models.some(({ id }) => id === defaultId) ? defaultId : null;
    // The empty lists mean that skills and connectors were not asked for, not that the member has
    // none.
    return { skills: [], connectors: [], models, defaultModelId };
  }

  async #resources(active: ActiveMember): Promise<TaskAgentResources> {
    const { catalogue, workspaces } = this.#options;
    const { scope } = active;
    // Waits for all three even if one rejects, where Promise.all would give up the other two. The
    // results keep the order of the calls.
    const [skills, integrations, folders] = await Promise.allSettled([
      this.loadSkills(active),
      catalogue.loadIntegrationCatalog(scope, undefined, 'cached'),
      workspaces(),
    ]);
    // The two flags let a reader tell a failed source from one that is empty. Workspaces have no
    // such flag, so their failure looks like having none.
    return {
      models: shownModels(catalogue.cachedModelDisplay(scope) ?? []),
      workspaces: folders.status === 'fulfilled' ? folders.value : [],
      skills: skills.status === 'fulfilled' ? skills.value : [],
      skillsUnavailable: skills.status === 'rejected',
      connectorsUnavailable: integrations.status === 'rejected',
      connectors: integrations.status === 'fulfilled' ? integrations.value.flatMap(usableConnector) : [],
    };
  }
}

function shownModels(models: readonly ChatModel[]): NonNullable<TaskAgentResources['models']> {
  return models.filter((model) => !hiddenFromModelPicker(model)).map(projectTaskModelDisplay);
}

/** A model as a task names it. */
export function projectTaskModelDisplay({ id, label, providerKey }: ChatModel) {
  // The key is left out entirely when there is no provider, instead of being present as undefined.
  return { id, label, ...(providerKey !== undefined && { providerKey }) };
}

/** Nothing for a connector that the member cannot use now. */
export function usableConnector(entry: IntegrationEntry): TaskAgentResources['connectors'] {
  const { id, name, description, serverKey, connection, faviconUrl } = entry;
  const { status } = connection;
  // Returning a list lets flatMap drop a connector with any other status without a separate
  // filter.
  if (status !== 'available' && status !== 'connected') return [];
  return [
    { id, label: name, description, status, token: `@${serverKey}`, ...(faviconUrl && { faviconUrl }) },
  ];
}
