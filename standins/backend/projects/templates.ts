/*
 * Finds the workflow templates filed in a project and files them elsewhere when the project is
 * archived. A template lives in two rows, its library branch and the workflow template that points
 * to it; templatesIn joins them into one FiledTemplate, and fileTemplate moves both.
 * clearTemplates goes through the list and either archives each template or files it with its
 * owner.
 */
import { refuse } from '../http/errors.ts';
import { type Branch, setArchived } from '../library/branches.ts';
import type { Context } from '../procedures/procedure.ts';
import { type RowStore, read } from '../store/rows.ts';
import { type Project, privateProjectOf } from './rights.ts';

interface FiledTemplate {
  readonly branch: Branch;
  readonly templateId: string;
  readonly title: string;
}

/** The workflow templates that are filed in a project. */
export function templatesIn(store: RowStore, projectId: string): FiledTemplate[] {
  // The branch decides where a template is filed and whether it counts as deleted; the other row
  // adds its id and title. The branch id settles the order of equal titles.
  return store.database
    .all<{ branch: string; id: string; title: string }>(
      `SELECT branch.payload AS branch, template.id, template.payload ->> '$.title' AS title
       FROM records branch JOIN records template ON template.collection = 'workflow_templates'
         AND template.payload ->> '$.library_branch_id' = branch.id
       WHERE branch.collection = 'library_branches' AND branch.project_id = :projectId
         AND branch.payload ->> '$.component_type' = 'workflow_template'
         AND branch.payload ->> '$.deleted_at' IS NULL
       ORDER BY fold(title), branch.id`,
      { projectId },
    )
    .map(({ branch, id, title }) => ({ branch: read<'library_branches'>(branch), templateId: id, title }));
}

/** Both rows always have the same revision. */
export function fileTemplate(
  store: RowStore,
  { branch, templateId }: FiledTemplate,
  projectId: string,
): void {
  // The branch has to be saved first, because the template row takes over the revision that this
  // save returns.
  const { revision } = store.save('library_branches', { id: branch.id, project_id: projectId });
  store.save('workflow_templates', { id: templateId, project_id: projectId, revision });
}

/** An archived project's templates go to the Private projects of their owners, or away. */
export function clearTemplates(
  context: Context,
  project: Project,
  choice: 'move' | 'delete' | undefined,
): void {
  const { store } = context;
  const templates = templatesIn(store, project.id);
  // Refused before any row is touched. A project without templates needs no choice.
  if (templates.length > 0 && choice === undefined) throw refuse.state('project_templates_choice_required');
  for (const template of templates) {
    if (choice === 'delete') {
      setArchived(context, template.branch, true);
      continue;
    }
    // A branch without an owner goes to the creator of the project. With 'move', each template can
    // thus end up in a different Private project.
    const owner = template.branch.owner_user_id ?? project.created_by;
    fileTemplate(store, template, privateProjectOf(store, project.organization_id, owner) ?? '');
  }
}
