import { Bot, Gauge, PlugZap, SquareCheck, type LucideIcon } from 'lucide-react';
import { useEffect, useState, type ReactNode } from 'react';
import { blockingQuotas } from '../../../../main/contracts/usage/blocking.ts';
import { useAccountAccess } from '../../../app/account.tsx';
import { useCell } from '../../../data/cell.ts';
import { useIsOffline, useReading, useRuntime } from '../../../data/context.tsx';
import { useDelayed, useLasting } from '../../../data/delayed.ts';
import { useNow } from '../../../data/now.ts';
import { useTexts } from '../../../i18n/context.tsx';
import { Button } from '../../../parts/button.tsx';
import { useRunChat } from '../../tasks/agent/use-task-chats.ts';
import type { Task } from '../../tasks/task.ts';
import { useChats } from '../state/context.tsx';
import css from './composer.module.css';

/** An engine that is replaced is back within moments; only one that stays away is worth a note. */
const ENGINE_PATIENCE_MS = 3000;
/** The first copy of a large organization takes minutes, and no agent starts before it. */
const START_PATIENCE_MS = 10_000;
const RETRY_MS = 10_000;

interface NoteProps {
  readonly icon: LucideIcon;
  readonly text: string;
  readonly children?: ReactNode;
}

export function Note({ icon: Icon, text, children }: NoteProps) {
  return (
    <div className={css.note}>
      <Icon size={16} strokeWidth={1.75} aria-hidden="true" />
      <p role="status">{text}</p>
      {children}
    </div>
  );
}

function CheckButton({
  label,
  onCheck,
}: {
  readonly label: string;
  readonly onCheck: () => Promise<unknown>;
}) {
  const [working, setWorking] = useState(false);
  const check = async () => {
    setWorking(true);
    await onCheck();
    setWorking(false);
  };
  return (
    <Button small working={working} onClick={() => void check()}>
      {label}
    </Button>
  );
}

/** Says why no agent can answer: the organization has none set up, or the engine on this computer is down. */
export function AgentStateNote() {
  const { t } = useTexts();
  const chats = useChats();
  const account = useAccountAccess();
  const { health } = useRuntime();
  const offline = useIsOffline();
  const catalog = useReading('chat.catalog', {});
  const engine = useCell(chats.engine);
  const stillDown = useDelayed(engine === 'unavailable', ENGINE_PATIENCE_MS);
  const { reload } = catalog;
  const lacksModels = !catalog.value?.models.length;
  const startsSlowly = useLasting(lacksModels && engine === 'starting', START_PATIENCE_MS);
  // The catalogue comes with the engine's configuration.
  useEffect(() => {
    if (lacksModels && engine === 'ready' && !offline) reload();
  }, [lacksModels, engine, offline, reload]);
  // A single lost answer must not leave the member without models until they press something.
  const failed = lacksModels && catalog.fault !== null && !offline;
  useEffect(() => {
    if (!failed) return;
    const timer = setInterval(reload, RETRY_MS);
    return () => clearInterval(timer);
  }, [failed, reload]);

  const unknown = catalog.value === undefined;
  if (lacksModels && (!unknown || (catalog.fault !== null && engine !== 'starting'))) {
    const check = () => {
      reload();
      return Promise.all([account.reload(), chats.recoverEngine()]);
    };
    const isDamaged = health?.schemaCompatible === false;
    const failure = isDamaged ? 'chats.failures.incompatible' : 'chats.setup.checkFailed';
    return (
      <Note icon={Bot} text={t(unknown ? failure : 'chats.setup.missing')}>
        <CheckButton label={t('chats.checkAgain')} onCheck={check} />
      </Note>
    );
  }
  if (startsSlowly && !offline) return <Note icon={Bot} text={t('taskAgent.starting')} />;
  if (engine !== 'unavailable' || !stillDown || offline) return null;
  return (
    <Note icon={PlugZap} text={t('chats.setup.engineDown')}>
      <CheckButton label={t('chats.setup.start')} onCheck={() => chats.recoverEngine()} />
    </Note>
  );
}

interface LimitNoteProps {
  readonly modelId: string;
  readonly onCheck: (() => Promise<void>) | undefined;
}

export function LimitNote({ modelId, onCheck }: LimitNoteProps) {
  const { t, date } = useTexts();
  const quota = useCell(useChats().quota);
  const meters = blockingQuotas(quota, modelId, 'message', useNow().getTime());
  if (!quota || meters.length === 0) return null;
  const resets = new Date(quota.resetsAt);
  const when = { day: date(resets, 'weekday'), time: date(resets, 'time') };
  const forThisModel = meters.every((meter) => meter.modelId !== null);
  return (
    <Note icon={Gauge} text={t(forThisModel ? 'chats.limit.model' : 'chats.limit.all', when)}>
      {onCheck && <CheckButton label={t('chats.checkAgain')} onCheck={onCheck} />}
    </Note>
  );
}

interface FinishedTaskNoteProps {
  readonly taskId: string;
  readonly sessionId: string;
}

/** A message to an agent that has finished its task makes it work on it again. */
export function FinishedTaskNote({ taskId, sessionId }: FinishedTaskNoteProps) {
  const task = useReading('tasks.load', { taskId }).value;
  if (task?.status !== 'completed' || task.execution === 'user') return null;
  return <ReopeningNote task={task} sessionId={sessionId} />;
}

/** A copy of the chat has no hold on the task. */
function ReopeningNote({ task, sessionId }: { readonly task: Task; readonly sessionId: string }) {
  const { t } = useTexts();
  if (useRunChat(task)?.id !== sessionId) return null;
  return <Note icon={SquareCheck} text={t('chats.reopensTask')} />;
}
