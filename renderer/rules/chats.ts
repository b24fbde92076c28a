import { LayoutDashboard, CalendarDays, Mail, Route, type LucideIcon } from 'lucide-react';
import { compareCodeUnits, cutWhole } from '../../main/contracts/values/text.ts';
import type { RespondToHarnessQuestionRequest } from '../../main/contracts/harness/questions.ts';
import type { IpcResult } from '../../main/contracts/ipc/envelope.ts';
import type { PlainTextKey } from '../i18n/texts.ts';

const PREVIEW_LENGTH = 400;

interface ListedMessage {
  readonly role: string;
  readonly summary: boolean;
  readonly createdAt: string;
  readonly parts: readonly ({ readonly kind: string } | TextPart)[];
}

interface TextPart {
  readonly kind: 'text';
  readonly text: string;
  readonly synthetic: boolean;
  readonly ignored: boolean;
}

/** What the agent said last, short enough for a card. */
export function lastAssistantText(messages: readonly ListedMessage[]): string | null {
  const newestFirst = messages.toSorted((left, right) => compareCodeUnits(right.createdAt, left.createdAt));
  for (const { role, summary, parts } of newestFirst) {
    if (role !== 'assistant' || summary) continue;
    const text = parts
      .filter((part): part is TextPart => part.kind === 'text')
      .flatMap((part) => (part.synthetic || part.ignored ? [] : part.text.trim() || []))
      .join('\n\n');
    if (text.length > PREVIEW_LENGTH) return `${cutWhole(text, PREVIEW_LENGTH).trimEnd()}…`;
    if (text !== '') return text;
  }
  return null;
}

type Answers = RespondToHarnessQuestionRequest['answers'];
type Question = Pick<RespondToHarnessQuestionRequest, 'questionId' | 'sessionId'>;

interface QuestionDesk {
  /** Null while the harness is not there. */
  readonly respond: ((request: RespondToHarnessQuestionRequest) => Promise<IpcResult<unknown>>) | null;
  /** The ids of the questions whose answer is on its way. */
  readonly answering: Set<string>;
  readonly onAnswered: (questionId: string, answers: Answers) => void;
  readonly showError: (text: string) => void;
}

/** Sends the member's answers once, and tells whether the agent has got them. */
export async function answerQuestion(
  { questionId, sessionId }: Question,
  answers: Answers,
  fallback: string,
  { respond, answering, onAnswered, showError }: QuestionDesk,
): Promise<boolean> {
  if (!respond || answering.has(questionId)) return false;
  answering.add(questionId);
  try {
    const answer = await respond({ schemaVersion: 1, questionId, sessionId, answers });
    if (answer.ok) onAnswered(questionId, answers);
    else showError(answer.error.message || fallback);
    return answer.ok;
  } catch {
    showError(fallback);
    return false;
  } finally {
    answering.delete(questionId);
  }
}

interface OriginChip {
  readonly icon: LucideIcon;
  readonly label: PlainTextKey;
}

/** Says in the chat view from which other area the open chat came. */
export function chatOriginChip(view: string, area: string | null): readonly [OriginChip] | null {
  if (view !== 'chat' || area === null) return null;
  switch (area) {
    case 'monitor':
      return [{ icon: LayoutDashboard, label: 'navigation.monitor' }];
    case 'email':
      return [{ icon: Mail, label: 'navigation.email' }];
    case 'calendar':
      return [{ icon: CalendarDays, label: 'navigation.calendar' }];
    default:
      return [{ icon: Route, label: 'navigation.map' }];
  }
}
