/*
 * Dialog for somebody who leaves a project, is removed from it or becomes a viewer. It reads a
 * preview of what that person has, turns it into rows and counts, and offers one recipient for
 * everything with exceptions row by row. The choices live in `HandOver`, while `Recipients` only
 * shows them and reports changes. On confirmation they are sent in the same command as the change
 * of membership. The body shows a note if there is one, else the recipients, else a fault with a
 * retry, else a skeleton.
 */
import { useState } from 'react';
import type { ProjectRole } from '../../../main/contracts/product-api/projects/values.ts';
import type { ProjectMember, ProjectView } from '../../../main/contracts/product-api/projects/views.ts';
import { useAccount } from '../../app/account.tsx';
import { useReading } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Button, LinkButton } from '../../parts/button.tsx';
import { Dialog, DialogActions, DialogText, Refusal, useDialogAction } from '../../parts/dialog.tsx';
import { FaultLine } from '../../parts/fault-line.tsx';
import { PersonPicker } from '../../parts/person-picker.tsx';
import { SkeletonRows } from '../../parts/states.tsx';
import { projectFaultText, useProjectCommand } from '../projects/commands.ts';
import css from './dialogs.module.css';
import { handoverCounts, handoverItems, handoverOf, handsOver, type HandoverItem } from './successors.ts';

/** Somebody who will work in the project no longer, or only look at it. */
export interface Leaving {
  readonly member: ProjectMember;
  /**
   * Null takes the person out of the project; otherwise this is the lower role they keep.
   */
  readonly role: ProjectRole | null;
}

/** So many can have a recipient of their own; the others follow the choice for all. */
const MAX_SINGLE = 200;

interface HandOverProps {
  readonly project: ProjectView;
  readonly leaving: Leaving;
  /**
   * Called after the command went through; cancelling calls `onClose` alone.
   */
  readonly onDone?: () => void;
  readonly onClose: () => void;
}

/** Shows what somebody leaves behind, and asks who takes it over. */
export function HandOver({ project, leaving: { member, role }, onDone, onClose }: HandOverProps) {
  const { t } = useTexts();
  const { userId } = useAccount();
  const run = useProjectCommand();
  const { id: projectId, revision: expectedRevision, members } = project;
  const preview = useReading('projects.handoverPreview', { projectId, userId: member.id });
  // No value means that the preview is not read yet, while an empty list means that nothing
  // changes hands. The note and the main button depend on this difference.
  const items = preview.value && handoverItems(preview.value);
  const counts = preview.value && handoverCounts(preview.value);
  // Recipients must be able to own work. If a manager goes and an editor and a viewer stay, only
  // the editor is offered.
  const successors = members.filter((other) => other.id !== member.id && !handsOver(other.role));
  // Null until somebody is picked, and the first successor stands in.
  const [chosen, choose] = useState<string | null>(null);
  // Recipients by the first id of a row. A row without an entry follows the choice for all.
  const [single, setSingle] = useState<Readonly<Record<string, string>>>({});
  const { run: send, working, refusal } = useDialogAction(onClose);
  const isMe = member.id === userId;
  // Holds for a manager without another manager beside them. It blocks the dialog, whatever the
  // preview says.
  const isLastManager =
    member.role === 'manager' && !members.some(({ id, role: own }) => id !== member.id && own === 'manager');
  // Null only if there are no successors at all.
  const everything = chosen ?? successors[0]?.id ?? null;
  const { name } = member;
  // Serves twice, inside the question of the title and on the main button.
  const action = isMe
    ? t('people.leave')
    : role === null
      ? t('people.removeOne', { name })
      : t('people.makeViewer', { name });

  // The order counts. The last manager is told so even before the preview is read, and an empty
  // list comes before the lack of a successor, because nobody is needed when there is nothing to
  // take over. Null leaves the body to the recipients, the fault or the skeleton.
  const note = isLastManager
    ? t('projects.faults.failed_precondition')
    : items?.length === 0
      ? t(isMe ? 'people.nothingOfYours' : 'people.nothingToHandOver', { name })
      : items && everything === null
        ? t('people.noSuccessor')
        : null;

  const confirm = async () => {
    // The main button is off without items; the check also narrows the type for the next line.
    if (!items) return;
    // Null when the list is empty, so somebody without any work can go even if no successor
    // exists.
    const handover = handoverOf(items, everything, single);
    const target = { projectId, expectedRevision, handover };
    // Leaving is a command of its own and names no user. Other changes go as `set_member`, where a
    // null role removes the person.
    const isDone = await send(() =>
      run(
        isMe && role === null
          ? { kind: 'leave', ...target }
          : { kind: 'set_member', ...target, userId: member.id, role },
      ),
    );
    if (isDone) onDone?.();
  };
  return (
    <Dialog title={t('people.question', { action })} width={520} onClose={onClose}>
      {note !== null ? (
        <DialogText>{note}</DialogText>
      ) : items && counts && everything !== null ? (
        <Recipients
          {...{ items, counts, name, isMe, successors, everything, single }}
          onEverything={choose}
          onSingle={setSingle}
        />
      ) : preview.fault ? (
        <FaultLine>
          {projectFaultText(t, preview.fault)}{' '}
          <LinkButton onClick={preview.reload}>{t('common.retry')}</LinkButton>
        </FaultLine>
      ) : (
        <SkeletonRows count={3} />
      )}
      <Refusal text={refusal} />
      <DialogActions>
        <Button look="quiet" autoFocus onClick={onClose}>
          {t('common.cancel')}
        </Button>
        <Button
          look={role === null ? 'criticalFilled' : 'filled'}
          off={isLastManager || !items || (items.length > 0 && everything === null)}
          working={working}
          onClick={() => void confirm()}
        >
          {action}
        </Button>
      </DialogActions>
    </Dialog>
  );
}

