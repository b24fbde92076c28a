/*
 * Holds what differs between the provider kinds when one complete text is asked for: the gateway
 * path, the request body and the place of the text in the answer. A caller picks an entry of
 * DIALECTS by the route's kind to send a prompt, then hands the parsed answer to the readers
 * below. Those readers for failure, finish reason and usage need no kind, because they try the
 * known field names in turn. Answers are unchecked JSON, so nested values pass through the record
 * helpers before a field is read.
 */
import {
  fieldsOf,
  isWholeNumberWithin,
  itemsOf,
  recordsOf,
  type PlainRecord,
} from '../../contracts/values/records.ts';
import type { GovernedModelRoute } from '../../governance/records.ts';

export interface TextPrompt {
  readonly model: string;
  readonly system: string | undefined;
  readonly user: string;
  readonly maxTokens: number;
  readonly reasoningOff: boolean;
}

/** How one kind of provider is asked for a single, complete text, and where its answer holds it. */
interface Dialect {
  path(model: string): string;
  body(prompt: TextPrompt): unknown;
  textPieces(answer: PlainRecord): readonly unknown[];
}

const first = (value: unknown) => fieldsOf(itemsOf(value)[0]);
const ofType = (type: string, value: unknown) => recordsOf(value).filter((entry) => entry['type'] === type);

/**
 * Keyed by the route's provider kind, so a new kind does not compile until it has a dialect here.
 */
export const DIALECTS: Readonly<Record<GovernedModelRoute['providerKind'], Dialect>> = {
  openai: {
    path: () => '/llm/v1/responses',
    // An undefined system prompt disappears when the body is serialized. reasoningOff is not read
    // here, in line with canSkipReasoning, which answers false for this kind.
    body: ({ model, system, user, maxTokens }) => ({
      model,
      instructions: system,
      input: user,
      max_output_tokens: maxTokens,
      stream: false,
    }),
    // The output list can hold items other than messages, and a message can hold parts other than
    // text, so both levels are filtered by type.
    textPieces: ({ output }) =>
      ofType('message', output).flatMap(({ content }) =>
        ofType('output_text', content).map(({ text }) => text),
      ),
  },
  anthropic: {
    path: () => '/llm/v1/messages',
    body: ({ model, system, user, maxTokens }) => ({
      model,
      system,
      messages: [{ role: 'user', content: user }],
      max_tokens: maxTokens,
      stream: false,
    }),
    textPieces: ({ content }) => ofType('text', content).map(({ text }) => text),
  },
  google: {
    // The model id is part of the path here, so it is encoded: a slash in it must not start a new
    // path segment.
    path: (model) => `/llm/v1beta/models/${encodeURIComponent(model)}:generateContent`,
    body: ({ system, user, maxTokens, reasoningOff }) => ({
      ...(system !== undefined && { systemInstruction: { parts: [{ text: system }] } }),
      contents: [{ role: 'user', parts: [{ text: user }] }],
      generationConfig: {
        maxOutputTokens: maxTokens,
        ...(reasoningOff && { thinkingConfig: { thinkingBudget: 0 } }),
      },
    }),
    // Parts marked as thought are the model's reasoning and must not end up in the text.
    textPieces: ({ candidates }) =>
      recordsOf(fieldsOf(first(candidates)['content'])['parts'])
        .filter(({ thought }) => !thought)
        .map(({ text }) => text),
  },
  custom: {
    path: () => '/llm/v1/chat/completions',
    body: ({ model, system, user, maxTokens, reasoningOff }) => ({
      model,
      messages: [
        ...(system === undefined ? [] : [{ role: 'system', content: system }]),
        { role: 'user', content: user },
      ],
      max_tokens: maxTokens,
      stream: false,
      ...(reasoningOff && { reasoning: { effort: 'none' } }),
    }),
    // The content may be missing or null; answerText drops whatever is not a string.
    textPieces: ({ choices }) => [fieldsOf(first(choices)['message'])['content']],
  },
};

/** The one custom provider that is known to take the switch. */
const REASONING_SWITCH_DOMAIN = 'openrouter.ai';

export function canSkipReasoning({ providerKind, baseUrl }: GovernedModelRoute): boolean {
  if (providerKind !== 'custom') return providerKind === 'google';
  // The dots on both sides make the match stop at a label boundary: "api.openrouter.ai" and
  // "openrouter.ai" match, "notopenrouter.ai" does not. An unparsable address yields ".undefined",
  // hence false.
  return `.${URL.parse(baseUrl ?? '')?.hostname}`.endsWith(`.${REASONING_SWITCH_DOMAIN}`);
}

const OUTPUT_LIMIT_REASONS: readonly unknown[] = ['length', 'max_tokens', 'max_output_tokens', 'MAX_TOKENS'];

function stopReason(answer: PlainRecord): unknown {
  return (
    first(answer['choices'])['finish_reason'] ??
    answer['stop_reason'] ??
    fieldsOf(answer['incomplete_details'])['reason'] ??
    first(answer['candidates'])['finishReason']
  );
}

/** Why an answer of any provider is no whole text; none when it is one. */
export function answerFailure(answer: PlainRecord): string | undefined {
  if (answer['status'] === 'failed') return 'provider_failed';
  // Tested before the status, because an incomplete answer that names the token limit should be
  // reported as output_limit, the more precise reason.
  if (OUTPUT_LIMIT_REASONS.includes(stopReason(answer))) return 'output_limit';
  return answer['status'] === 'incomplete' ? 'incomplete_output' : undefined;
}

/** For a title, a cut-off that only Google or OpenAI's details report is left to the title's own check. */
export function titleAnswerFailure({ status, stop_reason, choices }: PlainRecord): string | undefined {
  // The fields left out are incomplete_details and candidates, so a finishReason of MAX_TOKENS
  // goes unnoticed here, while a status of incomplete still counts as a failure.
  return answerFailure({ status, stop_reason, choices });
}

export function answerText(answer: PlainRecord, providerKind: GovernedModelRoute['providerKind']): string {
  const pieces = DIALECTS[providerKind].textPieces(answer);
  // Pieces are joined without a separator, since they are fragments of one text. No usable piece
  // gives an empty string, which callers must treat as no answer.
  return pieces
    .filter((piece) => typeof piece === 'string')
    .join('')
    .trim();
}

export function finishReason(answer: PlainRecord): string | null {
  // Falls back to the status where no stop reason is given, and is cut because the value comes
  // from outside and goes into error details.
  const reason = stopReason(answer) ?? answer['status'];
  return typeof reason === 'string' ? reason.slice(0, 40) : null;
}

export function reportedUsage(answer: PlainRecord) {
  const usage = fieldsOf(answer['usage']);
  const metadata = fieldsOf(answer['usageMetadata']);
  const details = fieldsOf(usage['completion_tokens_details'] ?? usage['output_tokens_details']);
  // A missing or malformed count becomes null, so it can't be mistaken for a reported 0. The ??
  // chains below keep a real 0 for the same reason.
  const count = (value: unknown) => (isWholeNumberWithin(value, 0, Infinity) ? value : null);
  return {
    input: count(usage['prompt_tokens'] ?? usage['input_tokens'] ?? metadata['promptTokenCount']),
    output: count(usage['completion_tokens'] ?? usage['output_tokens'] ?? metadata['candidatesTokenCount']),
    reasoning: count(details['reasoning_tokens'] ?? metadata['thoughtsTokenCount']),
  };
}
