/*
 * Parses the models, skills and connectors on offer in the composer, together with the default
 * model, and decides which models its picker hides. Each list is capped, and the exported types
 * are derived from the parsers.
 */
import { MODEL_ROLES as CHAT_MODEL_ROLES } from '../../work-items/task-constants.ts';
import {
  absentAs,
  exactly,
  list,
  named,
  nullable,
  nullableId,
  oneOf,
  optional,
  parseContentHash,
  parseHttpsUrl,
  parseId,
  parseRevision,
  record,
  text,
} from '../primitives/index.ts';

const parseModel = record({
  id: named('model id', parseId),
  label: named('model label', text(256)),
  roles: optional(named('model roles', list(named('model role', oneOf(CHAT_MODEL_ROLES)), 4))),
  providerKey: optional(named('provider key', text(120))),
});
export type ChatModel = ReturnType<typeof parseModel>;

const parseSkill = record({
  contentHash: parseContentHash,
  libraryBranchId: parseId,
  revision: parseRevision,
  label: named('skill label', text(256)),
});

/**
 * A connector that is not waiting for a reload leaves pendingReload out, as the only value the
 * field takes is true.
 */
const parseConnector = record({
  fallbackIcon: named('connector fallback icon', exactly('plug')),
  /** The running engine has not loaded the connector yet. */
  pendingReload: optional(named('connector reload state', exactly(true))),
  id: named('connector id', parseId),
  label: named('connector label', text(256)),
  faviconUrl: named('connector favicon URL', nullable(parseHttpsUrl)),
});

/** As many as the engine's configuration takes. */
export const MAX_MODELS = 10_000;

/** What the composer offers. */
export const parseChatCatalog = record({
  defaultModelId: absentAs(null, named('default model id', nullableId)),
  models: list(parseModel, MAX_MODELS),
  skills: list(parseSkill, 500),
  connectors: list(parseConnector, 500),
});
export type ChatCatalog = ReturnType<typeof parseChatCatalog>;

/** A model that only reasons for others is not offered for tasks. */
export function hiddenFromModelPicker({ roles }: Pick<ChatModel, 'roles'>): boolean {
  // Hidden only when reasoning is the single role: ['reasoning'] gives true, while a second role
  // or no roles field at all gives false and keeps the model on offer.
  return roles?.length === 1 && roles[0] === 'reasoning';
}
