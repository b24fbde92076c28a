/*
 * Sends a member's changes to automations and turns each outcome into null or a text that can be
 * shown. Every command ends in the same finishing step, which reloads the affected readings before
 * it answers. An intent carries each command out, and creation has a second path for a retry whose
 * settings differ from those first sent. Changes to an existing automation start from its present
 * settings, which include the revision that the caller saw.
 */
import type { TaskRecurrence } from '../../../main/contracts/automations/recurrence.ts';
import type { ProductPayload } from '../../../main/contracts/product-api/requests.ts';
import { useRuntime } from '../../data/context.tsx';
import { useIntent } from '../../data/intent.ts';
import { settle, type Fault, type Outcome } from '../../data/outcome.ts';
import type { ValueOf } from '../../data/readings.ts';
import { useTexts } from '../../i18n/context.tsx';
import type { Translate } from '../../i18n/texts.ts';
import { commonFaultText } from '../../rules/faults.ts';

export type Automation = ValueOf<'projects.automations'>[number];
type Save = ProductPayload<'tasks.saveRecurrence'>['command'];
type Create = Save & { readonly projectId: string };

/** Each command returns why it was not carried out, else null. */
export function useAutomationCommands() {
  const { desktop, readings } = useRuntime();
  const { t } = useTexts();
  const intent = useIntent();
  const { product } = desktop;
  // Reloads after a failure too, since a conflict or a lost answer means that the readings may be
  // out of date. The fault 'saved' gives null, just as success does.
  const finish = async (answer: Promise<Outcome<unknown>>) => {
    const outcome = await answer;
    const names = ['projects.automations', 'tasks.recurrences', 'automations.failures'] as const;
    await Promise.all(names.map((name) => readings.reloadAll(name)));
    return outcome.ok || outcome.fault === 'saved' ? null : automationFaultText(t, outcome.fault);
  };
  const send = (content: unknown, call: (id: string) => Promise<Outcome<unknown>>) =>
    finish(intent.carryOut(content, call));
  // Making, changing, switching and deleting share this request. They differ in the action and in
  // automationId, which is null for a new one.
  const save = (command: Save, id: string) => settle(product['tasks.saveRecurrence']({ command }, id));
  return {
    /** Makes one automation, even if the try before went unanswered and its settings were changed since. */
    create: (command: Create) =>
      finish(
        intent.create(command, {
          send: save,
          async revise({ id }) {
            const { projectId, templateBranchId, expectedTemplateRevision, schedule, timeZone } = command;
            // The repeated answer is as old as the automation.
            const listed = await settle(product['projects.automations']({ projectId }));
            // If the list cannot be read, nothing is saved, because the current revision is
            // unknown.
            if (!listed.ok) return listed;
            const existing = listed.value.find((automation) => automation.id === id);
            // An automation that is gone from the list is not made a second time.
            if (!existing) return { ok: false, fault: 'not_found', retryable: false };
            const chosen = { templateBranchId, expectedTemplateRevision, schedule, timeZone };
            // The chosen values are spread last so that they win over the listed ones, while
            // active and the due days stay as listed. This is a request of its own, so it gets a
            // new id instead of that of the creation.
            return save({ ...settingsOf(existing), ...chosen }, crypto.randomUUID());
          },
        }),
      ),
    save: (command: Save) => send(command, (id) => save(command, id)),
    decide: (command: ProductPayload<'automations.decide'>['command']) =>
      send(command, (id) => settle(product['automations.decide']({ command }, id))),
    setRunner: (choice: ProductPayload<'projects.automationRunner.set'>) =>
      send(choice, (id) => settle(product['projects.automationRunner.set'](choice, id))),
    resolve: (command: ProductPayload<'automations.resolveFailure'>['command']) =>
      send(command, () => settle(product['automations.resolveFailure']({ command }))),
  };
}

/** The command that saves an automation as it is. */
export function settingsOf(automation: TaskRecurrence): Save {
  // The template revision falls back to 1 when there is no snapshot or the snapshot names none.
  // Callers spread the result and override single fields, such as active or action.
  const { id, revision, templateBranchId, templateSnapshot, schedule, active } = automation;
  const { timeZone, dueAfterDays, dueDayKind } = automation;
  return {
    action: 'save',
    automationId: id,
    expectedRevision: revision,
    templateBranchId,
    expectedTemplateRevision: Number(templateSnapshot?.branch['revision'] ?? 1),
    schedule,
    active,
    timeZone,
    dueAfterDays,
    dueDayKind,
  };
}

export function automationFaultText(t: Translate, fault: Fault | 'saved'): string {
  if (fault === 'conflict' || fault === 'forbidden' || fault === 'not_found')
    return t(`automations.faults.${fault}`);
  return commonFaultText(t, fault);
}
