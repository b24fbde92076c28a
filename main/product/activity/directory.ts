/*
 * Serves the pickers with pages of people from the cloud and of workflows that the member may
 * extend. Searching and resolving people both go through `#page`, which surrounds the cloud read
 * with checks for cancellation and for a change of member, and then puts the user id before the
 * next cursor. `searchPeople` takes that prefix off again when the cursor returns. Workflows go
 * another way: one repository page is filtered here by title and by permission, and its cursor is
 * passed on unchanged.
 */
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import type { ProductResult } from '../../contracts/product/result.ts';
import { includesFolded } from '../../contracts/values/text.ts';
import { canPerformWorkflowAction } from '../../contracts/work-items/permissions.ts';
import type { DirectoryPage, PeoplePage } from '../../contracts/product-api/people/people.ts';
import type { CollaborationRepository } from '../../repositories/collaboration.ts';
import type {
  OrganizationsRepository,
  PeopleResolution,
  PeopleSearch,
} from '../../repositories/organizations.ts';
import type { ActiveMember, CloudProductContext } from '../context/context.ts';
import { displayPerson } from '../people/display-person.ts';
import type { CloudProductReads } from '../reads/product-reads.ts';
import { actorOf } from '../workflows/views.ts';

type PeopleDirectoryPort = Pick<OrganizationsRepository, 'searchVisiblePeople' | 'resolveVisiblePeople'>;

interface DirectoryOptions {
  readonly context: CloudProductContext;
  readonly organizations: PeopleDirectoryPort;
  readonly workflows: Pick<CollaborationRepository, 'listWorkflows'>;
  readonly reads: Pick<CloudProductReads, 'workflowMembership'>;
}

/**
 * `limit` bounds the workflows fetched, not the entries that remain after filtering.
 */
interface DirectoryQuery {
  readonly kind: 'members' | 'share_recipients' | 'workflows';
  readonly search: string;
  readonly cursor: string | null;
  readonly limit: number;
}

/** Finds people and workflows for the window's pickers. A page belongs to the member who asked for it. */
export class CloudDirectoryService {
  readonly #context: CloudProductContext;
  readonly #organizations: PeopleDirectoryPort;
  readonly #workflows: DirectoryOptions['workflows'];
  readonly #reads: DirectoryOptions['reads'];

  constructor({ context, organizations, workflows, reads }: DirectoryOptions) {
    this.#context = context;
    this.#organizations = organizations;
    this.#workflows = workflows;
    this.#reads = reads;
  }

  searchPeople(query: PeopleSearch, signal: AbortSignal): Promise<ProductResult<PeoplePage>> {
    return this.#page(signal, ({ organizationId, userId }) => {
      // Runs before the repository call, so a cursor of another member is refused without a
      // request to the cloud.
      const cursor = ownCursor(query.cursor, userId);
      return this.#organizations.searchVisiblePeople(organizationId, { ...query, cursor }, signal);
    });
  }

  resolvePeople(query: PeopleResolution, signal: AbortSignal): Promise<ProductResult<PeoplePage>> {
    // The query goes on as it came; the cursor of the answer still gets the member's prefix in
    // `#page`.
    return this.#page(signal, ({ organizationId }) =>
      this.#organizations.resolveVisiblePeople(organizationId, query, signal),
    );
  }

  /** The workflows to which the member may add steps. A page may hold none of them and still lead on. */
  listDirectory({ kind, search, cursor, limit }: DirectoryQuery): Promise<ProductResult<DirectoryPage>> {
    return this.#context.run(async () => {
      const active = await this.#context.active();
      const { organizationId, userId } = active;
      // Both kinds of people are refused here; `searchPeople` serves them.
      if (kind !== 'workflows') {
        throw new ProductBoundaryError('incompatible', 'Update the desktop to search visible people.');
      }
      const page = { after: cursor, limit };
      // Filtering follows paging: with a limit of 50 and three matches the caller gets three
      // entries plus the cursor, and has to continue until the cursor is null.
      const { items, nextCursor } = await this.#workflows.listWorkflows(organizationId, 'active', page);
      const found: { id: string; label: string }[] = [];
      for (const workflow of items) {
        // The title is compared first, so a membership is read just for workflows that match the
        // search.
        if (!includesFolded(workflow.title, search)) continue;
        const membership = await this.#reads.workflowMembership(workflow.id, userId);
        if (canPerformWorkflowAction(workflow, actorOf(active, membership), 'update_structure')) {
          found.push({ id: workflow.id, label: workflow.title });
        }
      }
      return { organizationId, userId, items: found, nextCursor };
    });
  }

  #page(
    signal: AbortSignal,
    read: (active: ActiveMember) => ReturnType<PeopleDirectoryPort['searchVisiblePeople']>,
  ): Promise<ProductResult<PeoplePage>> {
    return this.#context.run(async () => {
      const active = await this.#context.active();
      // The request may have been cancelled while the active member was awaited; this saves the
      // cloud read.
      signal.throwIfAborted();
      const { organizationId, userId } = active;
      const { items, nextCursor, policyVersion } = await read(active);
      signal.throwIfAborted();
      // The account or organization can change during the read. Without this check, people visible
      // to the former member would reach the next one.
      await this.#context.assertSameMember(active);
      // For user `u1` the cursor `next` leaves as `u1.next`. A null email is left out as a key
      // instead of being passed on as null.
      return {
        organizationId,
        userId,
        policyVersion,
        nextCursor: nextCursor === null ? null : `${userId}.${nextCursor}`,
        items: items.map(({ userId: id, displayName, email }) => ({
          ...displayPerson(id, displayName),
          ...(email === null ? {} : { email }),
        })),
      };
    });
  }
}

/**
 * With `u1`, `u1.next` becomes `next`, cut at position 3. The dot belongs to the comparison, so
 * `u1` cannot continue a cursor of `u12`. Null asks for the first page and passes through.
 */
function ownCursor(cursor: string | null, userId: string): string | null {
  if (cursor === null) return null;
  if (cursor.startsWith(`${userId}.`)) return cursor.slice(userId.length + 1);
  throw new ProductBoundaryError('invalid_argument', 'The people search belongs to another account.');
}
