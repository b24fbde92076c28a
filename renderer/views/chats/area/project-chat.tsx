/*
 * Builds the chat of a project's views together with the list of things on show that its messages
 * can refer to. The route picks the variant: with a workflowId the title of that item is read and
 * the chat is bound to the item, otherwise to the project alone. Both variants pass one list of
 * candidates through the same availability filter. The button for an item's panel has no link to
 * the chat itself; it acts through the shared height cell.
 */
import { MessagesSquare } from 'lucide-react';
import type { ProjectView } from '../../../../main/contracts/product-api/projects/views.ts';
import type { WorkflowId } from '../../../../main/contracts/values/identifiers.ts';
import { cutText } from '../../../../main/contracts/values/text.ts';
import { useNavigation } from '../../../app/route.tsx';
import { useReading } from '../../../data/context.tsx';
import { useTexts } from '../../../i18n/context.tsx';
import { Button } from '../../../parts/button.tsx';
import { resourceKindAvailable } from '../../../rules/resources.ts';
import { AreaChat } from './area-chat.tsx';
import { resizeAreaChat, useAreaChatHeight } from './height.ts';
import type { Resource } from './resources.ts';

/**
 * Limits the title handed over as the item's name. The resource label keeps the uncut title, which
 * viewNote shortens to its own 200.
 */
const MAX_TITLE_LENGTH = 120;

interface ProjectChatProps {
  readonly project: ProjectView;
  /** The workflow template whose board is shown. */
  readonly board?: { readonly branchId: string; readonly title: string } | undefined;
}

/** The chat of Map and Monitor: about the project, or about the item that is open. */
export function ProjectChat(props: ProjectChatProps) {
  const { workflowId } = useNavigation().route;
  // Called before the branch because a hook may not depend on a condition. With an item open this
  // list goes unused, and ItemChat builds its own with the title.
  const resources = useResources(props, null);
  if (workflowId !== undefined) return <ItemChat {...props} workflowId={workflowId} />;
  return <AreaChat project={props.project} resources={resources} />;
}

/**
 * A component of its own, so that the reading hook runs only where there is a workflowId to read.
 */
function ItemChat({ workflowId, ...props }: ProjectChatProps & { readonly workflowId: string }) {
  const title = useReading('workflows.load', { workflowId }).value?.title;
  const resources = useResources(props, title ?? null);
  // Until the title has loaded, item is falsy and the prop is left out below, so AreaChat gets the
  // project and the resources alone.
  const item = title && { title: cutText(title, MAX_TITLE_LENGTH), workflowRunId: workflowId as WorkflowId };
  return <AreaChat project={props.project} resources={resources} {...(item && { item })} />;
}

function useResources({ project, board }: ProjectChatProps, itemTitle: string | null): readonly Resource[] {
  const { t } = useTexts();
  const { workflowId = null, taskId = null } = useNavigation().route;
  const branchId = board?.branchId ?? null;
  const all: readonly Resource[] = [
    { kind: 'projects', label: project.name, reference: { projectId: project.id } },
    { kind: 'workflow_templates', label: board?.title ?? '', reference: { branchId } },
    {
      kind: 'workflow_cards',
      label: itemTitle ?? t('chats.resources.cards'),
      reference: { workflowId, branchId },
    },
    { kind: 'workflow_members', label: t('chats.resources.members'), reference: { workflowId } },
    { kind: 'task_comments', label: t('chats.resources.comments'), reference: { taskId } },
  ];
  // A workflowId in the route does not make the item known: workflowKnown stays false until its
  // title has been read, and the filter gets both facts.
  const context = { workflowKnown: itemTitle !== null, workflowId, taskId, branchId };
  return all.filter(({ kind }) => resourceKindAvailable(kind, context));
}

/** In an item's panel: leads to the item's chat at the lower edge. */
export function ItemChatButton() {
  const { t } = useTexts();
  const heights = useAreaChatHeight();
  return (
    <Button small look="quiet" onClick={() => resizeAreaChat(heights, 'half')}>
      <MessagesSquare size={14} strokeWidth={1.75} aria-hidden="true" />
      {t('chats.area.item')}
    </Button>
  );
}
