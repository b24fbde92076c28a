import { z } from 'zod';
import { MAX_MODELS } from '../product-api/chat/catalogue.ts';
import { ModelIdSchema } from '../values/identifiers.ts';
import { HARNESS_CONTRACT_VERSION, HarnessMessagePartIdSchema, schemaVersion } from './identifiers.ts';

/** The one version of the engine, and of its client interface, that the harness works with. */
export const OPENCODE_CLI_VERSION = '1.18.23';
export const OPENCODE_SDK_VERSION = '1.18.23';

const name = z.string().min(1).max(120);
const flag = z.boolean();

/** A model that the engine can run. */
export const HarnessModelOptionsSchema = z.strictObject({
  modelId: ModelIdSchema,
  /** The engine's own name for the provider. */
  providerKey: name,
  variants: z.array(name).max(32),
});
export type HarnessModelOptions = z.infer<typeof HarnessModelOptionsSchema>;

export const capabilityFields = {
  schemaVersion,
  contractVersion: z.literal(HARNESS_CONTRACT_VERSION),
  features: z.strictObject({
    approvals: flag,
    attachments: flag,
    cancellation: flag,
    compaction: flag,
    contextUsage: flag,
    messageParts: flag,
    multimodal: flag,
    normalizedEvents: flag,
    questions: flag,
    sessionExport: flag,
    sessionFork: flag,
    sessionLifecycle: flag,
    sessionRevert: flag,
    todos: flag,
    workspaceCatalogue: flag,
    workspaceReferenceSearch: flag,
  }),
};

export const HarnessCapabilitiesSchema = z.strictObject({
  ...capabilityFields,
  modelOptions: z.array(HarnessModelOptionsSchema).max(MAX_MODELS).exactOptional(),
});

/** The part that holds a prompt's text, as the engine names it after the prompt's message. */
export function promptTextPartId(messageId: string) {
  return messageId.startsWith('msg_')
    ? HarnessMessagePartIdSchema.parse(`prt_${messageId.slice('msg_'.length)}`)
    : undefined;
}

const INTERNAL_WORKSPACES: ReadonlySet<string | undefined> = new Set(['memory', 'learning']);

/** True for a chat of the runtime's own agents, which no member ever sees. */
export function isInternalHarnessSession(binding: {
  readonly generalWorkspace?: { readonly kind: string } | null | undefined;
}): boolean {
  return INTERNAL_WORKSPACES.has(binding.generalWorkspace?.kind);
}
