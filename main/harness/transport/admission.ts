/*
 * Sends a prompt to the engine and waits until the stored copy can be read back whole. Events
 * serve as cues to read again, and what the read finds decides the result. The wait has one
 * deadline, which the caller passes in and which can be computed from the attachments. If it runs
 * out after sending began, one more short read decides between success and the original error.
 */
import type { EngineEvent } from '../../contracts/engine/events.ts';
import type { EngineMessage } from '../../contracts/engine/parts.ts';
import { OpenCodeTransportError } from '../../contracts/harness/failures.ts';
import type { PrivateAttachment } from '../../contracts/harness/private-records.ts';
import { transportError, withEngineDeadline, type EngineClient } from './engine-client.ts';
import type { PreparedPrompt } from './prompt-parts.ts';

const PROMPT_ADMISSION_DEADLINE_MS = 15_000;
const PROMPT_ADMISSION_IMAGE_MS = 10_000;
const PROMPT_ADMISSION_CONFIRMATION_MS = 5_000;

export function promptAdmissionDeadlineMs(files: readonly PrivateAttachment[]): number {
  const images = files.filter(
    ({ dataUrl, mimeType }) => dataUrl !== undefined && mimeType.startsWith('image/'),
  );
  // Two images give 15,000 + 2 × 10,000 = 35,000 ms. Files of other types, or without a data URL,
  // add nothing.
  return PROMPT_ADMISSION_DEADLINE_MS + images.length * PROMPT_ADMISSION_IMAGE_MS;
}

/** Sends the prompt and returns it as the engine stored it. It listens first, so that no event about it is missed. */
export function waitForPromptAdmission(
  client: EngineClient,
  prompt: PreparedPrompt,
  milliseconds: number,
  send: (signal: AbortSignal) => Promise<unknown>,
): Promise<EngineMessage> {
  return withEngineDeadline(
    async (signal) => {
      let isSent = false;
      try {
        for await (const event of client.folderEvents(signal)) {
          // Before sending, everything but the connection notice is skipped. After it, everything
          // that is not about this message or its parts.
          if (isSent ? !concerns(event, prompt) : event.type !== 'server.connected') continue;
          if (!isSent) {
            // Set before the send is awaited, so that a send cut off by the deadline still counts
            // as possibly admitted.
            isSent = true;
            await send(signal);
          }
          const stored = await readBack(client, prompt, signal);
          if (stored) return stored;
        }
        throw new OpenCodeTransportError('unavailable');
      } catch (error) {
        // The signal is already aborted here, so the confirmation runs under a deadline of its
        // own.
        const stored = isSent && signal.aborted && (await confirmAdmission(client, prompt));
        if (stored) return stored;
        throw error;
      }
    },
    { milliseconds },
  );
}

function confirmAdmission(client: EngineClient, prompt: PreparedPrompt): Promise<EngineMessage | undefined> {
  const milliseconds = PROMPT_ADMISSION_CONFIRMATION_MS;
  // A failed confirmation becomes `undefined`, so the caller throws the error that it already had.
  return withEngineDeadline((signal) => readBack(client, prompt, signal), { milliseconds }).catch(
    () => undefined,
  );
}

function concerns({ type, properties }: EngineEvent, { sessionID, messageID }: PreparedPrompt): boolean {
  if (type === 'message.updated')
    return properties.info.sessionID === sessionID && properties.info.id === messageID;
  if (type !== 'message.part.updated') return false;
  return properties.part.sessionID === sessionID && properties.part.messageID === messageID;
}

/** Nothing while the prompt is not stored, or not all of it. */
async function readBack(
  client: EngineClient,
  prompt: PreparedPrompt,
  signal: AbortSignal,
): Promise<EngineMessage | undefined> {
  const { sessionID, messageID } = prompt;
  const message = await client
    .call('session.message', { sessionID, messageID }, signal)
    .catch((error: unknown) => {
      // Not found means not stored yet, and the wait goes on. Other failures end it.
      if (transportError(error).code !== 'not_found') throw error;
    });
  if (!message) return undefined;
  const { info, parts } = message;
  const textPart = parts.find(({ id }) => id === prompt.textPartId);
  const isOther = info.id !== messageID || info.sessionID !== sessionID || info.role !== 'user';
  // A missing text part may still arrive, but one with different text cannot become right, so it
  // fails at once.
  if (isOther || (textPart && (textPart.type !== 'text' || textPart.text !== prompt.text))) {
    throw new OpenCodeTransportError('invalid_response');
  }
  const isWhole = textPart && prompt.filePartIds.every((wanted) => parts.some(({ id }) => id === wanted));
  return isWhole ? message : undefined;
}
