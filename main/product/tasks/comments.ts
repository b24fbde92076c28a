/*
 * Turns a stored comment into the view that members get. The caller supplies the map of people, so
 * nothing is loaded here and the same input gives the same view. The body passes through a
 * separate step that shortens one kind of old notice and leaves other text as it is.
 */
import { taskCommentAttachmentId } from '../../cloud-client/transfers.ts';
import type { PersonView } from '../../contracts/product-api/people/people.ts';
import type { TaskCommentView } from '../../contracts/product-api/tasks/comments.ts';
import { shownFileName } from '../../contracts/values/text.ts';
import type { TaskComment } from '../../repositories/records.ts';
import { unavailablePerson } from '../people/display-person.ts';

const AGENT_NOTICE =
  /^(?:Ostrel marked this task as needing review after local agent execution\.|Local agent execution failed and the task needs review\.|Local agent execution ended without explicit completion and the task needs review\.)\n/;
/**
 * The lookahead leaves the line break after this line in place, because CORRELATION_LINE must
 * begin with one. "\nRetry may help: no\nCorrelation: x" first becomes "\nCorrelation: x" and then
 * nothing.
 */
const RETRY_LINE = /\nRetry may help: (?:yes|no)(?=\n|$)/;
const CORRELATION_LINE = /\nCorrelation: [^\r\n]{1,200}$/;

export function mapComment(comment: TaskComment, people: ReadonlyMap<string, PersonView>): TaskCommentView {
  const { id, kind, authorUserId, createdAt } = comment;
  return {
    id,
    kind,
    author: authorUserId === null ? null : (people.get(authorUserId) ?? unavailablePerson(authorUserId)),
    sessionName: kind === 'automated' ? comment.sessionName : null,
    body: taskCommentBody(comment),
    attachments: comment.attachments.map(({ objectKey, fileName, mimeType, byteSize }) => ({
      id: taskCommentAttachmentId(id, objectKey),
      name: shownFileName(fileName),
      mediaType: mimeType,
      byteSize,
    })),
    createdAt,
  };
}

/** Older notices of agents end in lines that were written for support, not for members. */
function taskCommentBody({ body, kind, sessionName, authorUserId }: TaskComment): string {
  // All three conditions must hold, so a member who pastes the same words keeps the whole text.
  const isNotice = kind === 'automated' && sessionName === null && authorUserId === null;
  if (!isNotice || !AGENT_NOTICE.test(body)) return body;
  return body.replace(RETRY_LINE, '').replace(CORRELATION_LINE, '');
}
