/*
 * Describes the calls on tasks, from lists and comments to attachments, recurrences and agent
 * runs. A payload is parsed, spread into arguments by args, and the method's answer is checked by
 * value; entries that return task views, pages or mutation results also name a serializer for
 * them. Calls marked command are the ones that save a recurrence, execute a command or start and
 * reset agents. Optional entries state their own answer for a missing service, either a successful
 * null or a retryable failure.
 */
import { parseTaskAttachmentImage } from '../../product/comment-image.ts';
import { parseTaskRecurrence } from '../../automations/recurrence.ts';
import { productOk } from '../../product/result.ts';
import { HarnessSessionSchema } from '../../harness/sessions.ts';
import { parseAgentResourcesRequest, parseTaskAgentResources } from '../library/agent-resources.ts';
import { parseEligibleTaskMembers } from '../people/people.ts';
import {
  TASK_PLACEMENTS,
  named,
  nullable,
  nullableId,
  oneOf,
  optional,
  pageRequest,
  parseBoolean,
  parseEmptyPayload,
  parseId,
  parseNativeSaveResult,
  parseNullProductValue,
  parsePositiveRevision,
  record,
} from '../primitives/index.ts';
import {
  parseCascadeReopenPreview,
  parseTaskCommand,
  parseTaskMutationValue,
  serializeTaskMutationValue,
} from '../tasks/commands.ts';
import { parseTaskAttachmentDownloadInput, parseTaskCommentPage } from '../tasks/comments.ts';
import { parseTaskListQuery, parseTaskTemplateOptions } from '../tasks/queries.ts';
import { parseSaveTaskRecurrence, parseTaskRecurrences } from '../tasks/recurrences.ts';
import { parseTaskTitleSuggestion } from '../tasks/title-suggestion.ts';
import {
  parseTaskPage,
  parseTaskRetryRemaining,
  parseTaskView,
  serializeTaskPage,
  serializeTaskView,
} from '../tasks/views.ts';
import { operation, optionalOperation } from './operation.ts';
import { unavailableTaskExecutor } from './unavailable.ts';

const parseTask = record({ taskId: parseId });
/**
 * Shared by the launch, reset and relaunch calls, which need the revision the caller last saw
 * beside the task id.
 */
const parseVersionedTask = record({ taskId: parseId, expectedRevision: parsePositiveRevision });

/**
 * The arrow calls parse on its schema and passes the value alone, so nothing else that nullable
 * may hand to a reader gets through. A null answer is accepted without reaching the schema.
 */
const parseLaunchedChat = nullable((value) => HarnessSessionSchema.parse(value));
/**
 * Built once here for the relaunch call, whose answer may be null where the reset call needs a
 * view.
 */
const parseTaskOrNull = nullable(parseTaskView);

