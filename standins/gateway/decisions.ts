// A decider without a model: it counts the words that an option and the material have in common.
import { z } from 'zod';
import {
  DECISION_GATEWAY_MAX_BODY_BYTES,
  decisionRequestSchema,
  type DecisionRequest,
} from '../../main/contracts/agents/decisions.ts';
import { jsonBody, type Call } from '../backend/http/calls.ts';
import { Refusal } from '../backend/http/errors.ts';
import { uuid } from '../backend/procedures/procedure.ts';
import type { RowStore } from '../backend/store/rows.ts';

const NOTE = 'A practice answer from counting words, not from a model.';

/**
 * The status form is strict, so it matches only with exactly these two keys. Anything else has to
 * fit the decision schema.
 */
const requestSchema = z.union([
  z.strictObject({ organizationId: uuid, action: z.literal('status') }),
  decisionRequestSchema,
]);

const refusal = (status: number, code: string, message: string) =>
  new Refusal(status, { error: { code, message } });

export function answerDecision(store: RowStore, userId: string, call: Call) {
  // The size is checked in bytes before the body is parsed, so an oversized request costs no
  // parsing.
  if (call.body.byteLength > DECISION_GATEWAY_MAX_BODY_BYTES)
    throw refusal(413, 'request_too_large', 'The request is too large.');
  const request = requestSchema.safeParse(jsonBody(call)).data;
  if (!request) throw refusal(400, 'invalid_request', 'The request is not valid.');
  if (
    store.find('organization_members', `${request.organizationId.toLowerCase()}:${userId}`)?.status !==
    'active'
  ) {
    throw refusal(403, 'not_a_member', 'You are no member of this organization.');
  }
  // Only the status form has an action, so its presence tells the two apart. It is answered after
  // the membership check, so status is refused to outsiders too.
  if ('action' in request) return { ready: true };
  const material = new Set(wordsOf(request.state));
  const answers = Object.entries(request.questions).map(([name, question]) => [
    name,
    { ...answer(question, material), note: NOTE },
  ]);
  return { answers: Object.fromEntries(answers), model: 'Practice decider', usage: { costUsd: null } };
}

/**
 * Going through JSON makes the keys of an object count as words too. Runs shorter than three
 * letters or digits are dropped, so "An old cup" gives "old" and "cup". Repeated words stay in the
 * list.
 */
function wordsOf(value: unknown): string[] {
  return (
    JSON.stringify(value ?? '')
      .toLowerCase()
      .match(/[\p{L}\d]{3,}/gu) ?? []
  );
}

/**
 * Each option weighs 1 plus 4 for every word found in the material, and the 1 keeps an option
 * without matches above zero. Two matches against none weigh 9 and 1, which gives shares of 0.9
 * and 0.1.
 */
function answer(question: DecisionRequest['questions'][string], material: ReadonlySet<string>) {
  const shares = (options: readonly unknown[]) => {
    const weights = options.map(
      (option) => 1 + 4 * wordsOf(option).filter((word) => material.has(word)).length,
    );
    const total = weights.reduce((sum, weight) => sum + weight);
    return weights.map((weight) => weight / total);
  };
  // Without a criterion for true the instructions stand in. A missing criterion for false has no
  // words and weighs 1, so a single match on the true side gives 5/6.
  if (question.type === 'noul') {
    return {
      probability: shares([question.criteria?.true ?? question.instructions, question.criteria?.false])[0],
    };
  }
  if (question.type === 'score') {
    const probabilities = shares(question.criteria);
    // The score is the average level, counted from 0 and weighted by share. Weights of 1, 1 and 13
    // give (1 + 26) / 15 = 1.8.
    return { score: probabilities.reduce((sum, share, level) => sum + share * level, 0), probabilities };
  }
  const options = Object.keys(question.criteria);
  // Entries put the option's name among its words. They come in the same order as the keys above,
  // so places match, and on a tie indexOf picks the earlier option.
  const probabilities = shares(Object.entries(question.criteria));
  return {
    choice: options[probabilities.indexOf(Math.max(...probabilities))],
    probabilities: Object.fromEntries(options.map((option, place) => [option, probabilities[place]])),
  };
}
