/*
 * Gathers the profile, member, people and invitation operations into one object over a single
 * transport. The operations are standalone functions in the neighbouring modules, each with a
 * transport as its first parameter, and `#on` turns them into fields that share the one given to
 * the constructor. Nothing is cached here, so the transport is the one piece of state that the
 * operations have in common.
 */
import { bootstrapCurrentUser, loadProfile } from './organizations/bootstrap.ts';
import * as commands from './organizations/commands.ts';
import * as invitations from './organizations/invitations.ts';
import * as members from './organizations/members.ts';
import { resolveVisiblePeople, searchVisiblePeople } from './organizations/people.ts';
import { operationsOver, type RepositoryTransport } from './shared/transport.ts';

export type { PeopleResolution, PeopleSearch } from './organizations/people.ts';

/** The member's own identity, their organizations, and the people in them. */
export class OrganizationsRepository {
  readonly #transport: RepositoryTransport;
  /**
   * Passed as a function because field initializers run before the constructor body: at this point
   * `#transport` is still undefined, and reading it directly would hand that undefined value on.
   * This field must also stay above the operations below, since their initializers call it in
   * order of declaration.
   */
  readonly #on = operationsOver(() => this.#transport);

  constructor(transport: RepositoryTransport) {
    this.#transport = transport;
  }

  readonly bootstrapCurrentUser = this.#on(bootstrapCurrentUser);
  readonly loadProfile = this.#on(loadProfile);
  readonly loadProfiles = this.#on(members.loadProfiles);
  readonly updateProfile = this.#on(commands.updateProfile);
  readonly createOrganization = this.#on(commands.createOrganization);
  readonly updateOrganization = this.#on(commands.updateOrganization);
  readonly searchVisiblePeople = this.#on(searchVisiblePeople);
  readonly resolveVisiblePeople = this.#on(resolveVisiblePeople);
  readonly listMembers = this.#on(members.listMembers);
  readonly searchMembers = this.#on(members.searchMembers);
  readonly updateMember = this.#on(members.updateMember);
  readonly setMemberRole = this.#on(members.setMemberRole);
  readonly transferOwnership = this.#on(members.transferOwnership);
  readonly setMemberSuspended = this.#on(members.setMemberSuspended);
  readonly listInvites = this.#on(invitations.listInvites);
  readonly createInvite = this.#on(invitations.createInvite);
  readonly resendInvite = this.#on(invitations.resendInvite);
  readonly invitationActivationCode = this.#on(invitations.invitationActivationCode);
  readonly openInvitation = this.#on(invitations.openInvitation);
  readonly completeInvitationAccount = this.#on(commands.completeInvitationAccount);
  readonly recordInvitationDownload = this.#on(commands.recordInvitationDownload);
  readonly recordInvitationDesktopLogin = this.#on(commands.recordInvitationDesktopLogin);
  readonly revokeInvite = this.#on(commands.revokeInvite);
  readonly acceptInvite = this.#on(commands.acceptInvite);
}
