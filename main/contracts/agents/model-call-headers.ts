import { isUuid } from '../values/identifiers.ts';

// The headers of a model call, on its way from the engine's plugin through the relay to the inference gateway.

export const INFERENCE_DIAGNOSTIC_HEADERS = {
  /** One id for each prompt of a chat, kept across the engine's own retries. */
  inferenceOperationId: 'x-ostrel-inference-operation-id',
  /** One id for each upstream attempt, made by the relay. */
  inferenceAttemptId: 'x-ostrel-inference-attempt-id',
  nativeRetryCount: 'x-ostrel-native-retry-count',
} as const;

/** The plugin names the chat; the relay looks up its task and tells the gateway. */
export const MODEL_CALL_TASK_HEADERS = {
  chatSessionId: 'x-ostrel-chat-session-id',
  taskId: 'x-ostrel-task-id',
} as const;

export const USAGE_PROJECT_HEADER = 'x-ostrel-project-id';

export const PROMPT_CACHE_PLUGIN_HEADERS = {
  lineage: 'x-ostrel-prompt-lineage',
  events: 'x-ostrel-prompt-events',
} as const;

export const PROMPT_CACHE_GATEWAY_HEADERS = {
  lineage: 'x-ostrel-cache-lineage',
  parentRequestId: 'x-ostrel-cache-parent-request-id',
  expectedTokens: 'x-ostrel-cache-expected-tokens',
  breakAt: 'x-ostrel-cache-break-at',
  reasons: 'x-ostrel-cache-reasons',
  idleSeconds: 'x-ostrel-cache-idle-seconds',
} as const;

/** Changes of a prompt that only the plugin can see. */
export const PROMPT_CACHE_PLUGIN_EVENTS = [
  'capabilities_changed',
  'project_changed',
  'date_changed',
  'prune',
  'history_rewound',
  'compaction',
  'summary_recovered',
  'summary_missing',
] as const;
export type PromptCachePluginEvent = (typeof PROMPT_CACHE_PLUGIN_EVENTS)[number];

export type InferenceCorrelation = {
  readonly inferenceOperationId?: string;
  readonly nativeRetryCount?: number;
};

/** Reads the correlation from the headers of a request or a reply. Invalid values are left out. */
export function inferenceCorrelation(
  header: (name: string) => string | null | undefined,
): InferenceCorrelation {
  const inferenceOperationId = header(INFERENCE_DIAGNOSTIC_HEADERS.inferenceOperationId);
  const retries = header(INFERENCE_DIAGNOSTIC_HEADERS.nativeRetryCount) ?? '';
  return {
    ...(isUuid(inferenceOperationId) && { inferenceOperationId }),
    ...(/^\d{1,6}$/.test(retries) && { nativeRetryCount: Number(retries) }),
  };
}
