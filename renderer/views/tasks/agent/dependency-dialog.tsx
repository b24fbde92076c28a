/*
 * Shows what an item needs on this computer and lets the member put it right. Every request goes
 * through send, which replaces the report; the rows, the text and the buttons are then derived
 * from that report. A check runs on opening, and others follow on demand or after a folder is
 * chosen. A task that is still on offer takes its own path, because choosing a folder and
 * accepting belong together there. An install that leaves everything ready closes the dialog and
 * lets the caller go on.
 */
import { CircleAlert, CircleCheck, CircleDashed } from 'lucide-react';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type {
  DependencyCommand,
  DependencyReport,
  DependencyRow,
} from '../../../../main/contracts/work-items/received-dependencies.ts';
import { useRuntime } from '../../../data/context.tsx';
import { settle } from '../../../data/outcome.ts';
import { useIsShown } from '../../../data/shown.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { Button } from '../../../parts/button.tsx';
import { Dialog, DialogActions, DialogText, Refusal } from '../../../parts/dialog.tsx';
import { SkeletonRows } from '../../../parts/states.tsx';
import { useShowFiles } from '../../files/show.ts';
import { useFolderCommand } from '../../folders/use-folder-command.ts';
import { ConnectorGallery } from '../../settings/connectors/gallery.tsx';
import { CloudButton } from '../cloud-button.tsx';
import { faultText } from '../faults.ts';
import css from './agent.module.css';
import type { Repair } from './context.tsx';
import { FolderFallback } from './folder-fallback.tsx';
import { missingProjectFolder } from './project-folder.ts';

type Request = Omit<DependencyCommand, 'target'>;

/**
 * A row marked install is not counted, since the set-up button deals with it. What remains, such
 * as connect or missing, needs the member to act.
 */
const needsMember = ({ status }: DependencyRow) => status !== 'ready' && status !== 'install';

