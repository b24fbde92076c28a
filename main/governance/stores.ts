// What the harness must not forget across launches: "Always allow" grants and unanswered questions.
import { z } from 'zod';
import { openCodeMcpToolName } from '../contracts/agents/engine-names.ts';
import {
  MAX_APPROVAL_GRANTS,
  PersistentApprovalGrantsSchema,
  type PersistentApprovalGrant,
} from '../contracts/agents/approval-requests.ts';
import { scopesEqual } from '../contracts/cloud/local-data.ts';
import {
  HarnessQuestionRequestSchema,
  PendingQuestionStateSchema,
  type PendingQuestionState,
} from '../contracts/harness/questions.ts';
import { areDistinct } from '../contracts/values/distinct.ts';
import {
  firstVersionCodec,
  OrganizationRecords,
  type DeviceAccess,
  type DeviceData,
} from '../local-data/device-records.ts';
import { timestamp } from '../support/clock.ts';
import { sha256 } from '../support/digest.ts';
import { possibleServerNames } from './catalogue/connector-names.ts';

/**
 * All grants of a member are one record under this key, so each change rewrites the whole list.
 */
const GRANTS_KEY = 'persistent-grants';
const QUESTIONS_NAMESPACE = 'harness-pending-questions';
const UNSUPPORTED_QUESTION = 'Unsupported saved question version.';

const grants = new OrganizationRecords(
  'harness-permissions',
  firstVersionCodec(PersistentApprovalGrantsSchema, 'Unsupported saved permission version.'),
);

/**
 * Keeps the order of a chat's questions and its settled ids. The questions themselves are separate
 * records, found through `questionIds`.
 */
const QuestionIndexSchema = z.strictObject({
  questionIds: z.array(z.string().min(1).max(160)).max(100),
  settled: PendingQuestionStateSchema.shape.settled,
});
/**
 * The index and the questions share a namespace but not a format: an index is stored under the
 * bare session id, a question under `questionKey`. Reading one with the other's codec would not
 * fit its schema.
 */
const questionIndexes = new OrganizationRecords(
  QUESTIONS_NAMESPACE,
  firstVersionCodec(QuestionIndexSchema, UNSUPPORTED_QUESTION),
);
const questions = new OrganizationRecords(
  QUESTIONS_NAMESPACE,
  firstVersionCodec(HarnessQuestionRequestSchema, UNSUPPORTED_QUESTION),
);

/**
 * Encoding the pair as JSON keeps its parts apart, so `a` with `bc` and `ab` with `c` get
 * different keys. The hash makes the key equally long for ids of any length.
 */
const questionKey = (sessionId: string, questionId: string) =>
  `question_${sha256(JSON.stringify([sessionId, questionId]))}`;

/** Returns the open device state for as long as it is that of the member who opened the store. */
function pinnedAccess(localData: DeviceData, organizationId: string, noun: string): () => DeviceAccess {
  // Captured once, as the member to whom the store belongs from now on. With no local data open
  // the scope is undefined, so the check below throws in that case too.
  const scope = localData.access?.scope;
  if (scope?.organizationId !== organizationId) {
    throw new Error(`Saved ${noun}s are unavailable for this organization.`);
  }
  // `localData.access` is read anew at each call, because it can change or become null while a
  // store is still held. Keep calling the returned function instead of storing its result.
  return () => {
    const { access } = localData;
    if (!access || !scopesEqual(access.scope, scope)) throw new Error(`The saved ${noun} account changed.`);
    return access;
  };
}

/** Grants that this version cannot read count as none, so that agents ask again. */
const savedGrants = (access: DeviceAccess): readonly PersistentApprovalGrant[] =>
  grants.find(access, GRANTS_KEY) ?? [];

