/*
 * Makes desktop parsers out of the harness's own schemas, so the shape of a request is defined in
 * one place. The four requests are wrapped by `harnessField` alone, while an event must also keep
 * within a bound on its JSON size.
 */
import { HarnessEventSchema, type HarnessEvent } from '../../harness/contract/events.ts';
import { ListHarnessSessionsRequestSchema } from '../../harness/contract/sessions.ts';
import {
  LoadHarnessSessionUiStateRequestSchema,
  SaveHarnessSessionUiStateRequestSchema,
} from '../../harness/contract/ui-state.ts';
import { ListHarnessWorkspacesRequestSchema } from '../../harness/contract/workspaces.ts';
import { assertJsonBound, harnessField, parseHarnessSchema } from './fields.ts';
import { MAX_HARNESS_EVENT_JSON_CHARS } from './limits.ts';

export const parseListHarnessWorkspacesRequest = harnessField(ListHarnessWorkspacesRequestSchema);
export const parseListHarnessSessionsRequest = harnessField(ListHarnessSessionsRequestSchema);
export const parseLoadHarnessSessionUiStateRequest = harnessField(LoadHarnessSessionUiStateRequestSchema);
export const parseSaveHarnessSessionUiStateRequest = harnessField(SaveHarnessSessionUiStateRequestSchema);

export function parseHarnessEvent(value: unknown): HarnessEvent {
  // The size is checked before the schema runs, so an oversized event is turned away without being
  // validated field by field.
  assertJsonBound(value, MAX_HARNESS_EVENT_JSON_CHARS, 'Harness event');
  return parseHarnessSchema(HarnessEventSchema, value);
}
