/*
 * Leads an administrator through setting up a local connector or updating one: read the service,
 * choose and test data sets, then save. SetupDialog is the shell that asks before unsaved work is
 * dropped, and SetupSteps holds all typed values and reports to it. The step on screen follows
 * from the state: no reading means the service step, a reading without a test the data step, and
 * both together the save step. Leaving a reading in whatever way tells the runtime to discard it.
 */
import { useEffect, useLayoutEffect, useState, type ReactNode } from 'react';
import { MAXIMUM_ENUM_VALUES } from '../../../../main/contracts/connectors/definition-shape.ts';
import type { LocalConnectorSetupOutcome } from '../../../../main/contracts/ipc/connector-setup.ts';
import { useReading } from '../../../data/context.tsx';
import { useIsShown } from '../../../data/shown.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { Confirmation, Dialog, DialogText } from '../../../parts/dialog.tsx';
import { focusSoon } from '../../../parts/focus.ts';
import { Select } from '../../../parts/menu.tsx';
import { LIST } from '../connectors/connection.ts';
import { DataSetChoice } from './data-sets.tsx';
import css from './local-connectors.module.css';
import { EMPTY_LOGIN } from '../connectors/login-fields.tsx';
import { EMPTY_NAMING, NamingFields } from './naming-fields.tsx';
import { connectRequest, ServiceFields, type TypedService } from './service-fields.tsx';
import { DoneStep, Labelled, LoadingStep, StepForm } from './step-form.tsx';
import { useSteps, useTarget, type Answer } from './steps.ts';

const WIDTH = 560;

export function NewConnectorDialog({ onClose }: { readonly onClose: () => void }) {
  const { t } = useTexts();
  return (
    <SetupDialog title={t('connectorSetup.add')} onClose={onClose}>
      {(onUnsaved) => <SetupSteps existing={null} onUnsaved={onUnsaved} onClose={onClose} />}
    </SetupDialog>
  );
}

interface UpdateDialogProps {
  readonly serverId: string;
  readonly name: string;
  readonly onClose: () => void;
}

/**
 * The steps are drawn only once the target is there, because SetupSteps copies its starting values
 * from existing on its first render and would ignore a later arrival.
 */
export function UpdateDialog({ serverId, name, onClose }: UpdateDialogProps) {
  const { t } = useTexts();
  const { target, refusal, reload } = useTarget(() => ostrelLocalConnectorSetup.updateTarget({ serverId }));
  return (
    <SetupDialog title={t('connectorSetup.updateTitle', { name })} onClose={onClose}>
      {(onUnsaved) =>
        target ? (
          <SetupSteps existing={{ ...target, serverId }} onUnsaved={onUnsaved} onClose={onClose} />
        ) : (
          <LoadingStep refusal={refusal} onRetry={reload} onClose={onClose} />
        )
      }
    </SetupDialog>
  );
}

interface SetupDialogProps {
  readonly title: string;
  readonly onClose: () => void;
  /**
   * A function, so that the steps inside can tell the shell whether something would be lost.
   */
  readonly children: (onUnsaved: (isUnsaved: boolean) => void) => ReactNode;
}

/** A setup holds a login, so it is not kept as a draft; Escape asks before it is dropped. */
function SetupDialog({ title, onClose, children }: SetupDialogProps) {
  const { t } = useTexts();
  const [isUnsaved, setUnsaved] = useState(false);
  const [isAsking, setAsking] = useState(false);
  // Taken on the first render, before the dialog moves the focus; later the active element would
  // be one inside the dialog.
  const [opener] = useState(() => document.activeElement as HTMLElement | null);
  // Two dialogs that close at once do not give the focus back by themselves.
  const leave = () => {
    onClose();
    focusSoon(() => opener);
  };
  return (
    <Dialog title={title} width={WIDTH} persistent onClose={isUnsaved ? () => setAsking(true) : onClose}>
      {children(setUnsaved)}
      {isAsking && (
        <Confirmation
          critical
          title={t('connectorSetup.leaveTitle')}
          text={t('connectorSetup.leaveText')}
          action={t('connectorSetup.leave')}
          decline={t('common.back')}
          onConfirm={leave}
          onClose={() => setAsking(false)}
        />
      )}
    </Dialog>
  );
}