export function createPersistentApprovalStore(localData: DeviceData, organizationId: string) {
  const access = pinnedAccess(localData, organizationId, 'permission');
  const list = () => savedGrants(access());
  return {
    list,
    save(grant: PersistentApprovalGrant): void {
      // Parsed first, so that equal grants have their keys in the same order. Beyond the limit the oldest one goes.
      const all = PersistentApprovalGrantsSchema.parse([...list(), grant].slice(-MAX_APPROVAL_GRANTS));
      // A repeat leaves the record and its order untouched. The cut has already been made, though:
      // on a full list, saving the oldest grant again finds its first copy gone, so it counts as
      // new and moves to the end.
      const isNew = areDistinct(all.map((known) => JSON.stringify(known)));
      if (isNew) grants.set(access(), GRANTS_KEY, all, timestamp());
    },
    clear: (): void => grants.delete(access(), GRANTS_KEY),
  };
}

/** What the member's "Always allow" covers of one connector, as the settings show it and take it back. */
export function connectorGrants(
  access: DeviceAccess,
  connector: { readonly id: string; readonly displayName: string },
) {
  // Gives every permission string under which a grant for this tool may have been saved: two for
  // each possible server name, with `stored` on and off. Two server names thus give four strings.
  const permissionsOf = (toolName: string) =>
    possibleServerNames(connector).flatMap((server) =>
      [true, false].map((stored) => `tool:${openCodeMcpToolName(server, toolName, stored)}`),
    );
  return {
    // The saved grants are read once, here. The returned function answers from that snapshot, so
    // call `covered` again after a grant is saved or withdrawn.
    covered(): (toolName: string) => boolean {
      // Grants of other kinds put `false` into the set, which equals no permission string.
      const saved = new Set(savedGrants(access).map((grant) => grant.kind === 'tool' && grant.tool));
      return (toolName) => permissionsOf(toolName).some((permission) => saved.has(permission));
    },
    withdraw(toolNames: readonly string[]): void {
      const withdrawn = new Set(toolNames.flatMap(permissionsOf));
      const saved = savedGrants(access);
      const kept = saved.filter((grant) => grant.kind !== 'tool' || !withdrawn.has(grant.tool));
      // Writes only if something was taken away. When nothing is left, an empty list is saved and
      // the record stays.
      if (kept.length < saved.length) grants.set(access, GRANTS_KEY, [...kept], timestamp());
    },
  };
}

export function createPendingQuestionStore(localData: DeviceData, organizationId: string) {
  const access = pinnedAccess(localData, organizationId, 'question');

  // Serves both `set` and `delete`: the old records go first, then the new ones are written,
  // unless the state is null.
  function replace(sessionId: string, state: PendingQuestionState | null): void {
    // Checked once and then held, so that all steps work on the same device state.
    const open = access();
    const now = timestamp();
    open.deviceState.transaction(() => {
      // The old index is the only list of this chat's question records, so it must be used before
      // it is overwritten. Otherwise questions that are not in the new state would stay behind
      // with nothing pointing to them.
      for (const id of questionIndexes.get(open, sessionId)?.questionIds ?? []) {
        questions.delete(open, questionKey(sessionId, id));
      }
      if (!state) return questionIndexes.delete(open, sessionId);
      for (const question of state.questions) {
        questions.set(open, questionKey(sessionId, question.questionId), question, now);
      }
      const questionIds = state.questions.map(({ questionId }) => questionId);
      questionIndexes.set(open, sessionId, { questionIds, settled: state.settled }, now);
    });
  }

  return {
    get(sessionId: string): PendingQuestionState | null {
      const open = access();
      const index = questionIndexes.get(open, sessionId);
      const read = (id: string) => {
        const question = questions.get(open, questionKey(sessionId, id));
        // The ids inside the record must match those asked for, so a question is not shown in a
        // chat it does not belong to. One missing or foreign question makes the whole `get` throw.
        if (question?.questionId === id && question.sessionId === sessionId) return question;
        throw new Error('Saved question belongs to another chat or is missing.');
      };
      return index && { questions: index.questionIds.map(read), settled: index.settled };
    },
    set(sessionId: string, given: PendingQuestionState): void {
      // Both checks come before `replace`, so a refused state leaves the saved one as it was.
      const state = PendingQuestionStateSchema.parse(given);
      if (state.questions.some((question) => question.sessionId !== sessionId)) {
        throw new Error('Saved question belongs to another chat.');
      }
      replace(sessionId, state);
    },
    delete: (sessionId: string): void => replace(sessionId, null),
  };
}
