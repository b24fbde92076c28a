/*
 * Builds the SQL conditions that decide which records a member sees. sightOf first resolves the
 * member's organizations, projects and workflows into JSON lists of ids; seen then writes the rule
 * of a collection as a condition that refers to these lists by parameter name. The two belong
 * together: a statement containing a condition from seen must bind a sight beside its own
 * parameters. isVisible does this for a single row.
 */
import type { Collection } from '../store/collections.ts';
import type { Database } from '../store/database.ts';
import { seesBranch as branch } from './library-sight.ts';

/** What a member belongs to. The lists are JSON texts, ready to be bound. */
export interface Sight {
  readonly member: string;
  readonly organizations: string;
  readonly projects: string;
  readonly workflows: string;
}

/**
 * The three queries must run in this order, because each later one binds the lists found before
 * it. A project or workflow membership in an organization where the member is not active therefore
 * drops out.
 */
export function sightOf(database: Database, member: string): Sight {
  // With no matching rows json_group_array gives '[]', so an empty list is bound and IN matches
  // nothing.
  const ids = (sql: string, values = {}): string =>
    database.get<{ ids: string }>(`SELECT json_group_array(id) AS ids FROM (${sql})`, { member, ...values })
      ?.ids ?? '[]';
  const organizations = ids(
    `SELECT organization_id AS id FROM records
     WHERE collection = 'organization_members' AND user_id = :member AND payload ->> '$.status' = 'active'`,
  );
  const inOrganizations = 'organization_id IN (SELECT value FROM json_each(:organizations))';
  const projects = ids(
    `SELECT project_id AS id FROM records
     WHERE collection = 'project_members' AND user_id = :member AND ${inOrganizations}`,
    { organizations },
  );
  // A workflow counts through its own membership row or through its project; UNION drops an id
  // found both ways.
  const workflows = ids(
    `SELECT workflow_id AS id FROM records
     WHERE collection = 'workflow_members' AND user_id = :member AND ${inOrganizations}
     UNION SELECT id FROM records
     WHERE collection = 'workflows' AND project_id IN (SELECT value FROM json_each(:projects))`,
    { organizations, projects },
  );
  return { member, organizations, projects, workflows };
}

/**
 * The list argument is the name of a bound parameter, not its value, and both arguments become
 * part of the SQL text.
 */
const among = (column: string, list: string) => `${column} IN (SELECT value FROM json_each(:${list}))`;
/**
 * The comparisons are joined by OR without brackets, so a caller that adds an AND must bracket
 * them, as the task rule does around the recipient.
 */
const mine = (alias: string, ...columns: string[]) =>
  columns.map((column) => `${alias}.payload ->> '$.${column}' = :member`).join(' OR ');

/** To whom a task was offered sees it until they have declined, or the offer was taken back. */
const task = (alias: string) =>
  `${among(`${alias}.project_id`, 'projects')} OR ${among(`${alias}.workflow_id`, 'workflows')} OR ` +
  `${mine(alias, 'owner_id', 'reviewer_id', 'sharing_sender_id')} OR ` +
  `(${mine(alias, 'sharing_recipient_id')}) AND ${alias}.payload ->> '$.assignment_status' = 'pending'`;

/**
 * A row is visible when its parent row is, judged by the parent's own rule. A column starting with
 * $ is read from the payload, another from the table: '$.branch_id' becomes payload ->>
 * '$.branch_id', while 'task_id' becomes alias.task_id.
 */
const through =
  (collection: Collection, column: string, rule: (alias: string) => string) => (alias: string) =>
    `EXISTS (SELECT 1 FROM records parent WHERE parent.collection = '${collection}'
   AND parent.id = ${column.startsWith('$') ? `${alias}.payload ->> '${column}'` : `${alias}.${column}`}
   AND (${rule('parent')}))`;

const ofBranch = through('library_branches', '$.library_branch_id', branch);
const inProject = (alias: string) => among(`${alias}.project_id`, 'projects');
const inWorkflow = (alias: string) => among(`${alias}.workflow_id`, 'workflows');

/**
 * The id of a membership row is the organization id, a colon and the member id, so it can be
 * looked up directly. That the membership is active is not tested here; it follows from the
 * organization condition that seen adds.
 */
const byAdministrators = (alias: string) =>
  `EXISTS (SELECT 1 FROM records self WHERE self.collection = 'organization_members'
   AND self.id = ${alias}.organization_id || ':' || :member
   AND self.payload ->> '$.role' IN ('owner', 'administrator'))`;

/** Who sees a row, as conditions over it. Everything but people and organizations also needs its organization. */
const RULES: Readonly<Record<Collection, (alias: string) => string>> = {
  profiles: (alias) =>
    `${alias}.user_id = :member OR EXISTS (SELECT 1 FROM records colleague
     WHERE colleague.collection = 'organization_members' AND colleague.user_id = ${alias}.user_id
     AND ${among('colleague.organization_id', 'organizations')})`,
  organizations: (alias) => among(`${alias}.id`, 'organizations'),
  // The first half lets members see their own membership rows even where they are not active,
  // since :organizations lists active ones alone.
  organization_members: (alias) =>
    `${alias}.user_id = :member OR ${among(`${alias}.organization_id`, 'organizations')}`,
  organization_invites: byAdministrators,
  policy_groups: byAdministrators,
  policy_group_members: byAdministrators,
  mcp_servers: byAdministrators,
  projects: (alias) => among(`${alias}.id`, 'projects'),
  project_members: inProject,
  workflows: (alias) => among(`${alias}.id`, 'workflows'),
  workflow_members: inWorkflow,
  workflow_board_instances: inWorkflow,
  workflow_cards: inWorkflow,
  workflow_boards: through('library_branches', '$.branch_id', branch),
  tasks: task,
  task_comments: through('tasks', 'task_id', task),
  managed_configurations: (alias) => `${alias}.user_id = :member`,
  library_branches: branch,
  workflow_templates: ofBranch,
  task_templates: ofBranch,
  skills: ofBranch,
  library_shares: (alias) => mine(alias, 'shared_by_user_id', 'recipient_user_id'),
  template_automations: (alias) => `${inProject(alias)} OR ${mine(alias, 'owner_id')}`,
  integration_connection_drafts: byAdministrators,
  // A connection without an owner is open to the whole organization, an owned one just to its
  // owner.
  integration_connections: (alias) =>
    `${alias}.payload ->> '$.owner_user_id' IS NULL OR ${mine(alias, 'owner_user_id')}`,
};

/**
 * The added organization condition would hide, for example, a member's own row in an organization
 * where they are not active.
 */
const OUTSIDE_ORGANIZATIONS = new Set<Collection>(['profiles', 'organizations', 'organization_members']);

/** The condition under which the member of a bound sight sees a row; `alias` is a row or an entry of the change log. */
export function seen(collection: Collection, alias: string): string {
  // The brackets keep the ORs of a rule together once an AND is put before them.
  const rule = `(${RULES[collection](alias)})`;
  if (OUTSIDE_ORGANIZATIONS.has(collection)) return rule;
  return `(${among(`${alias}.organization_id`, 'organizations')} AND ${rule})`;
}

/**
 * A row that does not exist and one that is hidden both give false. The sight is passed in, so one
 * sight can serve several checks.
 */
export function isVisible(database: Database, sight: Sight, collection: Collection, id: string): boolean {
  const sql = `SELECT 1 FROM records WHERE collection = :collection AND id = :id AND ${seen(collection, 'records')}`;
  return database.get(sql, { ...sight, collection, id }) !== undefined;
}
