/*
 * Offers the ways in which an item can go on after a deciding task, and finishes the task with the
 * one that is picked. The hook finds the task's node in the item's context and lists its outputs
 * with the nodes they lead to. The component makes a button of each; a way that finishes the item
 * goes through a question first. Both paths end in the same function, which sends the command,
 * reloads the readings and reports a fault.
 */
import { ArrowRight } from 'lucide-react';
import { useId, useMemo, useState } from 'react';
import type { ProductMethods } from '../../../bridge/desktop-api.ts';
import { workflowOutputPorts } from '../../../main/contracts/boards/board-rules.ts';
import type { WorkflowBoardContext } from '../../../main/contracts/boards/responses.ts';
import { useIsOffline, useReading, useRuntime } from '../../data/context.tsx';
import { useIntent } from '../../data/intent.ts';
import { settle, type Outcome } from '../../data/outcome.ts';
import type { ValueOf } from '../../data/readings.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Button } from '../../parts/button.tsx';
import { useToast } from '../../parts/toasts.tsx';
import { workflowNodeLabel } from '../../rules/workflow-flow.ts';
import { boardFaultText } from './faults.ts';
import { FinishQuestion, useFinishesItem } from './finish-question.tsx';
import css from './ways-out.module.css';

/**
 * How an item can go on after a task that decides about it: whoever finishes such a task has to name one of these ways.
 * Empty for every other task, null until it is known.
 */
export function useWaysOut({ id, workflowId }: { readonly id: string; readonly workflowId: string | null }) {
  const { t } = useTexts();
  const isStep = workflowId !== null;
  // A task outside of workflows asks for nothing, and gets nothing.
  const { value, fault } = useReading('workflowBoards.request', {
    action: 'context',
    workflowId: null,
    taskId: isStep ? id : null,
  });
  return useMemo(() => {
    // A fault gives an empty list instead of null, so that nobody waits for ways that failed to
    // load.
    if (!isStep || fault) return [];
    if (!value) return null;
    const item = value.context;
    // taskIds goes from node to task, so it is searched backwards: with { sign: 't1' } the task
    // "t1" gives "sign". A task without a node has no ways.
    const [nodeId] = Object.entries(item?.taskIds ?? {}).find(([, taskId]) => taskId === id) ?? [];
    if (!item || nodeId === undefined) return [];
    const names = {
      finish: t('boards.finishWay'),
      path: (number: number) => t('boards.unnamedWay', { number }),
    };
    // The way after a failure is taken by itself.
    return workflowOutputPorts(item.definition, nodeId, names)
      .filter(({ outcome }) => outcome === 'completed')
      .map((way) => ({
        ...way,
        chosen: item.selectedTasks[nodeId] === way.id,
        states: item.definition.states,
        targets: wayTargets(item, nodeId, way.id),
      }));
  }, [isStep, id, value, fault, t]);
}

/** The nodes that a way leads to, each with the task that stands there. */
function wayTargets({ definition, taskIds }: WorkflowBoardContext, from: string, wayId: string) {
  // An edge without an output id is matched by its own id. In a definition where edge "e1" runs
  // from "sign" to "end" with output "Stop", the way "Stop" of "sign" picks "e1".
  const edges = definition.edges.filter((edge) => edge.from === from && (edge.outputId ?? edge.id) === wayId);
  // Going through the nodes rather than the edges lists a node once, even if two edges of the way
  // lead to it.
  return definition.nodes
    .filter(({ id }) => edges.some(({ to }) => to === id))
    .map((node) => ({ node, taskId: taskIds[node.id] }));
}

interface WaysOutProps {
  readonly task: ValueOf<'tasks.load'>;
  readonly ways: ReturnType<typeof useWaysOut>;
}

/** Finishes a deciding task: one button for each way. */
export function WaysOut({ task, ways }: WaysOutProps) {
  const { t } = useTexts();
  const id = useId();
  const offline = useIsOffline();
  const toast = useToast();
  const { desktop, readings } = useRuntime();
  const intent = useIntent();
  const tasks = useReading('workflows.load', { workflowId: task.workflowId ?? '' }).value?.nodes;
  // The way that is being carried out. While it is set, its button shows work and further
  // decisions are ignored.
  const [chosen, setChosen] = useState<string | null>(null);
  // The way whose question is open, which has not been sent yet.
  const [asked, ask] = useState<string | null>(null);
  const finishesItem = useFinishesItem(task);
  // Makes the button's title from the labels of its targets. Until the workflow has loaded, the
  // task names are blank.
  const leadsTo = ({ targets, states }: NonNullable<typeof ways>[number]) => {
    const names = new Map(
      targets.map(({ node, taskId }) => [
        node.id,
        tasks?.find(({ id: known }) => known === taskId)?.title ?? '',
      ]),
    );
    return targets.map(({ node }) => workflowNodeLabel(node, { states }, names, t)).join(', ');
  };
  const finish = async (outputId: string) => {
    if (chosen !== null) return;
    setChosen(outputId);
    // The revision is part of the key, so the same way picked after the task has changed counts as
    // another intent.
    const outcome = await intent.carryOut([task.id, task.revision, outputId], (commandId) =>
      finishTask(desktop.product, task, outputId, commandId),
    );
    // The readings are fetched again after a failure too, since the task may have changed
    // meanwhile. `chosen` is cleared only afterwards, so no second decision starts on the old
    // data.
    await Promise.all([
      readings.reload('tasks.load', { taskId: task.id }),
      readings.reloadAll('workflowBoards.request'),
    ]);
    setChosen(null);
    // The fault "saved" is passed over without a message.
    if (!outcome.ok && outcome.fault !== 'saved') {
      toast({ tone: 'critical', text: boardFaultText(t, outcome.fault) });
    }
  };
  return (
    <div role="group" aria-labelledby={id} className={css.ways}>
      <p id={id}>{t('boards.decision')}</p>
      {ways?.map((way) => (
        <Button
          key={way.id}
          small
          off={offline}
          working={way.id === chosen}
          title={leadsTo(way)}
          onClick={() => (finishesItem(way.id) ? ask(way.id) : void finish(way.id))}
        >
          {way.name}
          <ArrowRight size={14} strokeWidth={1.75} aria-hidden="true" />
        </Button>
      ))}
      {asked !== null && (
        <FinishQuestion
          task={task}
          outputId={asked}
          onConfirm={() => void finish(asked)}
          onClose={() => ask(null)}
        />
      )}
    </div>
  );
}

/** An agent's turn is accepted by its task; all other work is finished on the board. */
function finishTask(
  product: ProductMethods,
  { id: taskId, revision: expectedRevision, workflowId, attentionKind }: WaysOutProps['task'],
  outputId: string,
  commandId: string,
): Promise<Outcome<unknown>> {
  // The revision is the one on screen and goes along with either command as the expected one.
  const target = { taskId, expectedRevision, outputId };
  // The null check also covers tasks outside of workflows, and it lets the board request below
  // rely on a workflow id.
  return attentionKind === 'input' || workflowId === null
    ? settle(product['tasks.execute']({ command: { kind: 'complete', ...target } }, commandId))
    : settle(
        product['workflowBoards.request']({ action: 'task.complete', workflowId, ...target }, commandId),
      );
}
