/*
 * Checks the request for, and the description of, what an agent can be given for a task: models,
 * workspaces, skills and connectors. The entry point bounds the size of the whole answer, then a
 * record reader hands each list to the parser of its entries. Those parsers add rules that span
 * fields or formats, such as a skill's token matching its slug. Bad entries make the whole answer
 * fail, except for a connector's icon, which is dropped.
 */
import { taskExecutionPreferences } from '../../work-items/execution-preferences.ts';
import { MAX_MODELS } from '../chat/catalogue.ts';
import {
  MAX_PRODUCT_AGGREGATE_JSON_CHARS,
  ProductContractError,
  asRecord,
  assertJsonBound,
  boundedString,
  list,
  named,
  nullableId,
  oneOf,
  openText,
  optional,
  parseBoolean,
  parseContentHash,
  parseHttpsUrl,
  parseId,
  parseRevision,
  record,
  text,
  whole,
} from '../primitives/index.ts';
import { LIBRARY_BRANCH_KINDS, parsePublishedSkillObjectKey } from './branches.ts';

/** The list of models is kept for a while; a member may ask for a fresh one. */
export const parseAgentResourcesRequest = record({
  models: optional((value): 'refresh' => {
    if (value !== 'refresh') throw new TypeError('Invalid task model request');
    return value;
  }),
});

const COLOR_PATTERN = /^#[0-9a-f]{6}$/i;
const CONNECTOR_TOKEN_PATTERN = /^@[a-z0-9]+(?:[._-][a-z0-9]+)*$/;
const MAX_CHOICES = 500;

const parseModel = record({
  id: named('model id', parseId),
  label: named('model label', text(240)),
  providerKey: optional(named('provider key', text(120))),
});

const readWorkspaceState = record({
  color: optional((value): string => {
    if (typeof value !== 'string' || !COLOR_PATTERN.test(value)) {
      throw new ProductContractError('Invalid workspace color');
    }
    return value;
  }),
  lifecycle: optional(named('workspace lifecycle', oneOf(['active', 'closed']))),
  availability: optional(
    named('workspace availability', oneOf(['ready', 'missing', 'permission_denied', 'unavailable'])),
  ),
  sharedMemberCount: optional(named('workspace member count', whole(0, 10_000))),
});

/** A saved folder with its state; whatever else its record holds is left out. */
function parseWorkspace(value: unknown) {
  // The shared reader expects a set of preferences, so the value is wrapped under its workspace
  // key. It can yield null there, which a list entry may not be.
  const { workspace } = taskExecutionPreferences({ workspace: value });
  if (workspace === null) throw new ProductContractError('A workspace is required');
  const { color, lifecycle, availability, sharedMemberCount } = asRecord(value);
  // The state is spread last, so its fields win should both objects hold the same name.
  return { ...workspace, ...readWorkspaceState({ color, lifecycle, availability, sharedMemberCount }) };
}

const readSkill = record({
  slug: named('skill slug', text(256)),
  /** The word by which a prompt names the skill. */
  token: named('skill token', text(257)),
  libraryBranchId: named('skill branch id', parseId),
  lineageRootId: named('skill lineage root', parseId),
  revision: parseRevision,
  contentHash: named('skill content hash', parseContentHash),
  storageObjectPath: parsePublishedSkillObjectKey,
  displayName: named('skill name', text(512)),
  description: named('skill description', openText(32_768)),
  branchKind: named('skill branch kind', oneOf(LIBRARY_BRANCH_KINDS)),
});

function parseSkill(value: unknown) {
  const skill = readSkill(value);
  // A slug of "summary" requires the token "/summary". The slash is why the token may be 257
  // characters long and the slug 256.
  if (skill.token !== `/${skill.slug}`) throw new ProductContractError('Invalid skill token');
  return skill;
}

function parseConnectorToken(value: unknown): string {
  // The limit of 97 leaves 96 characters after the "@".
  const token = boundedString(value, 'connector token', 97);
  if (!CONNECTOR_TOKEN_PATTERN.test(token)) throw new ProductContractError('Invalid connector token');
  return token;
}

/** An icon is no reason to refuse its connector. */
export function optionalConnectorFavicon(value: unknown): string | null {
  try {
    return parseHttpsUrl(value, 'connector favicon URL');
  } catch {
    return null;
  }
}

const parseConnector = record({
  token: parseConnectorToken,
  id: named('connector id', parseId),
  label: named('connector label', text(512)),
  description: named('connector description', openText(32_768)),
  status: named('connector status', oneOf(['available', 'connected'])),
  faviconUrl: optional(optionalConnectorFavicon),
});

/**
 * Both skills and connectors are required even when their flag says that loading failed, so a
 * sender still has to supply a list, which may be empty.
 */
const readResources = record({
  defaultModelId: optional(named('default model id', nullableId)),
  models: optional(named('task models', list(parseModel, MAX_MODELS))),
  workspaces: optional(named('task workspaces', list(parseWorkspace, 1000))),
  /** The list of skills, or of connectors, could not be loaded. */
  skillsUnavailable: optional(parseBoolean),
  connectorsUnavailable: optional(parseBoolean),
  skills: named('agent skills', list(parseSkill, MAX_CHOICES)),
  connectors: named('agent connectors', list(parseConnector, MAX_CHOICES)),
});
export type TaskAgentResources = ReturnType<typeof readResources>;

/** What a member may give the agent of a task. */
export function parseTaskAgentResources(value: unknown): TaskAgentResources {
  // Runs before the entries are parsed, so an oversized answer is refused early. The limits per
  // field are not enough by themselves: 500 skill descriptions of 32,768 characters would come to
  // 16,384,000.
  assertJsonBound(value, MAX_PRODUCT_AGGREGATE_JSON_CHARS, 'Task agent resources');
  return readResources(value);
}
