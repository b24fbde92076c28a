import { useCurrentProject } from '../../app/current-project.ts';
import { useTexts } from '../../i18n/context.tsx';
import { Failure, SkeletonRows } from '../../parts/states.tsx';
import { projectFaultText } from './commands.ts';

/** In place of a view of the current project, until the projects have been read. */
export function UnreadProject({ rows }: { readonly rows: number }) {
  const { t } = useTexts();
  const { fault, loading, reload } = useCurrentProject();
  if (loading || fault === null) return <SkeletonRows count={rows} />;
  return <Failure title={t('projects.listFailed')} text={projectFaultText(t, fault)} onRetry={reload} />;
}
