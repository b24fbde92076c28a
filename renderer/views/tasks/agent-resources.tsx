/*
 * Lets a member change the skills and connectors of a task's agent, and saves those changes one
 * after another. A change goes into local state first, so it is visible at once, and then joins a
 * queue of saves. When its turn comes, it is turned into a command that carries the revision known
 * at that moment.
 */
import { useRef, useState } from 'react';
import { z } from 'zod';
import { useIsOffline, useRuntime } from '../../data/context.tsx';
import type { TaskContent } from '../templates/content.ts';
import { MayUse } from '../templates/may-use.tsx';
import type { TaskSteps } from './commands.ts';
import { may, type Task } from './task.ts';

const SelectionSchema = z.object({
  connector_server_ids: z.array(z.string()).default([]),
  skill_references: z
    .array(z.object({ library_branch_id: z.string(), revision: z.number(), content_hash: z.string() }))
    .default([]),
});

/** The step that gives a task's agent the skills and connectors of this configuration. */
export function configureAgent(task: Task, configuration: unknown) {
  // Null, undefined and absent lists become empty lists, which the command sends as an empty
  // selection. A value of the wrong shape makes parse throw.
  const { connector_server_ids: connectorServerIds, skill_references: skills } = SelectionSchema.parse(
    configuration ?? {},
  );
  return {
    kind: 'configure_agent' as const,
    taskId: task.id,
    expectedRevision: task.revision,
    connectorServerIds,
    skillPins: skills.map((pin) => ({
      branchId: pin.library_branch_id,
      revision: pin.revision,
      contentHash: pin.content_hash,
    })),
  };
}

type Setup = TaskContent['agentConfiguration'];

/** The skills and connectors that a task's agent may use. */
export function AgentResources({ task, steps }: { readonly task: Task; readonly steps: TaskSteps }) {
  const offline = useIsOffline();
  const { readings } = useRuntime();
  // A choice shows at once, and the next one builds on it.
  const [chosen, setChosen] = useState<Setup | null>(null);
  // The tail of the queue. It lives in a ref because it must survive renders without causing one.
  const saves = useRef(Promise.resolve());
  const choose = (setup: Setup) => {
    setChosen(setup);
    saves.current = saves.current.then(async () => {
      // Read when the save starts, not when the member clicks: the save before it may have raised
      // the revision, and the task from the render would then be out of date.
      const now = readings.get('tasks.load', { taskId: task.id }).value ?? task;
      await steps.runAndTell(configureAgent(now, setup));
      // Compares by identity. With choices A and B queued, the end of A leaves B on show, and the
      // end of B hands the display back to the task.
      setChosen((latest) => (latest === setup ? null : latest));
    });
  };
  return (
    <MayUse
      setup={chosen ?? task.agentConfiguration ?? null}
      editable={!offline && may(task, 'edit')}
      onChange={({ agentConfiguration }) => choose(agentConfiguration)}
    />
  );
}
