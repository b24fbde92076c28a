/*
 * Lists the items at one stage of a workflow in a panel. StageItems makes one query for each
 * branch of the workflow, and Items reads that query page by page and draws a button for every
 * card. The pages come from the source the boards use, extended here by the project.
 */
import { X } from 'lucide-react';
import type { BuildStage, BuildWorkflow } from '../../../main/contracts/boards/build-overview.ts';
import { useAccount } from '../../app/account.tsx';
import { usePages, type PageSource } from '../../data/pages.ts';
import { useTexts } from '../../i18n/context.tsx';
import { IconButton, LinkButton } from '../../parts/button.tsx';
import { ReadOn } from '../../parts/read-on.tsx';
import { StageIcon } from '../../parts/stage.tsx';
import { SkeletonRows } from '../../parts/states.tsx';
import { StatusIcon } from '../../parts/status.tsx';
import { cardFoot } from '../boards/foot.ts';
import { CARDS, type BoardFilter, type Card } from '../boards/requests.ts';
import { moveWithArrows } from '../home/row-keys.ts';
import css from './map.module.css';

/**
 * The filter of the boards together with the project; stateId is the id of the stage.
 */
type Query = BoardFilter & { readonly stateId: string; readonly projectId: string };

/**
 * Takes everything from CARDS except how a request is built.
 */
const PROJECT_CARDS: PageSource<'workflowBoards.request', Query, Card> = {
  ...CARDS,
  // CARDS.request gets the filter without projectId, which is then added to the request it made.
  // Each page goes through here, so later pages stay within the project too.
  request: ({ projectId, ...filter }, after) => ({ ...CARDS.request(filter, after), projectId }),
};

interface StageItemsProps {
  readonly projectId: string;
  /**
   * Its branchId comes first and olderBranchIds follow. Each branch has its own list with its own
   * paging, so a branch that fails does not hide the items of the others.
   */
  readonly workflow: BuildWorkflow;
  readonly stage: BuildStage;
  readonly mine: boolean;
  /**
   * Gets the workflowId of the chosen card, not the id of the workflow whose stage is shown.
   */
  readonly onOpen: (workflowId: string) => void;
  readonly onClose: () => void;
}

/** What is at one stage, whichever version of the workflow it follows. */
export function StageItems({ projectId, workflow, stage, mine, onOpen, onClose }: StageItemsProps) {
  const { t } = useTexts();
  return (
    <div className={css.panel}>
      <div className={css.bar}>
        <h2>
          <StageIcon look={stage} />
          {stage.name}
        </h2>
        <IconButton small icon={X} label={t('common.close')} onClick={onClose} />
      </div>
      <p className={css.of}>{workflow.title}</p>
      {(mine ? stage.mine?.count : stage.count) === 0 && (
        <p className={css.of}>{t('projects.map.nothingHere')}</p>
      )}
      <div onKeyDown={moveWithArrows}>
        {[workflow.branchId, ...workflow.olderBranchIds].map((branchId) => (
          <Items
            key={branchId}
            query={{ projectId, branchId, stateId: stage.id, search: '', mine }}
            onOpen={onOpen}
          />
        ))}
      </div>
    </div>
  );
}

/**
 * A failure before the first page takes the place of the list. A later one appears in the last row
 * and leaves the items already read in place. In both cases readMore is also the retry.
 */
function Items({ query, onOpen }: { readonly query: Query; readonly onOpen: (id: string) => void }) {
  const { t } = useTexts();
  const { userId } = useAccount();
  const { items, more, first, fault, readMore } = usePages(PROJECT_CARDS, query);
  // Has to come before the skeleton: first still holds when the first page has failed, and the
  // rows would otherwise hide the fault.
  if (first && fault) {
    return (
      <p role="alert" className={css.of}>
        {t('boards.cardsFailed')} <LinkButton onClick={readMore}>{t('common.retry')}</LinkButton>
      </p>
    );
  }
  if (first) return <SkeletonRows count={3} />;
  return (
    <ul>
      {items.map((card) => {
        // The group picks both the icon and its label; a task of null leaves out the second line
        // of the row.
        const { group, task } = cardFoot(card, userId);
        return (
          <li key={card.workflowId}>
            <button
              type="button"
              data-row
              data-item={card.workflowId}
              className={css.item}
              onClick={() => onOpen(card.workflowId)}
            >
              <StatusIcon status={group} label={t(`tasks.groups.${group}`)} />
              <span>
                {card.title}
                {task !== null && <small>{task}</small>}
              </span>
            </button>
          </li>
        );
      })}
      {more && (
        <li>
          <ReadOn failed={fault !== null} text={t('boards.cardsFailed')} onMore={readMore} />
        </li>
      )}
    </ul>
  );
}
