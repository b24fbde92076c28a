/*
 * Shows the dialog that creates a project in an existing folder. Text and icon live in a draft and
 * the folder in a kept state of its own, while `working` and `refusal` belong to the open dialog.
 * `create` hands settings and folder to intent.create, with `send` to create the project and
 * `revise` to bring one that already exists up to the present fields. Success, or the fault
 * 'saved', clears draft and folder and closes the dialog; other faults leave them for another try.
 */
import { useState } from 'react';
import { z } from 'zod';
import type { NativeWorkspaceSelection } from '../../../main/contracts/ipc/workspace-selection.ts';
import { DEFAULT_PROJECT_ICON } from '../../../main/contracts/product-api/projects/values.ts';
import { useDraft } from '../../app/drafts.tsx';
import { useRuntime } from '../../data/context.tsx';
import { useKeptState } from '../../data/kept.tsx';
import { useIntent } from '../../data/intent.ts';
import { settle } from '../../data/outcome.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { Dialog, DialogActions, DialogForm, Refusal } from '../../parts/dialog.tsx';
import { TextArea, TextField } from '../../parts/field.tsx';
import { focusView } from '../../parts/focus.ts';
import { useToast } from '../../parts/toasts.tsx';
import { CloudButton } from '../tasks/cloud-button.tsx';
import { projectFaultText } from './commands.ts';
import { settleFolderCall } from './folder-calls.ts';
import { FolderField } from './folder-field.tsx';
import { IconChoice } from './icon-choice.tsx';

/**
 * Only suggestedName has a default, so a stored draft without it still parses.
 */
const DraftSchema = z.object({
  name: z.string(),
  /** The name that the last chosen folder gave. The draft outlives that choice. */
  suggestedName: z.string().default(''),
  icon: z.string(),
  brief: z.string(),
});

interface NewProjectProps {
  readonly onCreated: (projectId: string) => void;
  readonly onClose: () => void;
}

export function NewProject({ onCreated, onClose }: NewProjectProps) {
  const { t } = useTexts();
  const { desktop, readings } = useRuntime();
  const intent = useIntent();
  const toast = useToast();
  const { draft, setDraft, clearDraft, draftWarning } = useDraft('new-project', DraftSchema, () => ({
    name: '',
    suggestedName: '',
    icon: DEFAULT_PROJECT_ICON,
    brief: '',
  }));
  const [folder, setFolder] = useKeptState<NativeWorkspaceSelection | null>('new-project-folder', () => null);
  const [working, setWorking] = useState(false);
  const [refusal, setRefusal] = useState<string | null>(null);
  // Trimmed for the checks and the command only; the draft keeps the spaces, so typing between
  // words is not disturbed.
  const name = draft.name.trim();
  const create = async () => {
    // A form can also be submitted from the keyboard, so the guard stands here as well as on the
    // button.
    if (working) return;
    // With both missing, the folder is told first; the name is mentioned once a folder is there.
    if (name === '' || !folder)
      return setRefusal(t(folder ? 'projects.settings.nameMissing' : 'files.folderMissing'));
    setWorking(true);
    setRefusal(null);
    const workspace = { kind: 'existing_folder', workspaceHandleId: folder.workspaceHandleId } as const;
    const { icon, brief } = draft;
    const settings = { name, icon, brief, memoryEnabled: true };
    const { product } = desktop;
    const outcome = await intent.create(
      { settings, workspace },
      {
        // Builds the command from `sent` and not from the draft, so the content belongs to the id
        // it goes out with.
        async send(sent, id) {
          const command = {
            kind: 'create',
            ...sent.settings,
            workspace: sent.workspace,
            members: [],
          } as const;
          const answer = await settleFolderCall(t, product['projects.execute']({ command }, id));
          // Stores the refusal for this very answer; the general text for the fault further down
          // gives way to it.
          setRefusal(answer.refusal);
          return answer;
        },
        // Updates an existing project to the settings of this submit, which may differ from those
        // in `sent`. It loads the project first, because an update must name the revision it
        // expects.
        async revise(created, sent) {
          if (!created) return { ok: true, value: created };
          const { id: projectId } = created;
          // The repeated answer is as old as the project.
          const now = await settle(product['projects.load']({ projectId }));
          if (!now.ok) return now;
          // Takes the higher of the two: created at revision 1 and loaded at 4, the update expects
          // 4.
          const expectedRevision = Math.max(created.revision, now.value.revision);
          const command = { kind: 'update', projectId, expectedRevision, ...settings } as const;
          const revised = await settle(product['projects.execute']({ command }, crypto.randomUUID()));
          // The update carries no folder. If the project was sent with w1 and w2 is chosen now,
          // the settings change but the folder does not, and the toast tells the member about the
          // earlier project.
          if (revised.ok && sent.workspace.workspaceHandleId !== workspace.workspaceHandleId)
            toast({ tone: 'warning', text: t('common.createdBefore', { title: name }) });
          return revised;
        },
      },
    );
    await readings.reloadAll('projects.list');
    setWorking(false);
    if (!outcome.ok && outcome.fault !== 'saved') {
      const { fault } = outcome;
      // Reads the newest state, as `refusal` in this closure is still the one from before the
      // submit. The general text fills in where `send` left none, for example when `revise`
      // failed.
      return setRefusal((told) => told ?? projectFaultText(t, fault));
    }
    clearDraft();
    setFolder(null);
    onClose();
    // After 'saved' there is no project at hand to open, so closing the dialog is the last step.
    if (!outcome.ok || !outcome.value) return;
    onCreated(outcome.value.id);
    focusView();
  };
  // Closing is ignored while the work runs, as the cancel button is off then too.
  return (
    <Dialog title={t('files.create.title')} width={520} onClose={() => working || onClose()}>
      <DialogForm onSubmit={() => void create()}>
        <TextField
          autoFocus
          label={t('projects.settings.name')}
          value={draft.name}
          maxLength={120}
          onChange={(event) => setDraft({ ...draft, name: event.currentTarget.value })}
        />
        <FolderField
          folder={folder}
          onChoose={(chosen) => {
            setFolder(chosen);
            // The old message may have been about the missing or previous folder.
            setRefusal(null);
            // A name that the member has not typed follows the folder.
            const suggestedName = chosen.displayName.slice(0, 120);
            // A name 'Fair' taken from the first folder becomes 'Market' when that folder is
            // chosen next, but a typed 'Fair 2' stays. A blank name is filled in either way.
            if (name === '' || draft.name === draft.suggestedName)
              setDraft({ ...draft, name: suggestedName, suggestedName });
          }}
        />
        <IconChoice icon={draft.icon} onChange={(icon) => setDraft({ ...draft, icon })} />
        <TextArea
          label={t('projects.settings.brief')}
          value={draft.brief}
          maxLength={4000}
          onChange={(event) => setDraft({ ...draft, brief: event.currentTarget.value })}
        />
        {draftWarning}
        <Refusal text={refusal} />
        <DialogActions>
          <Button look="quiet" off={working} onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <CloudButton type="submit" look="filled" working={working}>
            {t('files.create.action')}
          </CloudButton>
        </DialogActions>
      </DialogForm>
    </Dialog>
  );
}
