/*
 * Gives the French labels for a workflow drawn as nodes within states, and for moving something
 * between them.
 */
import type { workflowFlow as source } from '../en/workflow-flow.ts';
import type { Translation } from '../message.ts';

/**
 * Swapping `{node}` and `{state}` is allowed, because places are filled by name, not by position.
 */
export const workflowFlow: Translation<typeof source> = {
  untitledTask: 'Tâche sans titre',
  nodeInState: '{node} dans {state}',
  start: 'Début',
  stateStart: 'Début de l’étape',
  end: 'Fin',
  move: 'Déplacer vers une autre étape',
  moveTo: 'Déplacer vers {state}',
};
