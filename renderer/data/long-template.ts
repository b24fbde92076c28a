import type { ProductMethods } from '../../bridge/desktop-api.ts';
import { isLongTemplate } from '../../main/contracts/product-api/templates/changes.ts';
import type { WorkflowTemplateEditorView } from '../../main/contracts/product-api/templates/editors.ts';
import { isSameVersion } from '../../main/contracts/templates/version.ts';
import type { ReadingName } from './live.ts';
import { settle } from './outcome.ts';

/**
 * A long template holds up the window when it arrives. Its short card tells whether the one that shows has changed. Null for
 * whatever is as quickly read again.
 */
export function isStillCurrent(
  methods: ProductMethods,
  name: ReadingName,
  shown: unknown,
): Promise<boolean> | null {
  if (name !== 'library.workflowTemplate.load' || shown === undefined) return null;
  const template = shown as WorkflowTemplateEditorView;
  return isLongTemplate(template) ? compareWithCard(methods, template) : null;
}

async function compareWithCard(
  methods: ProductMethods,
  template: WorkflowTemplateEditorView,
): Promise<boolean> {
  const card = await settle(methods['library.load']({ branchId: template.branchId }));
  return (
    card.ok &&
    isSameVersion(card.value, template) &&
    card.value.allowedActions.includes('edit') === template.editable
  );
}