interface RecipientsProps {
  /**
   * Not empty here, since an empty list shows a note instead.
   */
  readonly items: readonly HandoverItem[];
  readonly counts: ReturnType<typeof handoverCounts>;
  readonly name: string;
  readonly isMe: boolean;
  readonly successors: readonly ProjectMember[];
  /** Who gets all that has no recipient of its own in `single`. */
  readonly everything: string;
  readonly single: Readonly<Record<string, string>>;
  /**
   * Null takes the choice back, and the first successor stands in again.
   */
  readonly onEverything: (userId: string | null) => void;
  /**
   * Gets the whole record with the changed row in it, not the change alone.
   */
  readonly onSingle: (single: Readonly<Record<string, string>>) => void;
}

/**
 * Exceptions outlast a new choice for all. With everything going to A and the row of `t1` set to
 * B, a change from A to C moves the other rows to C and leaves `t1` with B.
 */
function Recipients(props: RecipientsProps) {
  const { items, counts, name, isMe, successors, everything, single, onEverything, onSingle } = props;
  const { t, numbers } = useTexts();
  return (
    <>
      <div className={css.role}>
        <span>{t('people.everythingTo', { count: counts.open + counts.finished })}</span>
        <PersonPicker
          look="outlined"
          label={t('people.successor')}
          personId={everything}
          among={{ people: successors }}
          onChoose={onEverything}
        />
      </div>
      <p className={css.may}>
        {t('people.counts', counts)}{' '}
        {counts.finished > 0 && t(isMe ? 'people.yourCreditPasses' : 'people.creditPasses', { name })}
      </p>
      <ul className={css.items}>
        {items.slice(0, MAX_SINGLE).map(({ kind, ids, title }) => (
          <li key={`${kind}:${ids[0]}`}>
            <span>
              {title}
              {ids.length > 1 && <small>× {numbers.format(ids.length)}</small>}
              {kind === 'automation' && <small>{t('people.automation')}</small>}
            </span>
            <PersonPicker
              look="quiet"
              label={t('people.successorFor', { title })}
              personId={single[ids[0]] ?? everything}
              among={{ people: successors }}
              onChoose={(id) => onSingle({ ...single, [ids[0]]: id ?? everything })}
            />
          </li>
        ))}
      </ul>
    </>
  );
}
