/*
 * Sets up the product application for tests, on a local copy filled with given rows and a cloud
 * that has just the calls a test supplies. `signedInApplication` restores a session, opens the
 * rows and passes both to `productApplication`. The row builders give records that fit that member
 * and organization, and a test changes single columns.
 */
import { ACME, MEMBER, sessionFixture } from '../../cloud/testing/session-fixture.ts';
import type { CollaborationRepository } from '../../repositories/collaboration.ts';
import { uuid } from '../../support/testing/uuid.ts';
import {
  createProductApplication,
  type CloudDesktopProductApplication,
  type ProductApplicationOptions,
} from '../application.ts';
import { testCollaborators } from './collaborators.ts';
import { TestLocalData, UPDATED, type Row, type Rows } from './local-data.ts';

/**
 * The same account and organization that the row builders write, so their rows belong to the scope
 * opened below.
 */
export const SCOPE = { accountId: MEMBER, organizationId: ACME };

/** The cloud calls that a test expects; any other makes the operation fail. */
interface TestCloud {
  readonly collaboration?: Partial<CollaborationRepository>;
  readonly organizations?: Partial<ProductApplicationOptions['cloud']['organizations']>;
  readonly library?: Partial<ProductApplicationOptions['cloud']['library']>;
  readonly productMcp?: Partial<ProductApplicationOptions['cloud']['productMcp']>;
  readonly projects?: ProductApplicationOptions['cloud']['projects'];
}

export function productApplication(
  session: ReturnType<typeof sessionFixture>,
  localData: TestLocalData,
  cloud: TestCloud = {},
  options: Partial<ProductApplicationOptions> = {},
): CloudDesktopProductApplication {
  // Loading profiles gives an empty list unless the test brings its own version.
  const organizations = { loadProfiles: async () => [], ...cloud.organizations };
  const { collaboration = {}, library = {}, productMcp = {}, projects } = cloud;
  // The options come last, so a test can replace a collaborator, the session or even the whole
  // cloud. The cast lets the partly filled cloud pass the type check.
  return createProductApplication({
    ...testCollaborators(),
    cloud: { organizations, collaboration, library, productMcp, projects } as never,
    localData,
    session: session.controller,
    ...options,
  });
}

/** A signed-in member of Acme whose local copy holds these rows. */
export async function signedInApplication(
  rows: Rows,
  cloud: TestCloud = {},
  options: Partial<ProductApplicationOptions> = {},
) {
  const session = sessionFixture({ minutesLeft: 60 });
  // The session is restored before the application is built on it.
  await session.controller.restore();
  const localData = new TestLocalData();
  // The rows are in place before the application exists, so it starts on a filled local copy.
  localData.open(SCOPE, rows);
  const application = productApplication(session, localData, cloud, options);
  return { application, localData, session };
}

/** A member's own open task. */
export function taskRow(number: number, columns: Partial<Row> = {}): Row {
  // The columns are spread last and win over the defaults. Number 3 gives the title "Task 3", and
  // the same number gives the same id.
  return {
    id: uuid(number),
    organization_id: ACME,
    owner_id: MEMBER,
    workflow_id: null,
    title: `Task ${number}`,
    priority: 'medium',
    execution_type: 'human',
    status: 'not_started',
    input_connections: [],
    due_on: null,
    revision: 1,
    created_at: UPDATED,
    updated_at: UPDATED,
    ...columns,
  };
}

/** A project that the member manages. */
export function projectRows(number: number, columns: Partial<Row> = {}) {
  const id = uuid(number);
  const common = { organization_id: ACME, created_at: UPDATED, updated_at: UPDATED, revision: 1 };
  // The columns change the project alone. The membership row keeps the id made from the number, so
  // another `id` in the columns would part the two.
  return {
    projects: [{ id, kind: 'private', name: 'Private', created_by: MEMBER, ...common, ...columns }],
    project_members: [{ id: `${id}:${MEMBER}`, project_id: id, user_id: MEMBER, role: 'manager', ...common }],
  } satisfies Rows;
}

/**
 * Makes the workflow row alone. Its tasks are separate rows that name it in `workflow_id`.
 */
export function workflowRow(number: number, columns: Partial<Row> = {}): Row {
  return {
    id: uuid(number),
    organization_id: ACME,
    title: `Workflow ${number}`,
    revision: 1,
    graph_revision: 1,
    created_at: UPDATED,
    updated_at: UPDATED,
    ...columns,
  };
}
