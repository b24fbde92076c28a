import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import type { ProductResult } from '../../contracts/product/result.ts';
import type { PeoplePage } from '../../ipc/product-contract/people/people.ts';
import type {
  OrganizationsRepository,
  PeopleResolution,
  PeopleSearch,
} from '../../repositories/organizations.ts';
import type { ActiveMember, CloudProductContext } from '../context/context.ts';
import { displayPerson } from '../people/display-person.ts';

export type PeopleDirectoryPort = Pick<
  OrganizationsRepository,
  'searchVisiblePeople' | 'resolveVisiblePeople'
>;

/** Finds people for the window's pickers. A page belongs to the member who asked for it. */
export class CloudDirectoryService {
  readonly #context: CloudProductContext;
  readonly #organizations: PeopleDirectoryPort;

  constructor(context: CloudProductContext, organizations: PeopleDirectoryPort) {
    this.#context = context;
    this.#organizations = organizations;
  }

  searchPeople(query: PeopleSearch, signal: AbortSignal): Promise<ProductResult<PeoplePage>> {
    return this.#page(signal, ({ organizationId, userId }) => {
      const cursor = ownCursor(query.cursor, userId);
      return this.#organizations.searchVisiblePeople(organizationId, { ...query, cursor }, signal);
    });
  }

  resolvePeople(query: PeopleResolution, signal: AbortSignal): Promise<ProductResult<PeoplePage>> {
    return this.#page(signal, ({ organizationId }) =>
      this.#organizations.resolveVisiblePeople(organizationId, query, signal),
    );
  }

  #page(
    signal: AbortSignal,
    read: (active: ActiveMember) => ReturnType<PeopleDirectoryPort['searchVisiblePeople']>,
  ): Promise<ProductResult<PeoplePage>> {
    return this.#context.run(async () => {
      const active = await this.#activeMember(signal);
      const { organizationId, userId } = active;
      const { items, nextCursor, policyVersion } = await read(active);
      const after = await this.#activeMember(signal);
      if (after.organizationId !== organizationId || after.userId !== userId) {
        throw new ProductBoundaryError('auth_expired', 'The active account changed.');
      }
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

  async #activeMember(signal: AbortSignal): Promise<ActiveMember> {
    const active = await this.#context.active();
    signal.throwIfAborted();
    return active;
  }
}

function ownCursor(cursor: string | null, userId: string): string | null {
  if (cursor === null) return null;
  if (cursor.startsWith(`${userId}.`)) return cursor.slice(userId.length + 1);
  throw new ProductBoundaryError('invalid_argument', 'The people search belongs to another account.');
}