/** The folders, connectors and skills that an item needs on this computer, and what is still to do for each. */
export default function DependencyDialog({
  target,
  onReady,
  onClose,
}: Repair & { readonly onClose: () => void }) {
  const { t } = useTexts();
  const { desktop, readings } = useRuntime();
  const [report, setReport] = useState<DependencyReport | null>(null);
  const [projectFolder, setProjectFolder] = useState<DependencyRow | null>(null);
  const [working, setWorking] = useState<Request['action'] | null>(null);
  const [refusal, setRefusal] = useState<string | null>(null);
  const folder = useFolderCommand();
  const showFiles = useShowFiles();
  const summary = useRef<HTMLDivElement>(null);
  const isShown = useIsShown();
  // A request may be answered after the dialog has gone, so onClose is called only while it is
  // still shown.
  const close = () => {
    if (isShown()) onClose();
  };

  const send = async (request: Request) => {
    // One request at a time: a second press while one is under way does nothing. The action is
    // remembered by name so that the matching button can show the progress.
    if (working) return;
    setWorking(request.action);
    setRefusal(null);
    // Both questions are asked at once, and the result waits for the slower one. The project's
    // folder is looked up for tasks alone; for other targets it counts as not missing.
    const [outcome, missing] = await Promise.all([
      settle(desktop.product['dependencies.execute']({ target, ...request })),
      target.kind === 'task' ? missingProjectFolder(desktop.product, target.id) : null,
    ]);
    setWorking(null);
    if (!outcome.ok) {
      // This fault closes the dialog without a message. Others leave the old report in place and
      // show a refusal, with words of its own for a folder that could not be located.
      if (outcome.fault === 'saved') return close();
      return setRefusal(
        request.action === 'locate' ? t('taskAgent.repair.notLocated') : faultText(t, outcome.fault),
      );
    }
    setReport(outcome.value);
    // An offered task can be accepted without it.
    setProjectFolder(outcome.value.pending ? null : missing);
    // The button that was pressed may go with the old report.
    if (request.action !== 'check') summary.current?.focus();
    // A check that finds everything ready keeps the dialog open, so the member sees the result.
    // Only a successful install goes on by itself.
    if (request.action !== 'install' || !outcome.value.ready) return;
    finish();
  };
  // The readings are refreshed first, so that what lies behind the dialog and whatever onReady
  // starts can work with the new state.
  const finish = () => {
    readings.refresh();
    close();
    onReady?.();
  };
  // Set only for a task whose report is still pending. The revision comes from that report, so a
  // new check also renews what the accepting commands expect.
  const offer =
    target.kind === 'task' && report?.pending
      ? { taskId: target.id, expectedRevision: report.revision }
      : null;
  // Without an offer, the folder is located by a request that names the report's hash and the row.
  // With one, the folder command lets the member choose, and a falsy answer ends the attempt. A
  // fresh check then follows, because that command does not bring a new report.
  const locate = async (expectedHash: string, workspaceId: string) => {
    if (!offer) return send({ action: 'locate', expectedHash, workspaceId });
    if (folder.working || !(await folder.send({ kind: 'check_accept', ...offer, chooseFolder: true })))
      return;
    summary.current?.focus();
    await send({ action: 'check' });
  };
  // An effect event lets the effect run once on mount without listing send as a dependency; send
  // is a new function at each render and would otherwise start check after check.
  const check = useEffectEvent(() => void send({ action: 'check' }));
  useEffect(() => check(), []);

  const open = report?.rows.filter(needsMember) ?? [];
  const toConnect = open.filter(({ status }) => status === 'connect').map(({ id }) => id);
  const lacksOnlyFolder = open.length === 1 && open[0]?.kind === 'workspace';
  // With one row ready and one marked install, nothing is open and the report is not ready, so
  // set-up is offered. With everything ready it appears only if onReady is given, as the way to go
  // on with what was interrupted.
  const canSetUp = report && open.length === 0 && (!report.ready || onReady !== undefined);
  return (
    <Dialog title={t('taskAgent.repair.title')} width={520} onClose={onClose}>
      {!report && !refusal && <SkeletonRows count={3} />}
      {report && (
        <div ref={summary} role="status" tabIndex={-1}>
          <DialogText>
            {t(report.ready && !projectFolder ? 'taskAgent.repair.ready' : 'taskAgent.repair.text')}
          </DialogText>
        </div>
      )}
      {report && (projectFolder || report.rows.length > 0) && (
        <ul className={css.needs}>
          {projectFolder && (
            <Need
              row={projectFolder}
              onLocate={() => {
                // This folder is linked in the project's files, not here, so the dialog makes way
                // first.
                onClose();
                showFiles(projectFolder.id);
              }}
            />
          )}
          {report.rows.map((row) => (
            <Need key={`${row.kind}:${row.id}`} row={row} onLocate={() => void locate(report.hash, row.id)} />
          ))}
        </ul>
      )}
      {toConnect.length > 0 && <ConnectorGallery only={toConnect} />}
      <Refusal text={refusal ?? folder.refusal} />
      {offer && lacksOnlyFolder && <FolderFallback {...offer} onAccepted={finish} />}
      <DialogActions>
        <Button look="quiet" onClick={onClose}>
          {t('common.close')}
        </Button>
        <CloudButton working={working === 'check'} onClick={() => void send({ action: 'check' })}>
          {t('taskAgent.repair.checkAgain')}
        </CloudButton>
        {canSetUp && (
          <CloudButton
            look="filled"
            working={working === 'install'}
            onClick={() => void send({ action: 'install', expectedHash: report.hash })}
          >
            {t('taskAgent.repair.setUp')}
          </CloudButton>
        )}
      </DialogActions>
    </Dialog>
  );
}

function Need({ row, onLocate }: { readonly row: DependencyRow; readonly onLocate: () => void }) {
  const { t } = useTexts();
  const { kind, label, status, tasks } = row;
  // The report names what the member cannot see after its kind.
  const isUnnamed = kind !== 'workspace' && label.toLowerCase() === kind;
  // The same test as in the dialog picks the warning, so a row with that icon is also one that
  // holds back the set-up button. A row marked install gets the quiet circle.
  const [Icon, tone] = needsMember(row)
    ? [CircleAlert, 'warning']
    : status === 'ready'
      ? [CircleCheck, 'success']
      : [CircleDashed, 'quiet'];
  return (
    <li>
      <Icon size={16} strokeWidth={1.75} color={`var(--${tone})`} aria-hidden="true" />
      <p>
        <b>
          {isUnnamed
            ? t(`taskAgent.repair.unnamed.${kind}`)
            : t(`taskAgent.repair.kinds.${kind}`, { name: label })}
        </b>
        {t(`taskAgent.repair.states.${status}`)}
        <small>{t('taskAgent.repair.neededBy', { titles: tasks.join(', ') })}</small>
      </p>
      {status === 'missing' && (
        <CloudButton small onClick={onLocate}>
          {t('taskAgent.repair.locate')}
        </CloudButton>
      )}
    </li>
  );
}
