// What the harness must not forget across launches: "Always allow" grants and unanswered questions.
import { z } from 'zod';
import {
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

const GRANTS_KEY = 'persistent-grants';
const QUESTIONS_NAMESPACE = 'harness-pending-questions';
const UNSUPPORTED_QUESTION = 'Unsupported saved question version.';

const grants = new OrganizationRecords(
  'harness-permissions',
  firstVersionCodec(PersistentApprovalGrantsSchema, 'Unsupported saved permission version.'),
);

const QuestionIndexSchema = z.strictObject({
  questionIds: z.array(z.string().min(1).max(160)).max(100),
  settled: PendingQuestionStateSchema.shape.settled,
});
const questionIndexes = new OrganizationRecords(
  QUESTIONS_NAMESPACE,
  firstVersionCodec(QuestionIndexSchema, UNSUPPORTED_QUESTION),
);
const questions = new OrganizationRecords(
  QUESTIONS_NAMESPACE,
  firstVersionCodec(HarnessQuestionRequestSchema, UNSUPPORTED_QUESTION),
);

const questionKey = (sessionId: string, questionId: string) =>
  `question_${sha256(JSON.stringify([sessionId, questionId]))}`;

/** Returns the open device state for as long as it is that of the member who opened the store. */
function pinnedAccess(localData: DeviceData, organizationId: string, noun: string): () => DeviceAccess {
  const scope = localData.access?.scope;
  if (scope?.organizationId !== organizationId) {
    throw new Error(`Saved ${noun}s are unavailable for this organization.`);
  }
  return () => {
    const { access } = localData;
    if (!access || !scopesEqual(access.scope, scope)) throw new Error(`The saved ${noun} account changed.`);
    return access;
  };
}

export function createPersistentApprovalStore(localData: DeviceData, organizationId: string) {
  const access = pinnedAccess(localData, organizationId, 'permission');
  const list = (): readonly PersistentApprovalGrant[] => grants.get(access(), GRANTS_KEY) ?? [];
  return {
    list,
    save(grant: PersistentApprovalGrant): void {
      // Parsed first, so that equal grants have their keys in the same order.
      const all = PersistentApprovalGrantsSchema.parse([...list(), grant]);
      const isNew = areDistinct(all.map((known) => JSON.stringify(known)));
      if (isNew) grants.set(access(), GRANTS_KEY, all, timestamp());
    },
    clear: (): void => grants.delete(access(), GRANTS_KEY),
  };
}

export function createPendingQuestionStore(localData: DeviceData, organizationId: string) {
  const access = pinnedAccess(localData, organizationId, 'question');

  function replace(sessionId: string, state: PendingQuestionState | null): void {
    const open = access();
    const now = timestamp();
    open.deviceState.transaction(() => {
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
        if (question?.questionId === id && question.sessionId === sessionId) return question;
        throw new Error('Saved question belongs to another chat or is missing.');
      };
      return index && { questions: index.questionIds.map(read), settled: index.settled };
    },
    set(sessionId: string, given: PendingQuestionState): void {
      const state = PendingQuestionStateSchema.parse(given);
      if (state.questions.some((question) => question.sessionId !== sessionId)) {
        throw new Error('Saved question belongs to another chat.');
      }
      replace(sessionId, state);
    },
    delete: (sessionId: string): void => replace(sessionId, null),
  };
}
