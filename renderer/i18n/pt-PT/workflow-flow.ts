/*
 * Portuguese labels for the picture of a workflow and for moving things between its stages.
 */
import type { workflowFlow as source } from '../en/workflow-flow.ts';
import type { Translation } from '../message.ts';

/**
 * A state is called "fase" throughout.
 */
export const workflowFlow: Translation<typeof source> = {
  untitledTask: 'Tarefa sem título',
  nodeInState: '{node} em {state}',
  start: 'Início',
  stateStart: 'Início da fase',
  end: 'Fim',
  move: 'Mover para outra fase',
  moveTo: 'Mover para {state}',
};
