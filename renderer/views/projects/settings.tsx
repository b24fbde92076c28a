/*
 * Shows the settings of the current project: a shared one gets its description, memory, folder and
 * ways out, any other kind a note, its folder and a move. Description and Memory both send a full
 * 'update' command with the revision of the project they were rendered with. Description lays a
 * draft of the changed fields over the project, so unsaved text and newer values from colleagues
 * can stand side by side. Leaving and archiving end in a toast and, if the settings are still
 * shown, in the list of projects.
 */
import { useState } from 'react';
import { z } from 'zod';
import type { ProjectView } from '../../../main/contracts/product-api/projects/views.ts';
import { useAccount } from '../../app/account.tsx';
import { useCurrentProject } from '../../app/current-project.ts';
import { useDraft } from '../../app/drafts.tsx';
import { OfflineNotice } from '../../app/offline.tsx';
import { useNavigation } from '../../app/route.tsx';
import { useIsOffline } from '../../data/context.tsx';
import { useIsShown } from '../../data/shown.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { Switch } from '../../parts/choices.tsx';
import { Confirmation, Refusal } from '../../parts/dialog.tsx';
import { TextArea, TextField } from '../../parts/field.tsx';
import { ViewFrame } from '../../parts/frame.tsx';
import { useToast } from '../../parts/toasts.tsx';
import { HandOver } from '../people/handover.tsx';
import { CloudButton } from '../tasks/cloud-button.tsx';
import { ArchiveProject } from './archive.tsx';
import { useProjectCommand } from './commands.ts';
import { FolderSetting, MoveSetting } from './folder-settings.tsx';
import { IconChoice } from './icon-choice.tsx';
import { ProjectPlace } from './place.tsx';
import css from './settings.module.css';
import { UnreadProject } from './unread.tsx';

/** What the current project is called and is for, and the ways out of it. */
export default function ProjectSettings() {
  const { t } = useTexts();
  const { go } = useNavigation();
  const { project } = useCurrentProject();
  const isShown = useIsShown();
  // The settings that would stand here next belong to another project.
  const leave = () => {
    // Asked when the command is done and not when it was started, so someone who went elsewhere in
    // the meantime stays there.
    if (isShown()) go({ view: 'projects' });
  };
  return (
    <ViewFrame
      title={t('projects.settings.title')}
      beside={project && <ProjectPlace project={project} />}
      strip={<OfflineNotice />}
    >
      {project?.kind === 'shared' ? (
        <div key={project.id} className={css.page}>
          <Description project={project} />
          <Memory project={project} />
          <FolderSetting project={project} />
          <WaysOut project={project} onGone={leave} />
        </div>
      ) : project ? (
        <div key={project.id} className={css.page}>
          <p className={css.note}>{t('projects.settings.privateText')}</p>
          <FolderSetting project={project} />
          <MoveSetting project={project} />
        </div>
      ) : (
        <UnreadProject rows={4} />
      )}
    </ViewFrame>
  );
}

/** Only what the member changed: the rest stays as colleagues have it by then. */
const DraftSchema = z.partialRecord(z.enum(['name', 'icon', 'brief']), z.string());
/**
 * A missing key means that the field was not touched: { name: 'Winter' } leaves icon and brief to
 * the project, and {} changes nothing.
 */
type Draft = z.infer<typeof DraftSchema>;

/**
 * Members who are not managers see the same texts read-only, without the choice of icon and the
 * buttons.
 */
function Description({ project }: { readonly project: ProjectView }) {
  const { t } = useTexts();
  const run = useProjectCommand();
  // What was typed is there again when the view was left without saving.
  const { draft, changeDraft, clearDraft, draftWarning } = useDraft<Draft>(
    `project-settings:${project.id}`,
    DraftSchema,
    () => ({}),
  );
  const [working, setWorking] = useState(false);
  const [refusal, setRefusal] = useState<string | null>(null);
  const { id: projectId, revision: expectedRevision, memoryEnabled, role } = project;
  // The draft is spread last and wins. With a project of name 'Autumn' and brief 'Old' and a draft
  // { name: 'Winter' }, the form shows 'Winter' and 'Old', and a newer brief in the project shows
  // at once.
  const { name, icon, brief } = { ...project, ...draft };
  const managed = role === 'manager';
  // Compares texts instead of asking whether the draft has keys, so typing the old name again
  // counts as no change although the key is still there.
  const changed = name !== project.name || icon !== project.icon || brief !== project.brief;
  // Works from the current draft and not from the one of this render, so changes that follow
  // closely on each other are all kept.
  const change = (part: Draft) => changeDraft((current) => ({ ...current, ...part }));
  const save = async () => {
    // Saving starts from the submit event of the form, so the conditions that turn the button off
    // are checked here too.
    if (working || !changed || name.trim() === '') return;
    setWorking(true);
    // The command takes all fields, so the memory setting goes along as it is. Only the name is
    // trimmed.
    const fields = { name: name.trim(), icon, brief, memoryEnabled };
    // The answer is null on success and otherwise the text of the refusal. Project and draft are
    // those of the render in which saving began, even if the member types on while this waits.
    const reason = await run({ kind: 'update', projectId, expectedRevision, ...fields });
    setWorking(false);
    setRefusal(reason);
    // What was typed meanwhile is not saved yet.
    if (reason === null) changeDraft((current) => without(current, draft));
  };
  return (
    <form
      className={css.fields}
      onSubmit={(event) => {
        event.preventDefault();
        void save();
      }}
    >
      <TextField
        label={t('projects.settings.name')}
        value={name}
        maxLength={120}
        readOnly={!managed}
        fault={name.trim() === '' ? t('projects.settings.nameMissing') : null}
        onChange={(event) => change({ name: event.currentTarget.value })}
      />
      {managed && <IconChoice icon={icon} onChange={(next) => change({ icon: next })} />}
      <TextArea
        label={t('projects.settings.brief')}
        value={brief}
        maxLength={4000}
        readOnly={!managed}
        className={css.brief}
        onChange={(event) => change({ brief: event.currentTarget.value })}
      />
      {draftWarning}
      {managed ? (
        <div className={css.save}>
          <CloudButton
            type="submit"
            look="filled"
            working={working}
            {...((!changed || name.trim() === '') && { off: true })}
          >
            {t('common.save')}
          </CloudButton>
          {changed && !working && (
            <Button
              look="quiet"
              onClick={() => {
                // With the draft gone the form shows the project again, and a refusal of the
                // discarded text would no longer fit. The button is hidden while a save is under
                // way.
                clearDraft();
                setRefusal(null);
              }}
            >
              {t('projects.settings.discard')}
            </Button>
          )}
          <Refusal text={refusal} />
        </div>
      ) : (
        <p className={css.note}>{t('projects.settings.onlyManagers')}</p>
      )}
    </form>
  );
}

