/*
 * Picks the cards for whatever one tool call has produced and passes each its data from the call,
 * along with the session where a card needs it.
 */
import { memo } from 'react';
import type { HarnessToolPart } from '../../../../main/contracts/harness/messages.ts';
import type { HarnessSession } from '../../../../main/contracts/harness/sessions.ts';
import { InlineUi } from '../inline/inline-ui.tsx';
import { MemoryFact } from './memory-fact.tsx';
import { AutomationCard, TaskCard, TemplateCard, WorkflowRunCard } from './receipts.tsx';

/** What a finished tool call has made, one line for each kind. It stays in view when the steps are folded. */
export const ResultCards = memo(function ResultCards({
  session,
  part,
}: {
  readonly session: HarnessSession;
  readonly part: HarnessToolPart;
}) {
  // The kinds are checked independently, so a part with several shows several cards, in this
  // order. Of a list only the first entry is shown, and a missing or empty list yields nothing.
  return (
    <>
      {part.taskCards?.[0] && <TaskCard card={part.taskCards[0]} />}
      {part.workflowRunCards?.[0] && <WorkflowRunCard card={part.workflowRunCards[0]} />}
      {part.automationCards?.[0] && (
        <AutomationCard card={part.automationCards[0]} chatProjectId={session.projectId} />
      )}
      {part.templateCards?.[0] && <TemplateCard card={part.templateCards[0]} />}
      {part.memoryFact && <MemoryFact session={session} id={part.id} card={part.memoryFact} />}
      {part.inlineUi && <InlineUi session={session} id={part.id} program={part.inlineUi.program} />}
    </>
  );
});
