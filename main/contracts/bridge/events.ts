/*
 * Builds the union of events for a browser, told apart by kind. Plain events come from the harness
 * unchanged; those with sessions, messages, parts or tools are built anew with the browser's own
 * records.
 */
import { z } from 'zod';
import { approvalResponse } from '../harness/approvals.ts';
import { event, plainEventSchemas, toolActivityFields } from '../harness/events.ts';
import { HarnessMessageIdSchema, HarnessSessionIdSchema } from '../harness/identifiers.ts';
import {
  RuntimeBridgeMessagePartSchema,
  RuntimeBridgeMessageSchema,
  RuntimeBridgeSessionSchema,
  toolIdentity,
} from './chats.ts';

/**
 * Picks three fields, so the resolved event does not take on whatever else the response record
 * holds.
 */
const { approvalId, sessionId, decision } = approvalResponse.shape;

/** What a "harness.event" envelope carries. */
export const RuntimeBridgeEventSchema = z.discriminatedUnion('kind', [
  ...plainEventSchemas,
  event('session.upserted', { session: RuntimeBridgeSessionSchema }),
  event('message.upserted', { message: RuntimeBridgeMessageSchema }),
  event('message.part.upserted', {
    sessionId: HarnessSessionIdSchema,
    messageId: HarnessMessageIdSchema,
    part: RuntimeBridgeMessagePartSchema,
  }),
  event('tool.activity', { ...toolActivityFields, ...toolIdentity }),
  event('approval.resolved', { sessionId, approvalId, decision }),
]);
