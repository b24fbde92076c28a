/*
 * Spanish labels for a workflow diagram; start marks the beginning of the whole flow, stateStart
 * that of a single phase.
 */
import type { workflowFlow as source } from '../en/workflow-flow.ts';
import type { Translation } from '../message.ts';

export const workflowFlow: Translation<typeof source> = {
  untitledTask: 'Tarea sin título',
  nodeInState: '{node} en {state}',
  start: 'Inicio',
  stateStart: 'Inicio de la fase',
  end: 'Fin',
  move: 'Mover a otra fase',
  moveTo: 'Mover a {state}',
};
