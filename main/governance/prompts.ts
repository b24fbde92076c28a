export { AUTOMATIONS_SKILL_BODY, AUTOMATIONS_SKILL_NAME } from './prompts/automation-guide.ts';
export { isLearningGuideRequest, isPdfReaderRequest } from './prompts/hidden-agents.ts';
export { OSTREL_MAIN_PROMPT } from './prompts/primary.ts';
export { TEMPLATE_SKILL_BODY, TEMPLATE_SKILL_RESOURCES } from './prompts/template-guide.ts';
export { GOOD_DESIGN, HOW_WORK_RUNS } from './prompts/work-model.ts';
