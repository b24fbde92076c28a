/*
 * Plays two quick removals against a fake cloud that checks revisions, and looks at what the cloud
 * holds in the end. The panel reads its task through the same reading as the app, so the revision
 * it sends is the one it last learned.
 */
import { expect, test } from 'vitest';
import { useReading } from '../../data/context.tsx';
import { after, click, refusal, showPage, value } from '../../testing/page.tsx';
import { AgentResources } from './agent-resources.tsx';
import { useTaskSteps } from './commands.ts';

test('of two connectors that are taken away while the first is being saved, none comes back', async () => {
  const connectors = ['Mail', 'Notes', 'Shop'].map((label) => ({ id: label, label }));
  const task = {
    id: 't1',
    revision: 1,
    allowedActions: ['edit'],
    agentConfiguration: { connector_server_ids: ['Mail', 'Notes', 'Shop'] },
  };
  // Holds back the answers to saves until both clicks are made, so the second choice is taken
  // while the first is still unsaved.
  const cloud = Promise.withResolvers<void>();
  const Panel = () => {
    const steps = useTaskSteps();
    const { value: shown } = useReading('tasks.load', { taskId: 't1' });
    return shown && <AgentResources task={shown} steps={steps} />;
  };
  await showPage(<Panel />, {
    'tasks.load': () => value({ ...task }),
    'tasks.agentResources': () => value({ skills: [], connectors, models: [] }),
    async 'tasks.execute'({
      command,
    }: {
      readonly command: { readonly expectedRevision: number; readonly connectorServerIds: string[] };
    }) {
      await cloud.promise;
      // The first save raises the revision from 1 to 2. A second save that still sent 1 would be
      // refused here, and Notes would stay in the list.
      if (command.expectedRevision !== task.revision) return refusal('conflict');
      task.revision += 1;
      task.agentConfiguration = { connector_server_ids: command.connectorServerIds };
      return value({ ...task });
    },
  });
  await click('Remove Mail');
  await click('Remove Notes');
  await after(cloud.resolve);
  expect(task.agentConfiguration.connector_server_ids).toEqual(['Shop']);
});
