/*
 * Offers the way on when a project's folder cannot be found on this computer. FolderNotHere picks
 * one of three views: one for a listing with recovery details, one for a shared folder that is not
 * linked, and one for a folder that was never shared. The last lets the project's owner pick a
 * folder or take a suggested one. Both choices run through linkTo, which sends the link command
 * and reports back through onChanged.
 */
import { useEffect, useState } from 'react';
import type { OpaqueWorkspaceHandleId } from '../../../main/contracts/harness/identifiers.ts';
import type { ProjectFilesView } from '../../../main/contracts/product-api/projects/files.ts';
import type { ProjectView } from '../../../main/contracts/product-api/projects/views.ts';
import { useCell } from '../../data/cell.ts';
import { useReading, useRuntime } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Refusal } from '../../parts/dialog.tsx';
import { focusView } from '../../parts/focus.ts';
import { Empty, Failure, SkeletonRows } from '../../parts/states.tsx';
import { useChats } from '../chats/state/context.tsx';
import { MissingFolder, UnlinkedFolder } from '../folders/not-here.tsx';
import { settleFolderCall } from '../projects/folder-calls.ts';
import { useFolderPicker } from '../projects/folder-field.tsx';
import { CloudButton } from '../tasks/cloud-button.tsx';
import css from './files.module.css';

interface FolderNotHereProps {
  readonly project: ProjectView;
  readonly listing: ProjectFilesView;
  readonly onChanged: () => void;
}

export function FolderNotHere(props: FolderNotHereProps) {
  const { project, listing, onChanged } = props;
  const { label = '', sharedId = null } = project.workspace ?? {};
  // Recovery details take precedence, also for a shared folder. Only without them does the shared
  // id decide.
  if (listing.recovery) return <MissingFolder recovery={listing.recovery} onChanged={onChanged} />;
  return sharedId === null ? (
    <UnsharedFolder {...props} />
  ) : (
    <UnlinkedFolder folder={{ label, sharedId }} onChanged={onChanged} />
  );
}

/** A folder that was never shared has no marker to be found by. Only its owner can say which one it is. */
function UnsharedFolder({ project, listing, onChanged }: FolderNotHereProps) {
  const { t } = useTexts();
  const { desktop, readings } = useRuntime();
  const { workspaces } = useChats();
  const known = useCell(workspaces.state);
  const { id: projectId, revision: expectedRevision } = project;
  // Undefined means not read yet or failed, while null is an answer: this member cannot link the
  // folder and is told that only the owner can.
  const { value: link, fault, reload } = useReading('projects.folderLink', { projectId });
  const [working, setWorking] = useState(false);
  const [refusal, setRefusal] = useState<string | null>(null);
  // Suggestions hold only handle ids. The names on their buttons come from the chat workspaces,
  // which are therefore read anew on opening.
  useEffect(() => void workspaces.reload(), [workspaces]);
  const linkTo = async (workspaceHandleId: OpaqueWorkspaceHandleId) => {
    setWorking(true);
    const workspace = { kind: 'existing_folder', workspaceHandleId } as const;
    // expectedRevision is the revision of the project as shown here, so the command says which
    // state of the project it was based on.
    const command = { kind: 'link_folder', projectId, expectedRevision, workspace } as const;
    const outcome = await settleFolderCall(
      t,
      desktop.product['projects.execute']({ command }, crypto.randomUUID()),
    );
    // The project list is read again after a refusal as well, and before the buttons are released,
    // so a second try does not start from the old list.
    await readings.reloadAll('projects.list');
    setWorking(false);
    setRefusal(outcome.refusal);
    onChanged();
    // After a refusal the focus stays put, next to the message that explains it.
    if (outcome.ok) focusView();
  };
  const picker = useFolderPicker(({ workspaceHandleId }) => void linkTo(workspaceHandleId));
  const title = t('files.notHere', { name: listing.folderLabel });
  if (link === undefined)
    return fault ? <Failure title={title} onRetry={reload} /> : <SkeletonRows count={3} />;
  if (link === null) return <Empty title={title} text={t('files.link.ownerOnly')} />;
  // Keeps the order of the suggestions and drops those without a known workspace. With suggestions
  // a and b and only b known, one button appears.
  const likely = link.suggestions.flatMap(({ workspaceHandleId }) =>
    known.filter(({ id }) => id === workspaceHandleId),
  );
  return (
    <Empty
      title={title}
      text={t('files.link.text')}
      action={
        <div className={css.places}>
          <CloudButton look="filled" working={working || picker.picking} onClick={picker.pick}>
            {t('files.find')}
          </CloudButton>
          {likely.map(({ id, displayName: name }) => (
            <CloudButton key={id} off={working} onClick={() => void linkTo(id)}>
              {t('files.link.use', { name })}
            </CloudButton>
          ))}
          <Refusal text={refusal ?? picker.refusal} />
        </div>
      }
    />
  );
}
