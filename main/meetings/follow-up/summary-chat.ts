import type { MeetingRecord } from '../../contracts/meetings/records.ts';
import { meetingSummaryPrompt } from '../../contracts/meetings/summary-prompt.ts';
import { cutText } from '../../contracts/values/text.ts';

const TITLE_MAX = 240;
const SUMMARY_WORD: ReadonlyMap<string | undefined, string> = new Map([
  ['es', 'resumen'],
  ['fr', 'résumé'],
  ['de', 'Zusammenfassung'],
  ['nl', 'samenvatting'],
  ['pt', 'resumo'],
]);

export class MeetingSummaryChatError extends Error {
  override readonly name = 'MeetingSummaryChatError';
  readonly code: 'no_private_project' | 'no_model' | 'signed_out';

  constructor(code: MeetingSummaryChatError['code']) {
    super(`The meeting summary chat could not start: ${code}`);
    this.code = code;
  }
}

export class MeetingSummaryRelayError extends Error {
  override readonly name = 'MeetingSummaryRelayError';
  readonly code: string;

  constructor({ code, message }: { readonly code: string; readonly message: string }) {
    super(message);
    this.code = code;
  }
}

export interface SummaryChatPorts {
  privateProjectId(): string | null;
  defaultModelId(): Promise<string | null>;
  createChat(projectId: string, title: string): Promise<string>;
  /** Null when the chat has been deleted. */
  hasMessages(sessionId: string): Promise<boolean | null>;
  send(sessionId: string, text: string, modelId: string): Promise<void>;
  /** Whether the agent has still to answer, or is at it. */
  isWorking(sessionId: string): Promise<boolean>;
  /** Whether the summary's file is there, written since the meeting. */
  isWritten(meeting: MeetingRecord): Promise<boolean>;
}

/** The chat that an earlier attempt created, and where a new one is noted for the next attempt. */
interface KeptChat {
  readonly id: string | null;
  keep(id: string): void;
}

/** Returns the chat's session id once the agent has the prompt. However often it fails, a meeting gets one chat. */
export async function startMeetingSummaryChat(
  ports: SummaryChatPorts,
  meeting: MeetingRecord,
  locale: string,
  kept: KeptChat,
): Promise<string> {
  const projectId = ports.privateProjectId();
  if (projectId === null) throw new MeetingSummaryChatError('no_private_project');
  const modelId = await ports.defaultModelId();
  if (modelId === null) throw new MeetingSummaryChatError('no_model');
  const wasSent = kept.id === null ? null : await ports.hasMessages(kept.id);
  let sessionId = wasSent === null ? null : kept.id;
  if (sessionId === null) {
    sessionId = await ports.createChat(projectId, meetingSummaryTitle(meeting.title, locale));
    kept.keep(sessionId);
  }
  if (!wasSent) await ports.send(sessionId, meetingSummaryPrompt(meeting, locale), modelId);
  return sessionId;
}

export function meetingSummaryTitle(title: string, locale: string): string {
  const suffix = ` · ${SUMMARY_WORD.get(locale.split('-')[0]) ?? 'summary'}`;
  return cutText(title.trim() || 'Meeting', TITLE_MAX - suffix.length) + suffix;
}
