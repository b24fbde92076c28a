/*
 * Checks one usage event in two layers. The strict object tests each field by itself and rejects
 * unknown keys; the refinement then hands the whole event to the library's own rules and to the
 * search for prohibited content. Findings of both become issues of the same parse, so a caller
 * sees one result and needs no second check.
 */
import { z } from 'zod';
import { findProhibitedContent } from '../safety/prohibited-content.ts';
import {
  LibraryBranchIdSchema,
  OrganizationIdSchema,
  PolicyGroupIdSchema,
  ProjectIdSchema,
  RevisionSchema,
  RuntimeEventIdSchema,
  SchemaVersionSchema,
  TaskIdSchema,
  UserIdSchema,
  UuidSchema,
  WorkflowIdSchema,
} from '../values/identifiers.ts';
import { ContentHashSchema } from '../values/text-forms.ts';
import { UtcTimestampSchema } from '../values/times.ts';
import { LIBRARY_COMPONENT_TYPES, validateLibraryUsageEvent } from '../work-items/library.ts';
import { EXECUTION_TYPES } from '../work-items/records.ts';

/** One use of a skill or template, as the backend counts it. */
export const LibraryUsageEventSchema = z
  .strictObject({
    schemaVersion: SchemaVersionSchema,
    eventKind: z.literal('library.usage'),
    runtimeEventId: RuntimeEventIdSchema,
    organizationId: OrganizationIdSchema,
    userId: UserIdSchema,
    componentType: z.enum(LIBRARY_COMPONENT_TYPES),
    eventType: z.enum(['activated', 'completed', 'instantiated', 'started']),
    libraryBranchId: LibraryBranchIdSchema,
    /** The branch from which all forks of this one descend. */
    lineageRootId: LibraryBranchIdSchema,
    branchRevision: RevisionSchema,
    contentHash: ContentHashSchema,
    taskId: TaskIdSchema.nullable(),
    workflowId: WorkflowIdSchema.nullable(),
    containerNodeId: UuidSchema.nullable(),
    executionMode: z.enum(EXECUTION_TYPES).nullable(),
    managedConfigurationRevision: RevisionSchema,
    effectivePolicyGroupIds: z.array(PolicyGroupIdSchema).max(128),
    occurredAt: UtcTimestampSchema,
    projectId: ProjectIdSchema.nullable().exactOptional(),
  })
  .superRefine((event, context) => {
    const checked = validateLibraryUsageEvent(event);
    // A passing check has no `violations` to read, so the loop then runs over an empty list.
    for (const { message, path } of checked.ok ? [] : checked.violations) {
      // A violation without a path gets `[]`, which puts the issue on the event as a whole.
      context.addIssue({ code: 'custom', message, path: [...(path ?? [])] });
    }
    // Runs even when the rules above have failed, so one parse can report both kinds of issue.
    for (const { path, reason } of findProhibitedContent(event, 'telemetry')) {
      context.addIssue({ code: 'custom', message: `Usage event rejected ${reason}.`, path: [...path] });
    }
  });
export type LibraryUsageEvent = z.infer<typeof LibraryUsageEventSchema>;
