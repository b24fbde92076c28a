/*
 * Provides readers for data that crosses the desktop IPC boundary: requests to list workspaces and
 * sessions, requests to load and save a session's UI state, and harness events. The requests go
 * straight to their schemas, while an event is also bounded in size.
 */
import { HarnessEventSchema, type HarnessEvent } from '../harness/events.ts';
import { ListHarnessSessionsRequestSchema } from '../harness/sessions.ts';
import {
  LoadHarnessSessionUiStateRequestSchema,
  SaveHarnessSessionUiStateRequestSchema,
} from '../harness/ui-state.ts';
import { ListHarnessWorkspacesRequestSchema } from '../harness/workspaces.ts';
import { assertJsonBound, harnessField, parseHarnessSchema } from './fields.ts';
import { MAX_HARNESS_EVENT_JSON_CHARS } from './limits.ts';

export const parseListHarnessWorkspacesRequest = harnessField(ListHarnessWorkspacesRequestSchema);
export const parseListHarnessSessionsRequest = harnessField(ListHarnessSessionsRequestSchema);
export const parseLoadHarnessSessionUiStateRequest = harnessField(LoadHarnessSessionUiStateRequestSchema);
export const parseSaveHarnessSessionUiStateRequest = harnessField(SaveHarnessSessionUiStateRequestSchema);

export function parseHarnessEvent(value: unknown): HarnessEvent {
  // Measured before the schema runs, so an oversized event is refused without being walked member
  // by member.
  assertJsonBound(value, MAX_HARNESS_EVENT_JSON_CHARS, 'Harness event');
  return parseHarnessSchema(HarnessEventSchema, value);
}