/**
 * Drops from the current draft what has just been saved. If 'Winter' was saved and the name is now
 * 'Winter sale', the name stays; if it is still 'Winter', the result is {}. A field first touched
 * during the save stays as well, since saved has no text for it. Both sides are untrimmed drafts,
 * so 'Winter ' is recognised although 'Winter' was sent.
 */
function without(current: Draft, saved: Draft): Draft {
  // Object.entries gives its keys as plain strings; the cast lets them index the saved draft.
  const fields = Object.entries(current) as [keyof Draft, string][];
  return Object.fromEntries(fields.filter(([field, text]) => text !== saved[field]));
}

/**
 * Turning memory on runs at once, turning it off only after a confirmation. The switch shows the
 * project's value and keeps none of its own, so it moves once the project has changed.
 */
function Memory({ project }: { readonly project: ProjectView }) {
  const { t } = useTexts();
  const offline = useIsOffline();
  const run = useProjectCommand();
  const [asking, setAsking] = useState(false);
  const [refusal, setRefusal] = useState<string | null>(null);
  const { id: projectId, revision: expectedRevision, name, icon, brief, memoryEnabled } = project;
  const label = t('projects.settings.memory');
  // Sends name, icon and brief as the project has them, so unsaved text in the form above is not
  // saved along with the switch.
  const set = (on: boolean) =>
    run({ kind: 'update', projectId, expectedRevision, name, icon, brief, memoryEnabled: on });
  return (
    <section className={css.row}>
      <div>
        <h2>{label}</h2>
        <p>{t('projects.settings.memoryText')}</p>
        <Refusal text={refusal} />
      </div>
      <Switch
        label={label}
        on={memoryEnabled}
        off={offline || project.role !== 'manager'}
        onChange={(on) => {
          // Only this path puts its refusal beside the switch; when turning off, the promise goes
          // to the confirmation.
          if (on) void set(true).then(setRefusal);
          else setAsking(true);
        }}
      />
      {asking && (
        <Confirmation
          critical
          title={t('projects.settings.forget')}
          text={t('projects.settings.forgetText')}
          action={t('projects.settings.forgetNow')}
          onConfirm={() => set(false)}
          onClose={() => setAsking(false)}
        />
      )}
    </section>
  );
}

interface WaysOutProps {
  readonly project: ProjectView;
  readonly onGone: () => void;
}

/**
 * Leaving is offered to every role, moving and archiving to managers only. One state holds the
 * open dialog, so the two can never be open together.
 */
function WaysOut({ project, onGone }: WaysOutProps) {
  const { t } = useTexts();
  const { userId } = useAccount();
  const toast = useToast();
  const [dialog, setDialog] = useState<'leave' | 'archive' | null>(null);
  // Undefined if the signed-in user is not among the members; the dialog for leaving needs this
  // entry and is not rendered without it.
  const me = project.members.find(({ id }) => id === userId);
  const close = () => setDialog(null);
  // Returns the callback for a dialog instead of running it. The toast appears even when onGone
  // then leads nowhere because the settings are no longer shown.
  const goOn = (text: 'projects.left' | 'projects.archived') => () => {
    toast({ tone: 'success', text: t(text, { name: project.name }) });
    onGone();
  };
  return (
    <>
      <section className={css.row}>
        <div>
          <h2>{t('people.leave')}</h2>
          <p>{t('projects.settings.leaveText')}</p>
        </div>
        <CloudButton look="critical" onClick={() => setDialog('leave')}>
          {t('people.leaveNow')}
        </CloudButton>
      </section>
      {project.role === 'manager' && <MoveSetting project={project} />}
      {project.role === 'manager' && (
        <section className={css.row}>
          <div>
            <h2>{t('projects.archive.title')}</h2>
            <p>{t('projects.settings.archiveText')}</p>
          </div>
          <CloudButton look="critical" onClick={() => setDialog('archive')}>
            {t('workflows.archive')}
          </CloudButton>
        </section>
      )}
      {dialog === 'leave' && me && (
        <HandOver
          project={project}
          leaving={{ member: me, role: null }}
          onDone={goOn('projects.left')}
          onClose={close}
        />
      )}
      {dialog === 'archive' && (
        <ArchiveProject project={project} onDone={goOn('projects.archived')} onClose={close} />
      )}
    </>
  );
}