export const taskOperations = {
  'tasks.recurrences': operation(record({ taskId: nullableId }), {
    method: 'listTaskRecurrences',
    // The id may be null in this call, unlike in the other task calls, and the null is passed on
    // as it is.
    args: ({ taskId }) => [taskId],
    value: parseTaskRecurrences,
  }),
  'tasks.saveRecurrence': operation(record({ command: parseSaveTaskRecurrence }), {
    method: 'saveTaskRecurrence',
    args: ({ command }) => [command],
    value: parseTaskRecurrence,
    command: true,
  }),
  'tasks.comments': operation(record({ taskId: parseId, page: pageRequest(100) }), {
    method: 'listTaskComments',
    args: ({ taskId, page }) => [taskId, page],
    value: parseTaskCommentPage,
  }),
  'tasks.agentResources': operation(parseAgentResourcesRequest, {
    method: 'loadTaskAgentResources',
    // Without models the method is called with no arguments at all; with models it gets the whole
    // request. A method can thus tell the two cases apart by whether a request was given.
    args: (request) => (request.models === undefined ? [] : [request]),
    value: parseTaskAgentResources,
  }),
  'tasks.templates': operation(parseEmptyPayload, {
    method: 'listTaskTemplates',
    value: parseTaskTemplateOptions,
  }),
  'tasks.previewAttachment': operation(parseTaskAttachmentDownloadInput, {
    method: 'previewTaskAttachment',
    // The selection is passed as parsed, and the signal goes with it, as in the download call
    // below.
    args: (selection, signal) => [selection, signal],
    value: parseTaskAttachmentImage,
  }),
  'tasks.downloadAttachment': operation(parseTaskAttachmentDownloadInput, {
    method: 'downloadTaskAttachment',
    args: (selection, signal) => [selection, signal],
    value: parseNativeSaveResult,
  }),
  'tasks.eligibleMembers': operation(parseTask, {
    method: 'listEligibleTaskMembers',
    args: ({ taskId }) => [taskId],
    value: parseEligibleTaskMembers,
  }),
  'tasks.suggestTitle': optionalOperation(parseTask, {
    method: 'suggestTaskTitle',
    args: ({ taskId }) => [taskId],
    value: parseTaskTitleSuggestion,
    // A missing suggestion service is no failure to the caller: it gets a successful null.
    unserved: () => productOk(null),
    unservedWhenNull: true,
  }),
  'tasks.execute': operation(record({ command: parseTaskCommand }), {
    method: 'executeTask',
    args: ({ command }) => [command],
    value: parseTaskMutationValue,
    serialize: serializeTaskMutationValue,
    command: true,
  }),
  'tasks.launchAgent': optionalOperation(parseVersionedTask, {
    method: 'launchTaskAgent',
    args: ({ taskId, expectedRevision }) => [taskId, expectedRevision],
    value: parseLaunchedChat,
    command: true,
    // A failure and not null, because null is already a valid answer of parseLaunchedChat and
    // would hide that no executor was there.
    unserved: () => unavailableTaskExecutor,
  }),
  'tasks.resetAgent': optionalOperation(parseVersionedTask, {
    method: 'resetTaskAgent',
    args: ({ taskId, expectedRevision }) => [taskId, expectedRevision],
    value: parseTaskView,
    serialize: serializeTaskView,
    command: true,
    // The reader for this call demands a task view, so a successful null would not fit its answer.
    unserved: () => unavailableTaskExecutor,
  }),
  'tasks.relaunchUnstarted': optionalOperation(parseVersionedTask, {
    method: 'relaunchUnstartedTask',
    args: ({ taskId, expectedRevision }) => [taskId, expectedRevision],
    value: parseTaskOrNull,
    // serializeTaskView is only called with a view; a null answer short-circuits and stays null.
    serialize: (view) => view && serializeTaskView(view),
    command: true,
    // Here a missing service and a relaunch that yields no task look alike to the caller, both
    // being a successful null.
    unserved: () => productOk(null),
  }),
  'tasks.list': operation(record({ query: parseTaskListQuery }), {
    method: 'listTasks',
    args: ({ query }) => [query],
    value: parseTaskPage,
    serialize: serializeTaskPage,
  }),
  'tasks.load': operation(record({ taskId: parseId, fresh: optional(parseBoolean) }), {
    method: 'loadTask',
    // The flag travels inside an options object, and a missing one becomes false: a payload with
    // only a task id gives [taskId, { fresh: false }].
    args: ({ taskId, fresh = false }) => [taskId, { fresh }],
    value: parseTaskView,
    serialize: serializeTaskView,
  }),
  'tasks.previewCascadeReopen': operation(parseTask, {
    method: 'previewCascadeReopen',
    args: ({ taskId }) => [taskId],
    value: parseCascadeReopenPreview,
  }),
  'tasks.retryRemaining': optionalOperation(parseTask, {
    method: 'loadTaskRetryRemaining',
    args: ({ taskId }) => [taskId],
    value: parseTaskRetryRemaining,
    // Callers see null here instead of an error, as they do for a title suggestion.
    unserved: () => productOk(null),
    unservedWhenNull: true,
  }),
  'tasks.setPlacement': operation(
    record({ taskId: parseId, placement: named('task placement', oneOf(TASK_PLACEMENTS)) }),
    {
      method: 'setTaskPlacement',
      // The placement was narrowed to one of TASK_PLACEMENTS before it gets here, and the method's
      // answer must be null.
      args: ({ taskId, placement }) => [taskId, placement],
      value: parseNullProductValue,
    },
  ),
};
