import { useReading } from '../../../data/context.tsx';
import { Fold } from '../../../parts/fold.tsx';
import { loadable } from '../../../parts/loadable.tsx';

const HandoffFiles = loadable(async () => ({ default: (await import('./reply.tsx')).HandoffFiles }));

interface HandoffProps {
  readonly taskId: string;
  readonly workflowId: string;
  /** Makes it a part of a panel. */
  readonly label?: string;
}

/** The files that a task left for the later ones of its workflow. What it says of them is its result. */
export function Handoff({ taskId, workflowId, label }: HandoffProps) {
  const { value } = useReading('workflows.load', { workflowId });
  const runs = value ? [...value.nodes, ...(value.earlierRuns ?? [])] : [];
  const files = runs.find(({ id }) => id === taskId)?.handoff?.files ?? [];
  if (files.length === 0) return null;
  const list = <HandoffFiles taskId={taskId} files={files} />;
  return label === undefined ? list : <Fold label={label}>{list}</Fold>;
}
