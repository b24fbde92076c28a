import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import type { ProductResult } from '../../contracts/product/result.ts';
import { CLOUD_PAGE_LIMIT } from '../../contracts/product/limits.ts';
import { isOpaqueId } from '../../contracts/values/local-data.ts';
import { compareCodeUnits } from '../../contracts/values/text.ts';
import type { NotificationView } from '../../ipc/product-contract/notifications/notifications.ts';
import {
  readMirrorProjects,
  type MirroredProject,
  type MirroredProjectMember,
} from '../../local-data/records.ts';
import type { LibraryRepository, LibraryShare } from '../../repositories/library.ts';
import { sha256 } from '../../support/digest.ts';
import type { ActiveMember, CloudProductContext } from '../context/context.ts';
import { unavailablePerson } from '../people/display-person.ts';
import type { CloudProductReads } from '../reads/product-reads.ts';
import { markRead, readNotificationIds } from './read-state.ts';

/** A membership made with its project is no news, even when nobody recorded who made it. */
const MEMBERSHIP_NEWS_GAP = 60_000;
const MOST_NOTIFICATIONS = 500;

const SHARE_TITLES = {
  skill: 'Skill shared with you',
  task_template: 'Task template shared with you',
  workflow_template: 'Workflow template shared with you',
} as const;

export interface ActivityOptions {
  readonly context: CloudProductContext;
  readonly library: Pick<LibraryRepository, 'listShares'>;
  readonly reads: CloudProductReads;
}

/** What happened to the member while they looked elsewhere. */
export class CloudActivityService {
  readonly #context: CloudProductContext;
  readonly #library: ActivityOptions['library'];
  readonly #reads: CloudProductReads;

  constructor({ context, library, reads }: ActivityOptions) {
    this.#context = context;
    this.#library = library;
    this.#reads = reads;
  }

  listNotifications(): Promise<ProductResult<readonly NotificationView[]>> {
    return this.#context.run(async () => this.#notifications(await this.#context.active()));
  }

  markNotificationsRead(ids: readonly string[]): Promise<ProductResult<null>> {
    return this.#context.run(async () => {
      const active = await this.#context.active();
      const known = new Set((await this.#notifications(active)).map(({ id }) => id));
      if (!ids.every((id) => known.has(id))) {
        throw new ProductBoundaryError('forbidden', 'Notification access is not authorized.');
      }
      markRead(this.#context, active.scope, ids);
      return null;
    });
  }

  async #notifications(active: ActiveMember): Promise<readonly NotificationView[]> {
    const sources = await Promise.all([this.#projectNotifications(active), this.#shareNotifications(active)]);
    const read = readNotificationIds(this.#context, active.scope);
    return sources
      .flat()
      .map((notification) => {
        const id = shownId(notification.id);
        return { ...notification, id, read: read.has(notification.id) || read.has(id) };
      })
      .toSorted((left, right) => compareCodeUnits(right.occurredAt, left.occurredAt))
      .slice(0, MOST_NOTIFICATIONS);
  }

  /** Library items that wait for the member's answer. */
  async #shareNotifications({ organizationId, userId }: ActiveMember): Promise<NotificationView[]> {
    const page = { after: null, limit: CLOUD_PAGE_LIMIT };
    const { items } = await this.#library.listShares(organizationId, userId, 'received', page);
    const now = Date.parse(this.#context.now());
    const shares = items.filter(
      ({ status, expiresAt }) => status === 'pending' && (expiresAt === null || Date.parse(expiresAt) > now),
    );
    const senders = shares.map(({ sharedByUserId }) => sharedByUserId);
    const people = await this.#context.people.loadPeople(organizationId, senders);
    return Promise.all(
      shares.map(async (share) => {
        const person = (people.get(share.sharedByUserId) ?? unavailablePerson(share.sharedByUserId)).name;
        const { title, componentType } = await this.#sharedItem(share);
        return {
          id: `share:${share.id}`,
          kind: 'share',
          title: componentType ? SHARE_TITLES[componentType] : 'Library item shared with you',
          body: `${person} shared ${title}.`,
          occurredAt: share.createdAt,
          read: false,
          route: 'library',
          ...(componentType ? { componentType } : {}),
          sharedItem: { shareId: share.id, person, title, expiresAt: share.expiresAt },
        } as const;
      }),
    );
  }

  /** The item's present name, or the one it was shared under while the member cannot see it. */
  async #sharedItem({ branchId, sharedTitle, sharedComponentType }: LibraryShare) {
    const branch = await this.#reads.libraryBranch(branchId);
    if (!branch) {
      return { title: sharedTitle ?? 'Unavailable library item', componentType: sharedComponentType };
    }
    return { title: (await this.#reads.libraryContent(branch)).title, componentType: branch.componentType };
  }

  async #projectNotifications({ userId, organizationId }: ActiveMember): Promise<NotificationView[]> {
    const { projects, members } = readMirrorProjects(this.#context.readableLocalAccess());
    const news = projects.flatMap((project) => {
      const membership = members.get(project.id)?.find((member) => member.userId === userId);
      return membership && isNews(project, membership) ? [{ project, membership }] : [];
    });
    const adders = news.map(({ membership }) => membership.addedBy).filter((id) => id !== null);
    const people = await this.#context.people.loadPeople(organizationId, adders).catch(() => null);
    return news.map(({ project, membership: { createdAt, role, addedBy } }) => ({
      id: `project:${project.id}:${createdAt}`,
      kind: 'project',
      title: 'Added to a project',
      body: `You were added to ${project.name}.`,
      occurredAt: createdAt,
      read: false,
      route: 'tasks',
      project: {
        id: project.id,
        name: project.name,
        role,
        folder: project.workspace?.label ?? null,
        sharedId: project.workspace?.shared_id ?? null,
        addedBy: (addedBy !== null && people?.get(addedBy)?.name) || null,
      },
    }));
  }
}

function isNews(project: MirroredProject, { userId, addedBy, createdAt }: MirroredProjectMember): boolean {
  if (project.kind !== 'shared') return false;
  if (addedBy !== null) return addedBy !== userId;
  const delay = Date.parse(createdAt) - Date.parse(project.createdAt);
  return project.createdBy !== userId && delay >= MEMBERSHIP_NEWS_GAP;
}

/** The window knows only short identifiers of a fixed form. */
function shownId(id: string): string {
  return isOpaqueId(id) ? id : `notification:${sha256(id)}`;
}