interface SetupStepsProps {
  readonly existing: (Answer<'updateTarget'> & { readonly serverId: string }) | null;
  readonly onUnsaved: (isUnsaved: boolean) => void;
  readonly onClose: () => void;
}

/** Read the service, choose data sets and test one, save. What was typed outlasts every step back and every failure. */
function SetupSteps({ existing, onUnsaved, onClose }: SetupStepsProps) {
  const { t } = useTexts();
  const { run, working, refusal, clear } = useSteps();
  // An update starts with the known address, kind and header name, but the login itself starts
  // empty. A new connector starts with the kind 'windows'.
  const [service, setService] = useState<TypedService>({
    address: existing?.serviceAddress ?? '',
    kind: existing?.login ?? 'windows',
    headerName: existing?.headerName ?? 'x-api-key',
    login: EMPTY_LOGIN,
  });
  const [reading, setReading] = useServiceReading();
  const [wanted, setWanted] = useState<readonly string[]>(existing?.dataSets ?? []);
  const [sample, setSample] = useState('');
  // Data sets can be changed only while this is null, so the save step sends the selection that
  // was on screen when the test ran.
  const [tested, setTested] = useState<(Answer<'test'> & { readonly dataSet: string }) | null>(null);
  const [naming, setNaming] = useState(EMPTY_NAMING);
  const [isDone, setDone] = useState(false);
  const shared = { working, refusal };
  // An address that was typed and then put back to its starting value does not count. After a save
  // nothing does, so the dialog then closes without a question.
  const isUnsaved = !isDone && (reading !== null || service.address !== (existing?.serviceAddress ?? ''));
  // A layout effect reports before the browser paints, so the shell's close handler already fits
  // the step that appears.
  useLayoutEffect(() => onUnsaved(isUnsaved), [isUnsaved, onUnsaved]);
  const name = naming.name.trim();
  // Members and agents tell connectors apart by name alone.
  const others = useReading('integrations.list', LIST).value ?? [];
  // Case and outer spaces of the typed name make no difference: ' Sales ' clashes with 'sales'.
  // The result blocks only new connectors; an update keeps its name.
  const isNameTaken = others.some((other) => other.name.toLowerCase() === name.toLowerCase());

  // The returns per step start here, below the last hook, since React needs the same hooks in the
  // same order on each render.
  if (isDone) {
    const text = existing
      ? t('connectorSetup.updated', { name: existing.name })
      : t('connectorSetup.proposed', { name });
    return <DoneStep text={text} onClose={onClose} />;
  }

  if (!reading) {
    const request = connectRequest(service);
    const connect = async () => {
      // Without a complete request nothing runs and outcome is null, hence the optional access
      // below.
      const outcome = request && (await run(() => ostrelLocalConnectorSetup.connect(request)));
      if (outcome?.ok) setReading(outcome.value);
    };
    // Each step's form has its own key, so React builds a new one rather than carrying the inner
    // state of one step over to the next.
    return (
      <StepForm
        key="service"
        {...shared}
        action={t('connectorSetup.read')}
        leave={t('common.cancel')}
        ready={request !== null}
        onSubmit={connect}
        onLeave={onClose}
      >
        <DialogText>{t('connectorSetup.serviceText')}</DialogText>
        <ServiceFields value={service} fixed={existing !== null} locked={working} onChange={setService} />
      </StepForm>
    );
  }

  const { setupId } = reading;
  const offered = reading.dataSets.map(({ key }) => key);
  // Wanted names that the service does not offer drop out, and the rest take the service's order:
  // C, A, Z wanted with A, B, C offered gives A, C. In an update this removes data sets that have
  // gone since.
  const dataSets = offered.filter((key) => wanted.includes(key));
  /** An expired setup leads back to the first step. */
  const runInSetup = async <Value,>(step: () => Promise<LocalConnectorSetupOutcome<Value>>) => {
    const outcome = await run(step);
    // Both are cleared. If the old test stayed, the next reading would jump straight to the save
    // step with a result that belongs to another setup.
    if (!outcome.ok && outcome.code === 'setup_expired') {
      setTested(null);
      setReading(null);
    }
    return outcome;
  };
  // Makes a handler for the given setter. The refusal of the step being left goes first, as it
  // would otherwise show on the step before. Undoing the reading also discards it, while undoing
  // the test keeps it.
  const back = (undo: (nothing: null) => void) => () => {
    clear();
    undo(null);
  };

  if (!tested) {
    // The sample may have been unchecked since it was picked. With sample B and A, C chosen, A is
    // tested; with nothing chosen this is empty and the form is not ready.
    const dataSet = dataSets.includes(sample) ? sample : (dataSets[0] ?? '');
    const test = async () => {
      const outcome = await runInSetup(() => ostrelLocalConnectorSetup.test({ setupId, dataSet }));
      // The tested name is stored with the answer so that the save step can say which data set the
      // rows came from.
      if (outcome.ok) setTested({ ...outcome.value, dataSet });
    };
    return (
      <StepForm
        key="data"
        {...shared}
        action={t('connectorSetup.test')}
        leave={t('common.back')}
        ready={dataSets.length > 0 && dataSets.length <= MAXIMUM_ENUM_VALUES}
        onSubmit={test}
        onLeave={back(setReading)}
      >
        <DialogText>
          {t(offered.length > 0 ? 'connectorSetup.dataText' : 'connectorSetup.noDataSets')}
        </DialogText>
        {offered.length > 0 && <DataSetChoice offered={offered} chosen={dataSets} onChange={setWanted} />}
        {reading.skipped > 0 && (
          <p className={css.quiet}>{t('connectorSetup.skipped', { count: reading.skipped })}</p>
        )}
        {dataSets.length > 1 && (
          <Labelled label={t('connectorSetup.testWith')}>
            <Select
              label={t('connectorSetup.testWith')}
              value={dataSet}
              options={dataSets.map((key) => ({ value: key, label: key }))}
              onChange={setSample}
            />
          </Labelled>
        )}
      </StepForm>
    );
  }

  // An update sends only the data sets, a proposal the naming too. The two answers may differ in
  // type, and only ok is used, so the value is left unknown.
  const save = async () => {
    const { ok } = await runInSetup<unknown>(() =>
      existing
        ? ostrelLocalConnectorSetup.update({ setupId, serverId: existing.serverId, dataSets })
        : ostrelLocalConnectorSetup.propose({ setupId, ...naming, dataSets }),
    );
    // On failure this stays false and the save step remains with its refusal, unless an expired
    // setup has already led back to the start.
    setDone(ok);
  };
  return (
    <StepForm
      key="save"
      {...shared}
      action={t(existing ? 'connectorSetup.update' : 'connectorSetup.propose')}
      leave={t('common.back')}
      ready={existing !== null || (name !== '' && !isNameTaken)}
      onSubmit={save}
      onLeave={back(setTested)}
    >
      <div role="status" className={css.tested}>
        <p>{t('connectorSetup.tested', { name: tested.dataSet, rows: tested.rows })}</p>
        {tested.fields.length > 0 && <p className={css.quiet}>{tested.fields.join(', ')}</p>}
      </div>
      {existing ? (
        <DialogText>{t('connectorSetup.updateText', { count: dataSets.length })}</DialogText>
      ) : (
        <NamingFields value={naming} isTaken={isNameTaken} locked={working} onChange={setNaming} />
      )}
    </StepForm>
  );
}

/** The runtime keeps the typed login with a reading, so one that is left must be discarded, even if it arrives late. */
function useServiceReading() {
  const [reading, setReading] = useState<Answer<'connect'> | null>(null);
  const isShown = useIsShown();
  // The cleanup belongs to the reading it was made with. It runs when that reading is replaced, by
  // null or a newer one, and when the dialog goes away, which includes closing after a save.
  useEffect(() => () => discard(reading), [reading]);
  // Once the dialog is gone no effect would clean up after a late answer, so it is discarded
  // directly instead of being stored.
  const replace = (next: Answer<'connect'> | null) => (isShown() ? setReading(next) : discard(next));
  return [reading, replace] as const;
}

function discard(reading: Answer<'connect'> | null): void {
  // Nobody waits for the result, so a failure is swallowed here and does not surface as an
  // unhandled rejection.
  if (reading) ostrelLocalConnectorSetup.discard(reading.setupId).catch(() => undefined);
}
