/** The guide of the Learning center: questions about an article, answered in chats that no window lists. */
export { LearningGuide, learningGuideModelId, type LearningGuidePorts } from './guide/guide.ts';
