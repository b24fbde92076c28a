/*
 * Reads the capabilities and freezes them, the nested library record included.
 */
import { parseBoolean, parseFeatureAvailability, record } from '../primitives/index.ts';

const parseCapabilities = record({
  autonomousAgentExecution: parseFeatureAvailability,
  taskCreate: parseBoolean,
  workflowCreate: parseBoolean,
  libraryCreate: record({
    // The label is given by hand so that an error names the full path and not just the inner
    // field.
    skill: (value) => parseBoolean(value, 'libraryCreate.skill'),
    task_template: (value) => parseBoolean(value, 'libraryCreate.task_template'),
    workflow_template: (value) => parseBoolean(value, 'libraryCreate.workflow_template'),
  }),
  libraryImportSkill: parseBoolean,
  localVoiceInput: parseFeatureAvailability,
  settingsSave: parseBoolean,
});
export type ProductUiCapabilities = ReturnType<typeof parseCapabilities>;

/** What the member may do and this computer can do; frozen, since many views hold on to it. */
export function parseProductUiCapabilities(value: unknown): ProductUiCapabilities {
  const capabilities = parseCapabilities(value);
  // Object.freeze reaches one level only, so the nested record needs a freeze of its own, as would
  // another one added here.
  Object.freeze(capabilities.libraryCreate);
  return Object.freeze(capabilities);
}
