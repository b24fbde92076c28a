/*
 * Makes a library item, or brings one that already exists up to the title and description now
 * wanted. Both ways are handed to intent.create, as send and revise, and both end in an Outcome
 * that holds the created item.
 */
import type { ProductMethods } from '../../../bridge/desktop-api.ts';
import type { CreateLibraryItem } from '../../../main/contracts/product-api/library/commands.ts';
import type { Intent } from '../../data/intent.ts';
import { settle, type Outcome } from '../../data/outcome.ts';
import type { ValueOf } from '../../data/readings.ts';

type Created = ValueOf<'library.execute'>;

/** Creates one template, even if the try before went unanswered and its name or description was changed since. */
export function createTemplate(
  product: ProductMethods,
  intent: Intent,
  command: CreateLibraryItem,
): Promise<Outcome<Created>> {
  const { title, description = '' } = command;
  // Saving takes a whole draft, so the present one is loaded and only two fields are replaced. A
  // command without a description saves an empty one. If loading fails, that outcome is returned
  // and nothing is saved.
  async function rename(branchId: string): Promise<Outcome<unknown>> {
    if (command.componentType === 'workflow_template') {
      const template = await settle(product['library.workflowTemplate.load']({ branchId }));
      if (!template.ok) return template;
      const draft = { ...template.value, title, description };
      return settle(product['library.workflowTemplate.save']({ draft }, crypto.randomUUID()));
    }
    const template = await settle(product['library.taskTemplate.load']({ branchId }));
    if (!template.ok) return template;
    const draft = { ...template.value, title, description };
    return settle(product['library.taskTemplate.save']({ draft }, crypto.randomUUID()));
  }
  return intent.create(command, {
    send: (sent, id): Promise<Outcome<Created>> => settle(product['library.execute']({ command: sent }, id)),
    async revise(created) {
      const renamed = await rename(created.id);
      return renamed.ok ? { ok: true, value: created } : renamed;
    },
  });
}
