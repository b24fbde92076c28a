export { AUTOMATIONS_SKILL_BODY, AUTOMATIONS_SKILL_NAME } from './prompts/automation-guide.ts';
export { isLearningGuideRequest, isPdfReaderRequest } from './prompts/hidden-agents.ts';
export { TEMPLATE_SKILL_BODY } from './prompts/template-guide.ts';
export { GOOD_DESIGN, HOW_WORK_RUNS } from './prompts/work-model.ts';
