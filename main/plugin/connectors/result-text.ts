import { CapabilityFailureEnvelopeSchema } from '../../contracts/agents/failures.ts';
import { parseJson } from '../../contracts/values/json.ts';
import { fieldsOf, itemsOf } from '../../contracts/values/records.ts';

/** An MCP tool result as the one text that the agent reads. A failure is JSON, from which the chat tells its reason. */
export function connectorResultText(result: unknown): string {
  const { content, structuredContent, isError } = fieldsOf(result);
  const texts = itemsOf(content).map((block) => {
    const { type, text } = fieldsOf(block);
    return type === 'text' && typeof text === 'string' ? text : JSON.stringify(block);
  });
  if (isError === true) {
    const [only = ''] = texts.length === 1 ? texts : [];
    return CapabilityFailureEnvelopeSchema.safeParse(parseJson(only)).success ? only : JSON.stringify(result);
  }
  // Most servers say the same in both places.
  const structured = structuredContent === undefined ? [] : [JSON.stringify(structuredContent)];
  return (
    [...texts, ...structured.filter((text) => !texts.includes(text))].join('\n\n') ||
    'The tool returned nothing.'
  );
}
