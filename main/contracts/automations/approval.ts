import { z } from 'zod';
import { UuidSchema } from '../values/identifiers.ts';
import { absoluteUrl, SHA256_HEX_PATTERN } from '../values/text-forms.ts';
import { ACCESS_ROLES } from '../work-items/records.ts';
import { AUTOMATION_CHECK_TOOLS_MAX } from './check.ts';

const personName = z.string().max(512);
const givenName = personName.min(1);
const projectName = z.string().min(1).max(240);
/** Identifies what a decision covers: the template that the automation starts, and its check. */
const fingerprint = z.string().regex(SHA256_HEX_PATTERN);

export const AutomationApprovalStateSchema = z.enum(['approved', 'declined', 'waiting']);
export type AutomationApprovalState = z.infer<typeof AutomationApprovalStateSchema>;

const decisionFields = {
  state: AutomationApprovalStateSchema,
  fingerprint,
  /** The first time that runs when a time that passed while waiting is not made up for. */
  runsFrom: z.string().nullable(),
  decidedAt: z.string().nullable(),
  /** Approved by the organization's policy, not yet by the runner. */
  automatic: z.boolean(),
};

export const AutomationDecisionResultSchema = z.strictObject({ automationId: UuidSchema, ...decisionFields });
export type AutomationDecisionResult = z.infer<typeof AutomationDecisionResultSchema>;

export const AutomationApprovalSchema = z.strictObject({
  ...decisionFields,
  /** Who last set up what the runner approves; null when unknown. */
  setUpBy: z.strictObject({ userId: UuidSchema, name: personName }).nullable(),
});

export const ProjectAutomationApprovalSchema = z.strictObject({
  runners: z
    .array(
      z.strictObject({
        userId: UuidSchema,
        name: personName,
        state: AutomationApprovalStateSchema,
        automatic: z.boolean(),
      }),
    )
    .max(2000),
});
export type ProjectAutomationApproval = z.infer<typeof ProjectAutomationApprovalSchema>;

export const AutomationCheckConnectorSchema = z.strictObject({
  label: z.string().min(1).max(256).nullable(),
  faviconUrl: absoluteUrl(2048).nullable(),
  /** Whether a tool that the check uses of this connector can change data. */
  changes: z.boolean(),
});
export type AutomationCheckConnector = z.infer<typeof AutomationCheckConnectorSchema>;

/** Null when the automation has no check. */
const checkConnectors = z.array(AutomationCheckConnectorSchema).max(AUTOMATION_CHECK_TOOLS_MAX).nullable();

export const AutomationReviewSchema = z.strictObject({
  automationId: UuidSchema,
  state: AutomationApprovalStateSchema,
  automatic: z.boolean(),
  fingerprint,
  setUpByName: personName.nullable(),
  checkConnectors,
});
export type AutomationReview = z.infer<typeof AutomationReviewSchema>;

/** What an approval card says of a change to an automation. */
export const AutomationApprovalFactsSchema = z.strictObject({
  /** Whose computer runs the automation after the change; null when unknown. */
  runner: z
    .discriminatedUnion('kind', [
      z.strictObject({ kind: z.literal('you') }),
      z.strictObject({ kind: z.literal('member'), name: givenName }),
      z.strictObject({ kind: z.literal('each_member') }),
    ])
    .nullable(),
  runnerChange: z.boolean(),
  /** False when the automation is the member's own or the policy starts it. */
  runnerAsked: z.boolean(),
  checkConnectors,
});
export type AutomationApprovalFacts = z.infer<typeof AutomationApprovalFactsSchema>;

const ProjectRoleSchema = z.enum(ACCESS_ROLES);

/** What an approval card says of a new project or a new project member. */
export const ProjectApprovalFactsSchema = z.discriminatedUnion('kind', [
  z.strictObject({
    kind: z.literal('create'),
    name: projectName,
    folder: z.string().min(1).max(4096),
    /** The people added besides the member, who becomes the first manager. */
    members: z.array(z.strictObject({ name: givenName, role: ProjectRoleSchema })).max(20),
  }),
  z.strictObject({
    kind: z.literal('add_member'),
    projectName,
    personName: givenName,
    personEmail: z.string().max(320).nullable(),
    role: ProjectRoleSchema,
  }),
]);
export type ProjectApprovalFacts = z.infer<typeof ProjectApprovalFactsSchema>;
