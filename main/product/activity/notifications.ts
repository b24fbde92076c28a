/*
 * Derives the member's notifications afresh on each request from two sources: project memberships
 * in the local mirror and pending shares from the cloud. `#notifications` merges both, gives each
 * entry an id fit for the window, adds the read state kept on this device, sorts the newest first
 * and cuts the list. Marking as read builds the same list again and accepts just the ids in it.
 * Apart from the ids of read entries, nothing about notifications is stored here, so an entry
 * disappears as soon as its source no longer yields it.
 */
import { ProductBoundaryError } from '../../contracts/product/boundary-error.ts';
import type { ProductResult } from '../../contracts/product/result.ts';
import { CLOUD_PAGE_LIMIT } from '../../contracts/product/limits.ts';
import { isOpaqueId } from '../../contracts/cloud/local-data.ts';
import { compareCodeUnits } from '../../contracts/values/text.ts';
import type { NotificationView } from '../../contracts/product-api/notifications/notifications.ts';
import {
  listMirrorProjects,
  type MirroredProject,
  type MirroredProjectMember,
} from '../../local-data/records.ts';
import type { LibraryRepository } from '../../repositories/library.ts';
import { sha256 } from '../../support/digest.ts';
import type { ActiveMember, CloudProductContext } from '../context/context.ts';
import type { CloudLibraryViewMapper } from '../library/views.ts';
import { markRead, readNotificationIds } from './read-state.ts';

/** A membership made with its project is no news, even when nobody recorded who made it. */
const MEMBERSHIP_NEWS_GAP = 60_000;
/**
 * Applied after sorting, so the oldest fall off. An id beyond the cut is then unknown to
 * `markNotificationsRead` as well.
 */
const MAX_NOTIFICATIONS = 500;

const SHARE_TITLES = {
  skill: 'Skill shared with you',
  task_template: 'Task template shared with you',
  workflow_template: 'Workflow template shared with you',
} as const;

interface ActivityOptions {
  readonly context: CloudProductContext;
  readonly library: Pick<LibraryRepository, 'listShares'>;
  readonly views: Pick<CloudLibraryViewMapper, 'shares'>;
}

/** What happened to the member while they looked elsewhere. */
export class CloudActivityService {
  readonly #context: CloudProductContext;
  readonly #library: ActivityOptions['library'];
  readonly #views: ActivityOptions['views'];

  constructor({ context, library, views }: ActivityOptions) {
    this.#context = context;
    this.#library = library;
    this.#views = views;
  }

  listNotifications(): Promise<ProductResult<readonly NotificationView[]>> {
    return this.#context.run(async () => this.#notifications(await this.#context.active()));
  }

  markNotificationsRead(ids: readonly string[]): Promise<ProductResult<null>> {
    return this.#context.run(async () => {
      const active = await this.#context.active();
      // Checked against a fresh list: if a share was answered or expired meanwhile, its id is no
      // longer known and the whole call is refused, the other ids included.
      const known = new Set((await this.#notifications(active)).map(({ id }) => id));
      if (!ids.every((id) => known.has(id))) {
        throw new ProductBoundaryError('forbidden', 'Notification access is not authorized.');
      }
      markRead(this.#context, active.scope, ids);
      return null;
    });
  }

  async #notifications(active: ActiveMember): Promise<readonly NotificationView[]> {
    // A failure of either source fails the whole list; no partial list is returned.
    const sources = await Promise.all([this.#projectNotifications(active), this.#shareNotifications(active)]);
    // Read after both sources have arrived, so marks made during the wait still count.
    const read = readNotificationIds(this.#context, active.scope);
    return sources
      .flat()
      .map((notification) => {
        const id = shownId(notification.id);
        // The window sends back the shown id, and that is what `markRead` stores. A record holding
        // the original id counts too. This replaces the `read: false` that both sources set.
        return { ...notification, id, read: read.has(notification.id) || read.has(id) };
      })
      .toSorted((left, right) => compareCodeUnits(right.occurredAt, left.occurredAt))
      .slice(0, MAX_NOTIFICATIONS);
  }

  /** Library items that wait for the member's answer. */
  async #shareNotifications(active: ActiveMember): Promise<NotificationView[]> {
    const { organizationId, userId } = active;
    const page = { after: null, limit: CLOUD_PAGE_LIMIT };
    const { items } = await this.#library.listShares(organizationId, userId, 'received', page);
    const now = this.#context.clock();
    // A share without expiry stays until it is answered. One that expires exactly now is already
    // out, and so is one whose date cannot be parsed, since a comparison with NaN is false.
    const shares = items.filter(
      ({ status, expiresAt }) => status === 'pending' && (expiresAt === null || Date.parse(expiresAt) > now),
    );
    const views = await this.#views.shares(active, shares);
    return views.map(
      ({ id, sender: { name: person }, title, sharedComponentType, createdAt, expiresAt }) => ({
        id: `share:${id}`,
        kind: 'share',
        title: sharedComponentType ? SHARE_TITLES[sharedComponentType] : 'Library item shared with you',
        body: `${person} shared ${title}.`,
        occurredAt: createdAt,
        read: false,
        route: 'library',
        ...(sharedComponentType ? { componentType: sharedComponentType } : {}),
        sharedItem: { shareId: id, person, title, expiresAt },
      }),
    );
  }

  async #projectNotifications({ userId, organizationId }: ActiveMember): Promise<NotificationView[]> {
    const { projects, members } = listMirrorProjects(this.#context.readableLocalAccess());
    // Returns one entry or none per project, which filters and pairs in one step. Projects without
    // a membership row of this member drop out here.
    const news = projects.flatMap((project) => {
      const membership = members.get(project.id)?.find((member) => member.userId === userId);
      return membership && isNews(project, membership) ? [{ project, membership }] : [];
    });
    const adders = news.map(({ membership }) => membership.addedBy).filter((id) => id !== null);
    // Names are an extra: if they cannot be loaded, the notifications still appear, with `addedBy`
    // as null.
    const people = await this.#context.people.loadPeople(organizationId, adders).catch(() => null);
    // The creation time is part of the id, so a member who is removed and later added again gets a
    // new, unread notification.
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

/**
 * A recorded adder settles the matter, whatever the time gap.
 */
function isNews(project: MirroredProject, { userId, addedBy, createdAt }: MirroredProjectMember): boolean {
  if (project.kind !== 'shared') return false;
  if (addedBy !== null) return addedBy !== userId;
  // For a project made at 09:00:00, a membership of 09:00:30 gives 30,000 and is no news; one of
  // 09:02:00 gives 120,000 and is, unless the member made the project. An unreadable date gives
  // NaN, and so no news.
  const delay = Date.parse(createdAt) - Date.parse(project.createdAt);
  return project.createdBy !== userId && delay >= MEMBERSHIP_NEWS_GAP;
}

/** The window knows only short identifiers of a fixed form. */
function shownId(id: string): string {
  // The digest is the same for the same id, so a stored read mark still matches on the next
  // listing.
  return isOpaqueId(id) ? id : `notification:${sha256(id)}`;
}
