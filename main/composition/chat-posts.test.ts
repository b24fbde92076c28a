/*
 * Checks which model a delivered message is sent with, by running the real delivery against a fake
 * relay and a test policy. The helper returns the models of the messages sent, once for a
 * permitted model and once after its withdrawal.
 */
import { expect, test } from 'vitest';
import { scope } from '../chat/testing/device.ts';
import { MODEL, SMALL_MODEL, TestPolicy } from '../chat/testing/policy.ts';
import type { LocalDataScope } from '../contracts/cloud/local-data.ts';
import { createChatPosts } from './chat-posts.ts';

/** The model with which a message goes into a chat whose last answer came from `lastModel`. */
async function modelOfPost(policy: TestPolicy, lastModel: string) {
  const sent: { selectedModelId?: string }[] = [];
  // The whole shape is needed, because `recentMessages` parses it with the message schema and
  // would throw on a missing field.
  const answer = {
    schemaVersion: 1,
    id: 'msg_1',
    sessionId: 'ses_to',
    parentMessageId: null,
    role: 'assistant',
    parts: [],
    state: 'complete',
    agentName: null,
    modelId: lastModel,
    createdAt: '2031-01-01T00:00:00.000Z',
    completedAt: null,
    finishReason: null,
    tokenUsage: null,
    error: null,
    summary: false,
  };
  const { delivery } = createChatPosts({
    catalog: policy.catalogue(),
    projects: {
      bindings: {},
      chats: {
        chatBinding: async (_scope: LocalDataScope, sessionId: string) => ({
          sessionId,
          title: sessionId,
          lifecycle: 'active',
          parentSessionId: null,
        }),
      },
      projectChats: { effectiveProjectId: () => 'project' },
    },
    // Plays both sides: it notes what is sent and answers a request for messages with the one
    // prepared answer.
    relay: () => ({
      async invoke({ operation, payload }: { operation: string; payload: object }) {
        if (operation === 'messages.send') sent.push(payload);
        return { ok: true, value: operation === 'messages.list' ? [answer] : null };
      },
    }),
  } as never);
  await delivery.deliver(scope, { fromSessionId: 'ses_from', toSessionId: 'ses_to', text: 'Hello' });
  // A list, so the expectation also fails if the message went out twice or not at all.
  return sent.map(({ selectedModelId }) => selectedModelId);
}

test('a message continues with the chat’s model, and with the default one once that is withdrawn', async () => {
  const policy = new TestPolicy();
  expect(await modelOfPost(policy, SMALL_MODEL)).toEqual([SMALL_MODEL]);
  // Takes effect in the next call, where `modelOfPost` asks the policy for a new catalogue.
  policy.modelIds = [MODEL];
  expect(await modelOfPost(policy, SMALL_MODEL)).toEqual([MODEL]);
});
