/*
 * German labels for a workflow diagram and for moving a task between its phases; with „Prüfen“ as
 * {state}, moveTo reads „Nach „Prüfen“ verschieben“.
 */
import type { workflowFlow as source } from '../en/workflow-flow.ts';
import type { Translation } from '../message.ts';

export const workflowFlow: Translation<typeof source> = {
  untitledTask: 'Aufgabe ohne Titel',
  nodeInState: '{node} in {state}',
  start: 'Beginn',
  stateStart: 'Beginn der Phase',
  end: 'Ende',
  move: 'In eine andere Phase verschieben',
  moveTo: 'Nach „{state}“ verschieben',
};
