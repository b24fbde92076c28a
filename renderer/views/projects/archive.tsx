/*
 * Asks for confirmation before a project is archived and, if it has workflow templates, what
 * should happen to them. A preview reading supplies the templates, and confirming is blocked until
 * it has arrived. The command carries the project's revision and the choice; success ends in
 * onDone, and anything else takes the reading again.
 */
import { Radio, RadioGroup, RadioProvider } from '@ariakit/react/radio';
import { useState } from 'react';
import type { ProjectView } from '../../../main/contracts/product-api/projects/views.ts';
import { useReading } from '../../data/context.tsx';
import { useTexts } from '../../i18n/context.tsx';
import { Button, LinkButton } from '../../parts/button.tsx';
import { Dialog, DialogActions, DialogText, Refusal, useDialogAction } from '../../parts/dialog.tsx';
import { FaultLine } from '../../parts/fault-line.tsx';
import { SkeletonRows } from '../../parts/states.tsx';
import { projectFaultText, useProjectCommand } from './commands.ts';
import css from './settings.module.css';

/**
 * The type, the radio buttons and the check on a picked value all come from this list. Each entry
 * is also the last part of a text key, so a new one needs its label too.
 */
const CHOICES = ['move', 'delete'] as const;
type Choice = (typeof CHOICES)[number];

interface ArchiveProjectProps {
  readonly project: ProjectView;
  readonly onDone: () => void;
  readonly onClose: () => void;
}

/** Says what becomes of the project's work, and asks what becomes of its workflow templates. */
export function ArchiveProject({ project, onDone, onClose }: ArchiveProjectProps) {
  const { t } = useTexts();
  const run = useProjectCommand();
  // The revision is the one the dialog was given, so the command names the state of the project
  // that the member was looking at.
  const { id: projectId, revision: expectedRevision, name, counts } = project;
  const { value, fault, reload } = useReading('projects.archivePreview', { projectId });
  // Moving is chosen beforehand, so deleting the templates takes a deliberate click.
  const [choice, choose] = useState<Choice>('move');
  const { run: send, working, refusal } = useDialogAction(onClose);
  // Also empty while the reading is under way, so its length alone cannot tell "none" from "not
  // known yet". The checks on value make that difference.
  const templates = value?.templates ?? [];
  const confirm = async () => {
    // Without the reading, the command would send null for templates that nobody had been shown.
    // The second test keeps a repeated click from sending the command twice.
    if (!value || working) return;
    // The choice holds 'move' even when the question was never shown, so it is replaced by null if
    // there are no templates.
    const chosen = templates.length > 0 ? choice : null;
    const command = { kind: 'archive', projectId, expectedRevision, templates: chosen } as const;
    // The command is passed as a function, so it is the dialog action that starts it and keeps
    // track of its progress and refusal.
    if (await send(() => run(command))) onDone();
    // There may be a template by now that nobody was asked about.
    else reload();
  };
  return (
    <Dialog title={t('projects.archive.question', { name })} width={520} onClose={onClose}>
      <DialogText>
        {counts.openTasks > 0 && t('projects.archive.tasks', { count: counts.openTasks })}{' '}
        {t('projects.archive.automations')} {t('projects.archive.final')}
      </DialogText>
      {!value ? (
        fault ? (
          <FaultLine>
            {projectFaultText(t, fault)} <LinkButton onClick={reload}>{t('common.retry')}</LinkButton>
          </FaultLine>
        ) : (
          <SkeletonRows count={2} />
        )
      ) : (
        templates.length > 0 && (
          <>
            <p id="archived-templates">{t('projects.archive.templates', { count: templates.length })}</p>
            <ul className={css.templates}>
              {templates.map(({ id, title, ownerName }) => (
                <li key={id}>
                  {title} <small>{ownerName}</small>
                </li>
              ))}
            </ul>
            <RadioProvider
              value={choice}
              setValue={(next) => {
                // The radio group's value type is wider than the two choices. Looking it up in the
                // list narrows it without a cast, and a value that is not there leaves the choice
                // as it was.
                const known = CHOICES.find((candidate) => candidate === next);
                if (known) choose(known);
              }}
            >
              <RadioGroup aria-labelledby="archived-templates" className={css.fates}>
                {CHOICES.map((fate) => (
                  <label key={fate}>
                    <Radio value={fate} />
                    {t(`projects.archive.${fate}`)}
                  </label>
                ))}
              </RadioGroup>
            </RadioProvider>
          </>
        )
      )}
      <Refusal text={refusal} />
      <DialogActions>
        <Button look="quiet" autoFocus onClick={onClose}>
          {t('common.cancel')}
        </Button>
        <Button look="criticalFilled" off={!value} working={working} onClick={() => void confirm()}>
          {t('projects.archive.title')}
        </Button>
      </DialogActions>
    </Dialog>
  );
}
