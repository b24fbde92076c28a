/*
 * Shows a project's workflows as a list that grows page by page, each row a button that opens its
 * workflow. The page source tells the shared paging hook how to ask for a page and how to tell
 * items apart; the component turns the hook's state into a skeleton, a failure, an empty notice or
 * the list. A fault replaces the view only while there are no items; later it shows at the end of
 * the list, and the rows stay.
 */
import { Workflow } from 'lucide-react';
import { useNavigation } from '../../app/route.tsx';
import { usePages, type PageSource } from '../../data/pages.ts';
import type { ValueOf } from '../../data/readings.ts';
import { useTexts } from '../../i18n/context.tsx';
import { People } from '../../parts/marks.tsx';
import { ReadOn } from '../../parts/read-on.tsx';
import { Empty, Failure, SkeletonRows } from '../../parts/states.tsx';
import { moveWithArrows } from '../home/row-keys.ts';
import { projectFaultText } from './commands.ts';
import css from './project.module.css';

type Listed = ValueOf<'workflows.list'>['items'][number];
type Query = { readonly projectId: string };

const WORKFLOWS: PageSource<'workflows.list', Query, Listed> = {
  name: 'workflows.list',
  request: ({ projectId }, cursor) => ({ lifecycle: 'active', projectId, page: { cursor, limit: 50 } }),
  read: (page) => page,
  idOf: ({ id }) => id,
};

/** The running workflows of one project, the last changed first. */
export function ProjectWorkflows({ projectId }: { readonly projectId: string }) {
  const { t } = useTexts();
  const { items, more, first, fault, readMore, reload } = usePages(WORKFLOWS, { projectId });
  if (items.length === 0) {
    if (fault) {
      return <Failure title={t('workflows.listFailed')} text={projectFaultText(t, fault)} onRetry={reload} />;
    }
    // The fault is looked at before this, so a failed first read offers its retry and not an
    // endless skeleton.
    if (first) return <SkeletonRows count={4} />;
    return <Empty small icon={Workflow} title={t('projects.noWorkflows')} />;
  }
  return (
    <ul onKeyDown={moveWithArrows}>
      {items.map((workflow) => (
        <li key={workflow.id}>
          <WorkflowRow workflow={workflow} />
        </li>
      ))}
      {more && (
        <li>
          <ReadOn failed={fault !== null} text={t('workflows.moreFailed')} onMore={readMore} />
        </li>
      )}
    </ul>
  );
}

function WorkflowRow({ workflow }: { readonly workflow: Listed }) {
  const { t } = useTexts();
  const { go } = useNavigation();
  // The row is headed by `itemTitle`, or by `title` if that is absent. Both appear only when they
  // differ: "A" with "B" shows "B" in small beside "A", "A" with "A" shows one.
  const { id, title, itemTitle, totalTaskCount: total, finalTaskCount: done, collaborators } = workflow;
  return (
    <button
      type="button"
      data-row
      className={css.row}
      onClick={() => go({ view: 'workflows', workflowId: id })}
    >
      <span className={css.name}>
        <span>{itemTitle ?? title}</span>
        {itemTitle !== undefined && itemTitle !== title && <small>{title}</small>}
      </span>
      <span className={css.fact}>{t('workflows.progress', { done, total })}</span>
      <People people={collaborators} />
    </button>
  );
}
