import { useEffect } from 'react';
import type { WorkflowEntityIcon } from '../../../main/contracts/boards/elements.ts';
import { useReading } from '../../data/context.tsx';
import { useKeptState } from '../../data/kept.tsx';
import { distinctNames } from '../library/items.ts';
import { useOrigins } from '../library/origins.ts';
import { itemRequest } from './requests.ts';

/** Under which the chosen board is kept. */
const BOARD_KEY = 'monitor-board';

interface ChosenBoard {
  readonly branchId: string;
  /** Where it was chosen; undefined when it came with an item. */
  readonly projectId: string | undefined;
}

interface BoardChoice {
  readonly branchId: string;
  readonly title: string;
  readonly icon: WorkflowEntityIcon;
  /** What its items are; the library does not say. */
  readonly entity: string | null;
  readonly used: boolean;
}

const MOST = 50;

/** The boards with items in a project, then the templates whose board nobody has used there yet. */
export function useBoardChoices(projectId: string | undefined) {
  const used = useReading('workflowBoards.request', {
    action: 'catalogue',
    ...(projectId !== undefined && { projectId }),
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
  const originOf = useOrigins();
  const boards = (used.value?.catalogue ?? []).flatMap((entry): readonly BoardChoice[] => {
    const { pipeline, templateBranchId, title: name } = entry;
    // A board whose template the backend keeps back still has its items, and goes by their title.
    if (!pipeline)
      return templateBranchId
        ? [{ branchId: templateBranchId, title: name, icon: 'box', entity: null, used: true }]
        : [];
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
  const choices = [...boards, ...unused];
  const items = new Map(templates.value?.items.map((item) => [item.id, item]));
  const names = distinctNames(
    choices,
    ({ title }) => title,
    ({ branchId }) => {
      const item = items.get(branchId);
      return item && originOf(item);
    },
  );
  return {
    choices: choices.map((choice) => ({ ...choice, title: names.get(choice) ?? choice.title })),
    read: used.value !== undefined && (templates.value !== undefined || templates.fault !== null),
    // Without a connection the library still knows the boards.
    fault: used.fault && (templates.fault ?? (unused.length === 0 ? used.fault : null)),
    reload: () => {
      used.reload();
      templates.reload();
    },
  };
}

/** What the items of a board are called, also while the project has none on it. */
export function useEntityName(board: BoardChoice | undefined): string | null | undefined {
  const { value } = useReading(
    'workflowBoards.request',
    board?.entity === null ? { action: 'template.status', branchId: board.branchId } : itemRequest(null),
  );
  return board?.entity ?? value?.boardCompatibility?.entity.name;
}

/** The board to show for a project, with all others to choose from. */
export function useShownBoard(projectId: string | undefined) {
  const { choices, ...reading } = useBoardChoices(projectId);
  const [chosen, choose] = useKeptState<ChosenBoard | null>(BOARD_KEY, () => null);
  const [first, setFirst] = useKeptState<ChosenBoard | null>('monitor-first-board', () => null);
  const nearest = useNearestBoard(projectId);
  const find = (branchId: string) => choices.find((choice) => choice.branchId === branchId);
  // What was chosen elsewhere says nothing about a project that does not use it.
  const board =
    choices.find(
      ({ branchId, used }) => branchId === chosen?.branchId && (used || chosen.projectId === projectId),
    ) ??
    (first && first.projectId === projectId ? find(first.branchId) : undefined) ??
    (nearest && (find(nearest.branchId) ?? nearest)) ??
    choices.find(({ used }) => used);
  // Until the member chooses, no colleague's work on another board takes its place.
  const shownId = board?.used ? board.branchId : undefined;
  useEffect(() => {
    if (shownId !== undefined) setFirst({ branchId: shownId, projectId });
  }, [shownId, projectId, setFirst]);
  return {
    ...reading,
    choices,
    board,
    choose: (branchId: string | null) => choose(branchId === null ? null : { branchId, projectId }),
    /** The item's project becomes the current one only after this. */
    chooseOfItem: (branchId: string) => choose({ branchId, projectId: undefined }),
  };
}

/**
 * A board that this computer knows by itself: the one of the project's first item. It shows while the cloud still lists
 * all of them.
 */
function useNearestBoard(projectId: string | undefined): BoardChoice | null {
  const { value } = useReading('workflows.list', {
    lifecycle: 'active',
    page: { cursor: null, limit: 1 },
    ...(projectId !== undefined && { projectId }),
  });
  // Without an item the answer is none.
  const { value: found } = useReading('workflowBoards.request', itemRequest(value?.items[0]?.id ?? null));
  const item = found?.context;
  if (!item) return null;
  const { name: entity, icon } = item.definition.entity;
  return { branchId: item.branchId, title: entity, icon, entity, used: true };
}
