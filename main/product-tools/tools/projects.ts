/*
 * Defines the tools that list projects and their members, create a project, add a member and
 * search for people. Each one calls a port and reshapes the reply into snake_case output.
 * Creating, adding and searching first go through loadedProjects, which checks the session's
 * toolset before handing out the projects port. The two writing tools also lower-case the ids, run
 * the change inside call.write and answer with a receipt built from the idempotency key.
 */
import { z } from 'zod';
import { PROJECTS_CAPABILITY_ID } from '../../contracts/agents/toolsets.ts';
import { hasDuplicates } from '../../contracts/values/distinct.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import { trimmedText } from '../../contracts/values/trimmed-text.ts';
import { ACCESS_ROLES } from '../../contracts/work-items/records.ts';
import type { MutationReceipt } from '../envelope.ts';
import { invalidField, ProductMcpApplicationError, refusal } from '../errors.ts';
import type { ProjectsPort, ProjectSummary } from '../ports.ts';
import { ProjectChoiceSchema } from './input-fields.ts';
import { example, readTool, writeTool, type ToolCall } from './tool.ts';

/**
 * A ceiling that makes the project list fail rather than shrink; MAX_PEOPLE below cuts its list
 * instead.
 */
const MAX_PROJECTS = 200;
const MAX_PEOPLE = 20;

const ROLE_GUIDE =
  "manager: runs the project, its members and settings; editor: creates and changes work; collaborator: works on what they're given and starts items in their own name; viewer: reads only.";

const RoleSchema = z.enum(ACCESS_ROLES);
const personId = UuidSchema.describe('Copy user_id from people.search.');
/**
 * Shared schema for names of projects and people in the output. The handlers below read
 * `project.name` or `member.name` instead of destructuring, which would shadow this constant.
 */
const name = z.string().max(240);

const ProjectSummarySchema = z.strictObject({
  project_id: UuidSchema,
  name,
  kind: z.enum(['private', 'shared']),
  your_role: RoleSchema,
  current: z.boolean(),
  members: z.int().min(0),
});

/**
 * current is false unless the caller passes it. Only listProjects does, as it is the one that
 * learns the chat's project from the port; results of creating a project or adding a member
 * therefore report false.
 */
function presentProject(project: ProjectSummary, current = false): z.input<typeof ProjectSummarySchema> {
  const { id, kind, role, memberCount } = project;
  return { project_id: id, name: project.name, kind, your_role: role, current, members: memberCount };
}

/**
 * The audit id is derived from the idempotency key alone, so repeating a command with the same key
 * names the same audit event. The revision has to come from the port's reply.
 */
function projectReceipt(key: string, revision: number): MutationReceipt {
  return {
    idempotency_key: key,
    authoritative_revision: revision,
    audit_event_id: `project-command:${key}`,
    replayed: false,
  };
}

/**
 * The await matters: if the toolset check rejects, the call ends here and the caller never gets
 * the port. Call this before other work in a handler, as the three users of it do.
 */
async function loadedProjects({ ports, scope, signal }: ToolCall): Promise<ProjectsPort> {
  await ports.assertToolsetLoaded(scope.sessionId, PROJECTS_CAPABILITY_ID, signal);
  return ports.projects;
}

/**
 * Comparator that puts true before false: for left true and right false it gives 0 - 1 = -1. Equal
 * flags give 0, and because toSorted is stable, such entries keep their order.
 */
const trueFirst = (left: boolean, right: boolean) => Number(right) - Number(left);

const listMembers = readTool({
  description: [
    "List the project's managers, editors and collaborators with user_id, name, role and you. The user you work for comes first, with you=true; the others follow by name. Viewers are left out because they cannot own tasks. When the user you work for is a collaborator, they can start items only in their own name.",
    'Use it to pick owner_id for workflow_runs.launch. Omit owner_id when the instructions name no one else or name that user; if no one or several people match, ask the user through the question tool instead of guessing.',
    example({}),
  ],
  input: z.strictObject({ project_id: ProjectChoiceSchema }),
  output: z.strictObject({
    members: z.array(
      z.strictObject({ user_id: UuidSchema, name, role: RoleSchema.exclude(['viewer']), you: z.boolean() }),
    ),
  }),
  async execute(_input, { ports, signal, scope }) {
    const owners = await ports.projectWorkOwners(signal, scope);
    // Moves the user to the front and leaves the others in the order the port gave, so the
    // ordering by name promised in the description rests on the port.
    const members = owners.members
      .toSorted((left, right) => trueFirst(left.you, right.you))
      .map(({ userId, role, you, ...member }) => ({ user_id: userId, name: member.name, role, you }));
    return { data: { members } };
  },
});

const listProjects = readTool({
  description: [
    "List the user's projects with project_id, name, kind, your_role, current (this chat's project), the number of members, and folder (where its files are on this computer, if it has them).",
    "Pass a project_id to another Ostrel tool to act in that project instead of this chat's. A viewer can only read in that project. Archived projects are not listed.",
  ],
  input: z.strictObject({}),
  output: z.strictObject({
    projects: z.array(ProjectSummarySchema.extend({ folder: z.string().nullable() })),
  }),
  async execute(_input, { ports, signal, scope }) {
    const { currentProjectId, projects } = await ports.projects.list(signal, scope);
    // Refuses instead of cutting the list, so the agent never takes a partial list for the whole.
    // Exactly 200 projects still pass; 201 do not.
    if (projects.length > MAX_PROJECTS) throw refusal('unavailable', 'too_many_projects');
    // Compares ids as the port delivers them. If none equals currentProjectId, no project is
    // marked current and the sort below changes nothing.
    const listed = projects.map((project) => ({
      ...presentProject(project, project.id === currentProjectId),
      folder: project.folder,
    }));
    return { data: { projects: listed.toSorted((left, right) => trueFirst(left.current, right.current)) } };
  },
});

