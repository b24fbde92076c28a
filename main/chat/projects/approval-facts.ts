/*
 * Turns the raw arguments of a request into facts for display: the tool's name picks a schema, the
 * parsed ids are exchanged for names through the ports, and overlong names are cut. Null comes
 * back for another tool, for arguments that do not parse and for a project without a name. A
 * person without a name does not lead to null, since a fixed label takes the name's place.
 */
import { z } from 'zod';
import { PRODUCT_TOOLS } from '../../contracts/agents/product-tools.ts';
import type { ProjectApprovalFacts } from '../../contracts/automations/approval.ts';
import { cutWhole } from '../../contracts/values/text.ts';
import { ACCESS_ROLES } from '../../contracts/work-items/records.ts';

const UNKNOWN_PERSON = 'Someone not found in your organization';
const MAX_MEMBERS = 20;

/**
 * Trimming comes before the length check, so a string of blanks fails the parse, while an overlong
 * one is cut and not refused.
 */
const text = (max: number) =>
  z
    .string()
    .trim()
    .min(1)
    .transform((value) => cutWhole(value, max));
/**
 * Ids reach the ports in lower case, so the map that `personNames` returns must have lower-case
 * keys.
 */
const id = text(64).transform((value) => value.toLowerCase());
const MemberSchema = z.object({ user_id: id, role: z.enum(ACCESS_ROLES) });
const AddMemberSchema = MemberSchema.extend({ project_id: id });
/**
 * The member list is cut before its entries are checked: of 25 members the first 20 are parsed,
 * and an invalid one among them fails the whole call, while the last five are not looked at.
 * Anything but an array counts as no members.
 */
const CreateSchema = z.object({
  name: text(240),
  folder: text(4096),
  members: z
    .preprocess(
      (members) => (Array.isArray(members) ? members.slice(0, MAX_MEMBERS) : []),
      z.array(MemberSchema),
    )
    .default([]),
});

interface FactPorts {
  readonly projectName: (projectId: string) => string | null;
  readonly personNames: (userIds: readonly string[]) => Promise<ReadonlyMap<string, string>>;
}

/** The names behind the ids of a call that creates a project or adds a member, for its approval card. */
export async function projectApprovalFacts(
  ports: FactPorts,
  request: { readonly tool: string; readonly arguments?: unknown },
): Promise<ProjectApprovalFacts | null> {
  if (request.tool === PRODUCT_TOOLS['projects.create'].runtimeName) {
    const project = CreateSchema.safeParse(request.arguments).data;
    if (!project) return null;
    const nameOf = await personNames(ports, project.members);
    const members = project.members.map(({ user_id, role }) => ({ name: nameOf(user_id), role }));
    // `members` must follow the spread, so that the named members replace the ones with ids.
    return { kind: 'create', ...project, members };
  }
  if (request.tool !== PRODUCT_TOOLS['projects.add_member'].runtimeName) return null;
  const member = AddMemberSchema.safeParse(request.arguments).data;
  const projectName = member && ports.projectName(member.project_id);
  if (!member || !projectName) return null;
  const nameOf = await personNames(ports, [member]);
  return {
    kind: 'add_member',
    projectName: cutWhole(projectName, 240),
    personName: nameOf(member.user_id),
    personEmail: null,
    role: member.role,
  };
}

/**
 * Asks once for each distinct id, and not at all for an empty list. A blank name gets the label
 * too, because of `||`.
 */
async function personNames(ports: FactPorts, members: readonly { readonly user_id: string }[]) {
  const ids = [...new Set(members.map(({ user_id }) => user_id))];
  const names = ids.length > 0 ? await ports.personNames(ids) : undefined;
  return (userId: string) => cutWhole(names?.get(userId)?.trim() || UNKNOWN_PERSON, 512);
}
