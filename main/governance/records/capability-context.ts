import { z } from 'zod';
import { LibrarySkillIdSchema } from '../../contracts/agents/skill-ids.ts';
import { ProductCapabilityIdSchema } from '../../contracts/agents/toolsets.ts';
import { UuidSchema } from '../../contracts/values/identifiers.ts';
import { onOrAbsent, text } from './fields.ts';

export const CAPABILITY_MEMORY_MAX_LENGTH = 80_000;
/** The most connectors, and the most skills, that one chat may have loaded. */
export const MAX_LOADED_CAPABILITIES = 64;

const productCapabilities = z.array(ProductCapabilityIdSchema).max(6).exactOptional();
const skillName = z.string().regex(/^[\w-]{1,160}$/);

export const CapabilityProjectContextSchema = z.strictObject({
  id: UuidSchema.exactOptional(),
  name: z.string().trim().min(1).max(240),
  brief: z.string().max(8000),
  /** The member's Private project, whose brief is the AGENTS.md of its folder. */
  private: onOrAbsent,
  /** Only informs the agent: the main process refuses a Viewer's changes in any case. */
  viewer: onOrAbsent,
});
export type CapabilityProjectContext = z.infer<typeof CapabilityProjectContextSchema>;

/** What the plugin must know of a chat before each model request. */
export const CapabilityContextSchema = z.strictObject({
  project: CapabilityProjectContextSchema.exactOptional(),
  itemWorkflowRunId: UuidSchema.exactOptional(),
  memory: text(CAPABILITY_MEMORY_MAX_LENGTH).exactOptional(),
  /** The names of connected connectors and of skills. */
  available: text(1000).exactOptional(),
  taskRetryEnabled: z.boolean().exactOptional(),
  inlineUiEnabled: z.boolean().exactOptional(),
  advisorModelId: text(256).exactOptional(),
  decideEnabled: onOrAbsent,
  projectFilesEnabled: onOrAbsent,
  productCapabilities,
  connectorPrefixes: z.array(text(160)).max(MAX_LOADED_CAPABILITIES),
  skillNames: z.array(skillName).max(MAX_LOADED_CAPABILITIES),
  skillSelectors: z
    .array(z.strictObject({ name: skillName, id: LibrarySkillIdSchema }))
    .max(MAX_LOADED_CAPABILITIES)
    .exactOptional(),
});
export type CapabilityContext = z.infer<typeof CapabilityContextSchema>;

/** What a chat has loaded, as it is stored. */
export const ChatCapabilityStateSchema = z.strictObject({
  productCapabilities,
  /** Of the catalogue under which the selection was made. */
  stamp: z.string().max(200),
  connectors: z.array(UuidSchema).max(MAX_LOADED_CAPABILITIES),
  skills: z.array(UuidSchema).max(MAX_LOADED_CAPABILITIES),
});
export type ChatCapabilityState = z.infer<typeof ChatCapabilityStateSchema>;
