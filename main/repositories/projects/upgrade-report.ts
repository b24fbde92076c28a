/*
 * Fetches the report on how a member's work moved into projects and joins names to the ids in it.
 * The reply keeps people once, in a map from user id to name, and elsewhere lists bare ids.
 * loadUpgradeReport checks the whole reply first, then replaces those id lists with pairs of id
 * and name, so callers do not see the map.
 */
import { z } from 'zod';
import type { CloudTransport } from '../../cloud/transport.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import {
  MAX_PROJECT_MEMBERS,
  MAX_UPGRADE_FOLDERS,
  MAX_UPGRADE_PROJECTS,
} from '../../contracts/product-api/projects/values.ts';
import { checkedId } from '../shared/argument-checks.ts';
import { checkedReply } from '../shared/replies.ts';
import { wholeCount } from '../shared/row-schemas.ts';
import { kind, projectName, role } from './project-data.ts';

const MAX_DEVICES = 100;
const MAX_PEOPLE = 5000;

const members = z.array(UuidSchema).max(MAX_PROJECT_MEMBERS);
const folderLabels = z.array(z.string().min(1).max(240)).max(MAX_UPGRADE_FOLDERS);
/**
 * Only lowercase hexadecimal in groups of 8, 4, 4, 4 and 12 passes; the same id in capitals is
 * refused.
 */
const deviceId = z.string().regex(/^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/);

/**
 * The record of people has no length limit of its own, so a refinement counts its keys: 5000 pass,
 * 5001 do not.
 */
const upgradeReportSchema = z.strictObject({
  source: z.enum(['upgrade', 'rebuilt']),
  projects: z
    .array(
      z.strictObject({
        projectId: UuidSchema,
        kind,
        name: projectName,
        role,
        folderLabels,
        folderRecords: wholeCount,
        ownDeviceIds: z.array(deviceId).max(MAX_DEVICES),
        memberIds: members,
        workflows: wholeCount,
        openTasks: wholeCount,
        finishedTasks: wholeCount,
        automations: wholeCount,
      }),
    )
    .max(MAX_UPGRADE_PROJECTS),
  finishedFolders: folderLabels,
  attention: z
    .array(
      z.strictObject({
        kind: z.literal('shared_workflow_in_private'),
        workflowId: UuidSchema,
        workflowName: z.string().min(1).max(512),
        removedMemberIds: members,
        reassignedTasks: wholeCount,
      }),
    )
    .max(MAX_UPGRADE_PROJECTS),
  people: z
    .record(UuidSchema, z.string().max(512))
    .refine((people) => Object.keys(people).length <= MAX_PEOPLE),
});

/** How the member's work moved into projects; null for who joined after that. */
export async function loadUpgradeReport(
  transport: CloudTransport,
  organizationId: string,
  signal?: AbortSignal,
) {
  const input = { target_organization_id: checkedId(organizationId, 'Organization') };
  const reply = (await transport.rpc('get_project_upgrade_report', input, signal)) ?? null;
  if (reply === null) return null;
  const malformed = 'Project upgrade report is malformed.';
  // people is taken out here so that the spread of report below does not return it.
  const { people, ...report } = checkedReply(upgradeReportSchema, reply, malformed);
  // With people { u1: 'Ada' }, the ids ['u1', 'u2'] keep their order: u1 gets 'Ada', and u2,
  // absent from the map, gets the fallback and is not dropped.
  const named = (ids: readonly string[]) => ids.map((userId) => ({ userId, name: people[userId] ?? '' }));
  // Destructuring removes memberIds and removedMemberIds, so the result carries members and
  // removed in their place.
  return {
    ...report,
    projects: report.projects.map(({ memberIds, ...project }) => ({ ...project, members: named(memberIds) })),
    attention: report.attention.map(({ removedMemberIds, ...item }) => ({
      ...item,
      removed: named(removedMemberIds),
    })),
  };
}
