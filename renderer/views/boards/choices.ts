import type { WorkflowEntityIcon } from '../../../main/contracts/boards/elements.ts';
import { useReading } from '../../data/context.tsx';

export interface BoardChoice {
  readonly branchId: string;
  readonly title: string;
  readonly icon: WorkflowEntityIcon;
  /** What its items are; the library does not say. */
  readonly entity: string | null;
  readonly used: boolean;
}

const MOST = 50;

/** The boards with items, then the templates whose board nobody has used yet. */
export function useBoardChoices() {
  const used = useReading('workflowBoards.request', {
    action: 'catalogue',
    lifecycle: 'active',
    includeUnassigned: true,
    query: '',
    after: null,
    limit: MOST,
  });
  const templates = useReading('library.list', {
    componentType: 'workflow_template',
    page: { cursor: null, limit: MOST },
  });
  const boards = (used.value?.catalogue ?? []).flatMap(({ pipeline }): readonly BoardChoice[] => {
    if (!pipeline) return [];
    const { branchId, branchTitle: title, entityIcon: icon, entityName: entity } = pipeline;
    return [{ branchId, title, icon, entity, used: true }];
  });
  const known = new Set(boards.map(({ branchId }) => branchId));
  // Only a template with a board has an icon for its items.
  const unused = (templates.value?.items ?? []).flatMap(({ id, title, entityIcon }) =>
    entityIcon && !known.has(id)
      ? [{ branchId: id, title, icon: entityIcon, entity: null, used: false }]
      : [],
  );
  return {
    choices: [...boards, ...unused],
    read: used.value !== undefined && (templates.value !== undefined || templates.fault !== null),
    // Without a connection the library still knows the boards.
    fault: used.fault && (templates.fault ?? (unused.length === 0 ? used.fault : null)),
    reload: () => {
      used.reload();
      templates.reload();
    },
  };
}