const createProject = writeTool({
  description: [
    "Create a shared project whose first Manager is the user, with an existing folder that the user chooses and that is shared with the members. Ask for whatever the user did not give (name, folder, each person's role) and find people with people.search.",
    "The user is always asked to confirm in the app before the project is created; if they decline, don't retry.",
  ],
  input: z.strictObject({
    name: trimmedText(120).describe('As the user gave it.'),
    brief: z
      .string()
      .trim()
      .max(4000)
      .default('')
      .describe('What the project is for; members and agents read it.'),
    folder: trimmedText(4096).describe(
      "Absolute path of an existing folder on this computer, which becomes the project's shared folder. Ask the user which folder; never pick one yourself.",
    ),
    members: z
      .array(z.strictObject({ user_id: personId, role: RoleSchema.describe(ROLE_GUIDE) }))
      .max(20)
      .default([])
      .describe('People besides the user.'),
  }),
  output: z.strictObject({ project: ProjectSummarySchema }),
  async execute({ idempotency_key: idempotencyKey, ...input }, call) {
    const projects = await loadedProjects(call);
    // Lower-casing comes before the duplicate check, so that one id written once in capitals and
    // once in small letters counts as the same person. The port receives the lower-case form as
    // well.
    const members = input.members.map(({ user_id: userId, role }) => ({
      userId: userId.toLowerCase(),
      role,
    }));
    // Stops before call.write, so a list that names someone twice creates nothing. Two entries for
    // a person could also carry different roles, with no rule here to choose between them.
    if (hasDuplicates(members.map(({ userId }) => userId))) {
      throw invalidField('members', 'Name each person once.');
    }
    // members must follow the spread: it replaces input.members, which still has user_id keys and
    // the original letter case. The idempotency key was taken out of the input above and goes in
    // under its camelCase name.
    const { project, revision } = await call.write(() =>
      projects.create({ ...input, members, idempotencyKey }, call.signal),
    );
    const mutation = projectReceipt(idempotencyKey, revision);
    return { outcome: 'created', data: { project: presentProject(project) }, mutation };
  },
});

const addMember = writeTool({
  description: [
    'Add a person to a shared project that the user manages. Only Managers add people, and the Private project has no members. Find the person with people.search and the project with projects.list.',
    "The user is always asked to confirm in the app before the person is added; if they decline, don't retry. A person already in the project keeps their role: changing roles and removing people are done in the app.",
  ],
  input: z.strictObject({
    project_id: UuidSchema.describe('A shared project from projects.list.'),
    user_id: personId,
    role: RoleSchema.describe(`${ROLE_GUIDE} Ask the user for the role when they didn't say it.`),
  }),
  output: z.strictObject({
    project: ProjectSummarySchema,
    member: z.strictObject({ user_id: UuidSchema, name, role: RoleSchema }),
  }),
  async execute({ role, idempotency_key: idempotencyKey, ...input }, call) {
    const projects = await loadedProjects(call);
    // Both ids are normalized once and then used for the command as well as for the comparison
    // with the reply. Comparing with the raw input would reject a correct reply whenever the agent
    // sent capitals.
    const projectId = input.project_id.toLowerCase();
    const userId = input.user_id.toLowerCase();
    const { project, revision, member } = await call.write(() =>
      projects.addMember({ projectId, userId, role, idempotencyKey }, call.signal),
    );
    // Runs after the write has resolved. A reply about another project or person is reported as
    // unavailable instead of as a success, but this does not undo what the write did.
    if (project.id !== projectId || member.userId !== userId)
      throw new ProductMcpApplicationError('unavailable');
    return {
      outcome: 'member_added',
      data: { project: presentProject(project), member: { user_id: userId, name: member.name, role } },
      mutation: projectReceipt(idempotencyKey, revision),
    };
  },
});

const searchPeople = readTool({
  description: [
    'Find people of the organization by part of their name or email, to add them to a project.',
    "At most 20 matches; refine the query when the person isn't among them. Several matches for a name: ask the user which one.",
  ],
  input: z.strictObject({ query: trimmedText(120).describe("Part of the person's name or email.") }),
  output: z.strictObject({
    people: z.array(z.strictObject({ user_id: UuidSchema, name, email: z.string().max(320).nullable() })),
  }),
  async execute({ query }, call) {
    const projects = await loadedProjects(call);
    // The limit is passed to the port so that it can stop early, and applied again below, so the
    // output holds at most 20 people whatever the port returns.
    const matches = await projects.searchPeople(query, MAX_PEOPLE, call.signal);
    const people = matches
      .slice(0, MAX_PEOPLE)
      .map(({ userId, email, ...person }) => ({ user_id: userId, name: person.name, email }));
    return { data: { people } };
  },
});

/**
 * The keys are the public tool names. The registry spreads this object into its table, which is
 * typed by tool name, so a key must match the contract's spelling.
 */
export const projectTools = {
  'projects.members': listMembers,
  'projects.list': listProjects,
  'projects.create': createProject,
  'projects.add_member': addMember,
  'people.search': searchPeople,
};
