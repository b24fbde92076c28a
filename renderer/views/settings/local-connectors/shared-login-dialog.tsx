/*
 * Lets an administrator enter the login that a connector's members share, and tests it with a read
 * before it is saved. The dialog first loads the target, which fixes the kind of login and lists
 * the reads to choose from. The form then sends login and read in one call, and shows the closing
 * step once that succeeds.
 */
import { useState } from 'react';
import { useTexts } from '../../../i18n/context.tsx';
import { Dialog, DialogText } from '../../../parts/dialog.tsx';
import { Select } from '../../../parts/menu.tsx';
import { EMPTY_LOGIN, LoginFields, loginOf } from '../connectors/login-fields.tsx';
import { DoneStep, Labelled, LoadingStep, StepForm } from './step-form.tsx';
import { useSteps, useTarget, type Answer } from './steps.ts';

interface SharedLoginDialogProps {
  readonly serverId: string;
  readonly name: string;
  readonly onClose: () => void;
}

export function SharedLoginDialog({ serverId, name, onClose }: SharedLoginDialogProps) {
  const { t } = useTexts();
  // Until the target arrives, or if loading is refused, LoadingStep takes the form's place and
  // offers the retry.
  const { target, refusal, reload } = useTarget(() =>
    ostrelLocalConnectorSetup.sharedLoginTarget({ serverId }),
  );
  return (
    <Dialog title={t('connectorSetup.sharedTitle', { name })} width={480} short persistent onClose={onClose}>
      {target ? (
        <SharedLoginForm serverId={serverId} target={target} onClose={onClose} />
      ) : (
        <LoadingStep refusal={refusal} onRetry={reload} onClose={onClose} />
      )}
    </Dialog>
  );
}

interface SharedLoginFormProps {
  readonly serverId: string;
  readonly target: Answer<'sharedLoginTarget'>;
  readonly onClose: () => void;
}

function SharedLoginForm({ serverId, target, onClose }: SharedLoginFormProps) {
  const { t } = useTexts();
  const { run, working, refusal } = useSteps();
  const [typed, setTyped] = useState(EMPTY_LOGIN);
  // The position in target.reads as text, because it doubles as the select's value; '0' preselects
  // the first read.
  const [chosen, setChosen] = useState('0');
  const [isSaved, setSaved] = useState(false);
  if (isSaved)
    return <DoneStep text={t('connectorSetup.sharedSaved', { name: target.name })} onClose={onClose} />;

  // Null while the typed login is incomplete for the target's kind, which keeps the form from
  // being ready.
  const login = loginOf(target.login, typed);
  // Undefined when the target lists no reads, so it has to be checked before use.
  const read = target.reads[Number(chosen)];
  const save = async () => {
    // The form's ready flag looks at the login only, so the read is checked here; without one
    // nothing is sent.
    if (!login || !read) return;
    const { ok } = await run(() => ostrelLocalConnectorSetup.saveSharedLogin({ serverId, login, read }));
    // A failure keeps the form, with the typed login and the chosen read still in place for
    // another attempt.
    setSaved(ok);
  };
  return (
    <StepForm
      action={t('connectorSetup.testAndSave')}
      leave={t('common.cancel')}
      ready={login !== null}
      working={working}
      refusal={refusal}
      onSubmit={save}
      onLeave={onClose}
    >
      <DialogText>{t('connectorSetup.sharedText')}</DialogText>
      <LoginFields kind={target.login} value={typed} locked={working} onChange={setTyped} />
      <Labelled label={t('connectorSetup.testWith')}>
        <Select
          label={t('connectorSetup.testWith')}
          value={chosen}
          off={working}
          options={target.reads.map(({ tool, dataSet }, index) => ({
            value: String(index),
            label: dataSet ?? tool,
          }))}
          onChange={setChosen}
        />
      </Labelled>
    </StepForm>
  );
}
